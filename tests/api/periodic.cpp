// Periodic models through the exported functions: corresponding faces of the mesh that the caller gets are the same,
// element by element, and the periodic ids say so.
#include "session_on_model.h"
#include "support/periodic_pairs.h"

#include <map>

namespace
{

constexpr int32_t curved_triangle = 2003;

struct corner {
    int32_t id; // periodic
    vec3 place;
};

// The corners and nodes of the triangles of a face by their periodic ids.
std::map<int32_t, std::vector<corner>> triangles_of(orvel_mesh *mesh, int face)
{
    std::map<int32_t, std::vector<corner>> found;
    int32_t count = 0;
    orvel_mesh_get_triangle_count(mesh, &count);
    for (int32_t i = 1; i <= count; i++) {
        int32_t tag = 0, id = 0, vertices[8], type = 0;
        orvel_mesh_get_triangle_tag(mesh, i, &tag);
        if (tag != face)
            continue;
        orvel_mesh_get_triangle_periodic_id(mesh, i, &id);
        orvel_mesh_get_triangle_vertices(mesh, i, vertices);
        orvel_mesh_get_triangle_extra_vertices(mesh, i, &type, vertices + 3);
        std::vector<corner> &corners = found[id];
        EXPECT_TRUE(corners.empty()) << id;
        for (int k = 0; k < (type == curved_triangle ? 6 : 3); k++) {
            corner c;
            orvel_mesh_get_vertex_periodic_id(mesh, vertices[k], &c.id);
            orvel_mesh_get_vertex_coordinates(mesh, vertices[k], c.place.data());
            corners.push_back(c);
        }
    }
    return found;
}

void expect_same_mesh(const session_on_model &on, orvel_mesh *mesh, const face_pair &pair, double scale = 1)
{
    const auto triangles = triangles_of(mesh, pair.face), images = triangles_of(mesh, pair.image);
    ASSERT_FALSE(triangles.empty());
    ASSERT_EQ(triangles.size(), images.size());
    for (const auto &[id, corners] : triangles) {
        ASSERT_TRUE(images.count(id));
        for (const corner &c : corners) {
            int fits = 0;
            for (const corner &image : images.at(id))
                fits += image.id == c.id && c.id > 0 &&
                        length(image.place - scale * pair.map(c.place / scale)) < 1e-5 * on.model->diagonal;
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
        {model_twins<model_surface::cylinder>, twin_pairs},
        {model_twins<model_surface::sphere>, twin_pairs},
        {model_twins<model_surface::wave>, twin_pairs},
    };
    const struct {
        const char *option, *value;
        bool callbacks; // else the points of the edges are as many chords, which differ
        double scale;
    } variants[] = {{"gradation", "0", false, 1},
                    {"gradation", "1.3", false, 1},
                    {"element_order", "quadratic", true, 1},
                    {"element_order", "quadratic", true, 1e-6}};
    for (const auto &c : cases)
        for (const auto &variant : variants) {
            session_on_model on(c.make, {.callbacks = variant.callbacks, .scale = variant.scale});
            SCOPED_TRACE(on.model->name + variant.value + " " + std::to_string(variant.scale));
            on.set("global_physical_size", "0.03r");
            on.set(variant.option, variant.value);
            ASSERT_EQ(on.compute(), 0) << on.said;
            EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.05, 1e-3), "");
            for (const face_pair &pair : c.pairs)
                expect_same_mesh(on, on.mesh(), pair, variant.scale);
        }
}

namespace
{

// A spot on one side of the sector, where elements are to be short outwards.
struct fine_spot {
    static constexpr double radius = 0.25, size = 0.03, size_around = 0.15;
    vec3 outwards;

    explicit fine_spot(double angle) : outwards{std::cos(angle), std::sin(angle), 0} {}
    bool holds(const vec3 &p) const { return length(p - 0.6 * outwards - vec3{0, 0, 0.5}) < radius; }

    static int size_at(const double *xyz, double *wanted, void *data)
    {
        *wanted = static_cast<fine_spot *>(data)->holds({xyz[0], xyz[1], xyz[2]}) ? size : size_around;
        return 0;
    }
    static int metric_at(const double *xyz, double *metric, void *data)
    {
        const fine_spot &spot = *static_cast<fine_spot *>(data);
        const double around = 1 / (size_around * size_around);
        const double more = spot.holds({xyz[0], xyz[1], xyz[2]}) ? 1 / (size * size) - around : 0;
        for (int i = 0, k = 0; i < 3; i++) // xx, xy, yy, xz, yz, zz
            for (int j = 0; j <= i; j++)
                metric[k++] = more * spot.outwards[i] * spot.outwards[j] + (i == j ? around : 0);
        return 0;
    }
};

// How far outwards the longest side of an element within a spot goes.
double longest_outwards(orvel_mesh *mesh, const fine_spot &spot)
{
    double longest = 0;
    int32_t count = 0, v[3];
    orvel_mesh_get_triangle_count(mesh, &count);
    for (int32_t i = 1; i <= count; i++) {
        vec3 p[3];
        orvel_mesh_get_triangle_vertices(mesh, i, v);
        for (int k = 0; k < 3; k++)
            orvel_mesh_get_vertex_coordinates(mesh, v[k], p[k].data());
        if (spot.holds(p[0]) && spot.holds(p[1]) && spot.holds(p[2]))
            for (int k = 0; k < 3; k++)
                longest = std::max(longest, std::abs(dot(p[k] - p[(k + 1) % 3], spot.outwards)));
    }
    return longest;
}

} // namespace

// Of two sides one is meshed and the other is its copy; either may be the one on which the caller asks for small
// elements.
TEST(periodic, a_size_asked_on_any_face_holds_for_its_class)
{
    fine_spot spots[2] = {fine_spot(0), fine_spot(M_PI / 3)};
    for (const bool metric : {false, true})
        for (fine_spot &asked : spots) {
            session_on_model on(model_sector);
            SCOPED_TRACE(testing::Message() << metric << (&asked - spots));
            if (metric)
                on.set_sizes(sizemap::metric_in_space, fine_spot::metric_at, &asked);
            else
                on.set_sizes(sizemap::in_space, fine_spot::size_at, &asked);
            on.set("metric", metric ? "anisotropic" : "isotropic");
            on.set("physical_size_mode", "local");
            ASSERT_EQ(on.compute(), 0) << on.said;
            for (const fine_spot &spot : spots) {
                const double longest = longest_outwards(on.mesh(), spot);
                EXPECT_GT(longest, 0);
                EXPECT_LT(longest, 2.5 * fine_spot::size);
            }
        }
}

// Sizes that grow from one corner of the box are not periodic: corresponding curves are cut as finely as any of them
// wants.
TEST(periodic, curves_follow_the_smallest_size_of_their_class)
{
    for (vec3 fine : {vec3{0, 0, 0}, vec3{1, 1, 1}}) {
        const auto size_by_distance = [](const double *xyz, double *size, void *data) {
            *size = 0.035 + 0.15 * length(vec3{xyz[0], xyz[1], xyz[2]} - *static_cast<const vec3 *>(data));
            return 0;
        };
        session_on_model on(model_periodic_box);
        on.set_sizes(sizemap::in_space, size_by_distance, &fine);
        on.set("physical_size_mode", "local");
        on.set("optimisation_level", "low"); // which leaves all points on the curves
        ASSERT_EQ(on.compute(), 0);
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-9), "");
        std::string faults;
        EXPECT_GT(measure_mesh(on.mesh(), on.model.get(), faults).min_angle, 10);
        for (const face_pair &pair : box_pairs)
            expect_same_mesh(on, on.mesh(), pair);
        // The curve along x through the other corner has as many segments as that at this one wants: the integral of
        // 1 / size.
        int along_x = 0;
        const int count = on.vertex_count();
        for (int32_t i = 1; i <= count; i++) {
            vec3 p;
            orvel_mesh_get_vertex_coordinates(on.mesh(), i, p.data());
            along_x += p.y == 1 - fine.y && p.z == 1 - fine.z;
        }
        EXPECT_NEAR(along_x - 1, std::log(1 + 0.15 / 0.035) / 0.15, 0.6);
    }
}
