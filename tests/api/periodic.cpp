// Periodic models through the exported functions: corresponding faces of the mesh that the caller gets are the same,
// element by element, and the periodic ids say so.
#include "session_on_model.h"
#include "support/periodic_pairs.h"

#include <map>

namespace
{

struct corner {
    int32_t id; // periodic
    vec3 place;
};

// The corners of the triangles of a face by their periodic ids.
std::map<int32_t, std::vector<corner>> triangles_of(orvel_mesh *mesh, int face)
{
    std::map<int32_t, std::vector<corner>> found;
    int32_t count = 0;
    orvel_mesh_get_triangle_count(mesh, &count);
    for (int32_t i = 1; i <= count; i++) {
        int32_t tag = 0, id = 0, vertices[3];
        orvel_mesh_get_triangle_tag(mesh, i, &tag);
        if (tag != face)
            continue;
        orvel_mesh_get_triangle_periodic_id(mesh, i, &id);
        orvel_mesh_get_triangle_vertices(mesh, i, vertices);
        std::vector<corner> &corners = found[id];
        EXPECT_TRUE(corners.empty()) << id;
        for (const int32_t vertex : vertices) {
            corner c;
            orvel_mesh_get_vertex_periodic_id(mesh, vertex, &c.id);
            orvel_mesh_get_vertex_coordinates(mesh, vertex, c.place.data());
            corners.push_back(c);
        }
    }
    return found;
}

void expect_same_mesh(const session_on_model &on, orvel_mesh *mesh, const face_pair &pair)
{
    const auto triangles = triangles_of(mesh, pair.face), images = triangles_of(mesh, pair.image);
    ASSERT_FALSE(triangles.empty());
    ASSERT_EQ(triangles.size(), images.size());
    for (const auto &[id, corners] : triangles) {
        ASSERT_TRUE(images.count(id));
        for (const corner &c : corners) {
            int fits = 0;
            for (const corner &image : images.at(id))
                fits +=
                    image.id == c.id && c.id > 0 && length(image.place - pair.map(c.place)) < 1e-5 * on.model->diagonal;
            EXPECT_EQ(fits, 1);
        }
    }
}

} // namespace

TEST(periodic, faces_of_the_output_correspond)
{
    const struct {
        session_on_model::maker make;
        const std::vector<face_pair> &pairs;
    } cases[] = {
        {model_periodic_box, box_pairs},
        {model_sector, sector_pairs},
        {[](orvel_context *c, const model_options &o) { return model_twins(c, model_surface::cylinder, o); },
         twin_pairs},
        {[](orvel_context *c, const model_options &o) { return model_twins(c, model_surface::sphere, o); }, twin_pairs},
    };
    for (const auto &c : cases)
        for (const char *gradation : {"0", "1.3"}) {
            session_on_model on(c.make);
            SCOPED_TRACE(on.model->name + gradation);
            on.set("global_physical_size", "0.03r");
            on.set("gradation", gradation);
            ASSERT_EQ(on.compute(), 0) << on.said;
            EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.05, 1e-3), "");
            for (const face_pair &pair : c.pairs)
                expect_same_mesh(on, on.mesh(), pair);
        }
}
