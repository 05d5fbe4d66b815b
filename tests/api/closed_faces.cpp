// Where the mesher closes a face that draws no seam: no place of the caller's model shows in the mesh which it chose.
#include "function_edges.h"

#include <deque>
#include <map>

// Draws pipes whose surface closes on itself, meshes them and measures one number that would
// change if the mesher's own cut showed. A row of the table pairs a function that draws with a
// member function that measures and the range allowed for its result. `draw` has to come first,
// because the fin and the imposed points use the face and the height that it sets. The measures
// read the mesh, so they follow the compute call.
constexpr double turn = 2 * 3.141592653589793;

// A pipe round the z axis, as high as it is wide, whose circles begin at u = 0, in one arc or several. All edges tell
// their directions.
struct closed_pipe : session_on_model {
    // A deque leaves its elements in place as it grows, so an edge already added to the CAD keeps
    // its address.
    std::deque<function_edge> edges;
    orvel_cad_face *face = nullptr;
    orvel_dcad *dcad = nullptr;
    double height = 0;

    closed_pipe() : session_on_model(empty_model) { set("global_physical_size", "0.07r"); }
    // Runs before the destructor of the base, so the dcad goes while the base still has the model
    // it was made from.
    ~closed_pipe() { orvel_dcad_delete(dcad); }

    void draw(double radius, int arcs, bool has_ids = true, double turned = 0) // the upper circle
    {
        height = 2 * radius;
        face = add_face({.kind = model_surface::cylinder, .r = radius});
        orvel_cad_face_set_surface_periodicity(face, 1, 0, turn, 0);
        for (int i = 0; i < 2 * arcs; i++) {
            // The lower circle comes first, then the upper one. With two arcs, i = 3 gives circle
            // 1, first 2 and from 1: edge 4 starts half a turn on and runs from point 4 back to
            // point 3. With one arc both ends are the same point.
            const int circle = i / arcs, first = circle * arcs, from = i - first;
            const vec2 start{circle * turned + turn * from / arcs, circle * height};
            // Both circles run towards growing u, so the upper one is reversed to make the
            // boundary go round the face in one sense.
            add_edge(face, start, start + vec2{turn / arcs, 0}, i + 1, has_ids ? i + 1 : 0,
                     has_ids ? first + (from + 1) % arcs + 1 : 0, circle ? -1 : 1);
        }
    }
    orvel_cad_face *add_face(const model_surface &surface)
    {
        model->surfaces.push_back(surface);
        const int id = static_cast<int>(model->surfaces.size());
        orvel_cad_face *added = orvel_cad_face_new(model->cad, id, evaluate_model_surface, &model->surfaces.back());
        orvel_cad_face_set_tag(added, id);
        return added;
    }
    orvel_cad_edge *add_edge(orvel_cad_face *on, const vec2 &a, const vec2 &b, int id, int first, int last,
                             int orientation)
    {
        edges.push_back({a, b});
        orvel_cad_edge *edge = edges.back().add_to(on, id, first, last);
        orvel_cad_edge_set_tag(edge, id);
        orvel_cad_edge_set_orientation(edge, orientation);
        return edge;
    }
    // A fin that stands on the line above the start of the circles.
    void weld_fin(double low, double high)
    {
        // At the rims the fin takes the points 1 and 2 of the circles, which fits a pipe drawn
        // with one arc. Between them a height gets its own number: 0.5 gives 15 and 1.5 gives 25.
        const auto end = [&](double z) { return z == 0 ? 1 : z == height ? 2 : 10 + static_cast<int>(10 * z); };
        const int ends[] = {end(low), 8, 9, end(high)};
        orvel_cad_edge_set_property(add_edge(face, {0, low}, {0, high}, 20, ends[0], ends[3], 1), 1);
        orvel_cad_face *fin = add_face({.o = {1, 0, 0}, .y = {0, 0, 1}});
        const vec2 corners[] = {{0, low}, {1, low}, {1, high}, {0, high}};
        for (int i = 0; i < 3; i++)
            add_edge(fin, corners[i], corners[i + 1], 21 + i, ends[i], ends[i + 1], 1);
        // The joint has the number 20 and the same ends as on the pipe. It runs upwards, but the
        // loop of the fin comes back down here, hence the -1.
        add_edge(fin, corners[0], corners[3], 20, ends[0], ends[3], -1);
    }
    void impose_points(const std::vector<double> &parts) // on the first edge
    {
        orvel_cad_edge *edge = nullptr;
        orvel_dcad_edge_discretization *points = nullptr;
        dcad = orvel_dcad_new(model->cad);
        orvel_cad_face_get_edge(face, 1, &edge);
        ASSERT_EQ(orvel_dcad_get_edge_discretization(dcad, edge, &points), 0);
        orvel_dcad_edge_discretization_set_vertex_count(points, static_cast<int32_t>(parts.size()));
        for (size_t i = 0; i < parts.size(); i++)
            orvel_dcad_edge_discretization_set_vertex_coordinates(points, static_cast<int32_t>(i) + 1,
                                                                  function_edge::range * parts[i], nullptr, nullptr);
        orvel_dcad_edge_discretization_set_property(points, 1);
        orvel_veldra_session_delete(session); // it has its model already
        // A new session has none of the options set before, so the size is given again below.
        session = orvel_veldra_session_new(context);
        ASSERT_EQ(orvel_veldra_set_dcad(session, dcad), 0);
        set("global_physical_size", "0.07r");
    }

    double length_of_joint() // of the sides with three elements
    {
        std::map<std::pair<int32_t, int32_t>, int> sides;
        int32_t triangles = 0, corners[3];
        double sum = 0;
        orvel_mesh_get_triangle_count(mesh(), &triangles);
        for (int32_t i = 1; i <= triangles && orvel_mesh_get_triangle_vertices(mesh(), i, corners) == 0; i++)
            for (int k = 0; k < 3; k++)
                sides[std::minmax(corners[k], corners[(k + 1) % 3])]++;
        for (const auto &[side, count] : sides) {
            vec3 a, b;
            orvel_mesh_get_vertex_coordinates(mesh(), side.first, a.data());
            orvel_mesh_get_vertex_coordinates(mesh(), side.second, b.data());
            // On the joint two triangles of the pipe meet one of the fin; a side elsewhere has
            // fewer.
            sum += count == 3 ? length(b - a) : 0;
        }
        return sum;
    }
    double tagged_vertices()
    {
        int count = 0;
        int32_t tag = 0;
        for (int32_t i = 1; i <= vertex_count(); i++)
            count += orvel_mesh_get_vertex_tag(mesh(), i, &tag) == 0 && tag > 100;
        return count;
    }
    double sides_of_first_edge()
    {
        int32_t count = 0, tag = 0, found = 0;
        orvel_mesh_get_edge_count(mesh(), &count);
        for (int32_t i = 1; i <= count; i++)
            found += orvel_mesh_get_edge_tag(mesh(), i, &tag) == 0 && tag == 1;
        return found;
    }
    double smallest_angle()
    {
        std::string faults;
        return measure_mesh(mesh(), model.get(), faults).min_angle;
    }
};

TEST(closed_faces, are_cut_where_nothing_else_stands)
{
    const struct {
        const char *name;
        void (*draw)(closed_pipe &);
        double (closed_pipe::*fact)();
        double low, high; // what it may be
    } cases[] = {
        {"a fin over a part of the height",
         [](closed_pipe &on) {
             on.draw(1, 1);
             on.weld_fin(0.5, 1.5);
         },
         &closed_pipe::length_of_joint, 1 - 1e-6, 1 + 1e-6},
        {"a fin all along",
         [](closed_pipe &on) {
             on.draw(1, 1);
             on.weld_fin(0, 2);
         },
         &closed_pipe::length_of_joint, 2 - 1e-6, 2 + 1e-6},
        {"tags of points, beside which the seam cuts arcs",
         [](closed_pipe &on) {
             // The upper circle is turned by 1 against the lower, so no straight seam meets points
             // of both and it has to cut an arc.
             on.draw(5, 2, true, 1);
             for (int i = 0; i < 4; i++) {
                 orvel_cad_edge *arc = nullptr;
                 orvel_cad_face_get_edge(on.face, i + 1, &arc);
                 // The arcs of a circle share their two tags: 101 and 102 below, 103 and 104
                 // above. A fifth tagged vertex would be one that the seam made.
                 orvel_cad_edge_set_extremities_tag(arc, 101 + i, 101 + (i ^ 1));
             }
         },
         &closed_pipe::tagged_vertices, 4, 4},
        {"points counted on a circle of a rescaled surface",
         [](closed_pipe &on) {
             on.draw(0.01, 1, false);
             on.set("physical_size_mode", "local");
             on.set_sizes(sizemap::point_counts,
                          [](int32_t id, int32_t *count, void *) { return *count = id == 1 ? 18 : 0, 0; });
         },
         &closed_pipe::sides_of_first_edge, 18, 18},
        {"points imposed on an arc",
         [](closed_pipe &on) {
             on.draw(5, 2);
             // Five points make four segments; a seam that ended on this arc elsewhere would add
             // one.
             on.impose_points({0, 0.1, 0.45, 0.7, 1});
         },
         &closed_pipe::sides_of_first_edge, 4, 4},
        {"points beside the start of the circles and opposite",
         [](closed_pipe &on) {
             on.draw(1, 1);
             for (const vec2 &uv : {vec2{0.01, 1}, vec2{turn / 2, 1}})
                 orvel_cad_point_new(on.face, 50 + static_cast<int>(uv.x), uv.data());
         },
         &closed_pipe::smallest_angle, 30, 60},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.name);
        closed_pipe on;
        c.draw(on);
        EXPECT_EQ(on.compute(), 0);
        EXPECT_EQ(on.said, "");
        const double found = (on.*c.fact)();
        EXPECT_GE(found, c.low);
        EXPECT_LE(found, c.high);
    }
}
