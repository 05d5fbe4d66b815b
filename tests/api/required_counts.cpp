// Numbers of points that a program asks for on an edge, whatever the edge lies on and wherever it is cut.
#include "function_edges.h"
#include "support/flat_face.h"

constexpr double turn = 2 * 3.141592653589793;
constexpr int counted = 5; // the edge that all models have

static cad_model_ptr plate_with_hole(orvel_context *context, const model_options &)
{
    return model_plane(context, {polygon({{-13, -13}, {13, -13}, {13, 13}, {-13, 13}}), {{{0, 0}, {turn, 0}, 10}}});
}

// A part of a cylinder between two lines and the upright sides at their ends.
struct strip {
    vec2 from, to; // the lower line
    double height;
    int edges[4], points[4]; // counter-clockwise from there
};

static cad_model_ptr model_strips(orvel_context *context, const strip (&strips)[2])
{
    static function_edge sides[2][4];
    cad_model_ptr model = empty_model(context, {});
    for (int f = 0; f < 2; f++) {
        const strip &s = strips[f];
        const vec2 up{0, s.height}, corners[] = {s.from, s.to, s.to + up, s.from + up, s.from};
        model->surfaces.push_back({model_surface::cylinder});
        orvel_cad_face *face = orvel_cad_face_new(model->cad, f + 1, evaluate_model_surface, &model->surfaces.back());
        orvel_cad_face_set_tag(face, f + 1);
        for (int k = 0; k < 4; k++) {
            sides[f][k] = {corners[k], corners[k + 1]};
            orvel_cad_edge *edge =
                orvel_cad_edge_new(face, s.edges[k], 0, function_edge::range, function_edge::at, &sides[f][k]);
            orvel_cad_edge_set_extremities(edge, s.points[k], s.points[(k + 1) % 4]);
            orvel_cad_edge_set_tag(edge, s.edges[k] == counted ? counted : 0);
        }
    }
    return model;
}

// Two cylinders that begin their common circle at different places.
static cad_model_ptr cylinders_turned(orvel_context *context, const model_options &)
{
    return model_strips(context, {{{0, 0}, {turn, 0}, 2, {1, 2, counted, 2}, {1, 1, 2, 2}},
                                  {{0.7, 2}, {turn + 0.7, 2}, 2, {counted, 3, 4, 3}, {3, 3, 4, 4}}});
}

// A thread of many turns, and a shorter one that ends on its lower line.
template <int turns, int shorter> static cad_model_ptr threads(orvel_context *context, const model_options &)
{
    return model_strips(context, {{{0, 0}, {turns * turn, turns}, 0.5, {counted, 2, 3, 4}, {1, 2, 3, 4}},
                                  {{0, -0.4}, {shorter * turn, shorter - 0.4}, 0.4, {6, 7, 8, 9}, {5, 6, 7, 1}}});
}

TEST(required_counts, are_kept_and_fold_nothing)
{
    const struct {
        const char *name;
        session_on_model::maker make;
        std::vector<int> segments;
        std::vector<const char *> sizes;
        bool closed;
    } cases[] = {
        {"hole", plate_with_hole, {6, 8, 12}, {"0.3", "1"}, true},
        {"circle", cylinders_turned, {3, 7, 25}, {"0.5"}, true},
        {"helix", threads<18, 10>, {200}, {"0.5"}, false},
        {"fine helix", threads<128, 37>, {768}, {"2"}, false},
    };
    for (const auto &c : cases)
        for (const int segments : c.segments)
            for (const char *size : c.sizes)
                for (const char *elements : {"triangle", "quad_dominant", "full_quad"}) {
                    SCOPED_TRACE(c.name + (' ' + std::to_string(segments)) + ' ' + size + ' ' + elements);
                    session_on_model on(c.make);
                    int points = c.closed ? segments : segments + 1, found = 0;
                    on.set("process_3d_topology", "yes");
                    on.set("element_generation", elements);
                    on.set("physical_size_mode", "local");
                    on.set("max_size", size);
                    on.set_sizes(
                        sizemap::point_counts,
                        [](int32_t id, int32_t *count, void *data) {
                            return *count = id == counted ? *static_cast<int *>(data) : 0, 0;
                        },
                        &points);
                    ASSERT_EQ(on.compute(), 0) << on.said;
                    int32_t edges = 0, tag = 0;
                    orvel_mesh_get_edge_count(on.mesh(), &edges);
                    for (int i = 1; i <= edges; i++)
                        found += orvel_mesh_get_edge_tag(on.mesh(), i, &tag) == 0 && tag == counted;
                    std::string faults;
                    const mesh_facts facts = measure_mesh(on.mesh(), on.model.get(), faults);
                    EXPECT_EQ(found, segments);
                    EXPECT_EQ(facts.inverted, 0) << on.said;
                    EXPECT_EQ(faults, "");
                }
}

// The round side of a plate, which goes a little beyond the straight one before they meet.
static const model_curve round_side{{0.9, 0.8}, {-turn / 6, -turn / 2 - std::atan2(0.2, 0.9)}, std::hypot(0.9, 0.2)};

static cad_model_ptr plate_that_crosses_itself(orvel_context *context, const model_options &options)
{
    const vec2 end = round_side.at(0);
    return model_plane(
        context, {{{{0, 1}, {0, -1}}, {{0, -1}, {0.7, -1}}, {{0.7, -1}, {end.x, -1}}, {{end.x, -1}, end}, round_side}},
        options);
}

// Every other point of the round side stands where the boundary is sound, and full quadrangles begin on those.
TEST(required_counts, keep_a_face_that_triangles_cannot_fill)
{
    session_on_model on(plate_that_crosses_itself);
    on.set("element_generation", "full_quad");
    on.set("physical_size_mode", "local");
    on.set("max_size", "0.3");
    on.set_sizes(sizemap::point_counts,
                 [](int32_t id, int32_t *count, void *) { return *count = id == counted ? 7 : 0, 0; });
    EXPECT_EQ(on.compute(), 0);
    std::string faults;
    EXPECT_GT(measure_mesh(on.mesh(), on.model.get(), faults).quadrangles, 0);
    EXPECT_NE(on.said.find("The face with Id 1 may have elements that lie folded over"), std::string::npos) << on.said;
}

// The same plate laid around a ball.
static cad_model_ptr ball_that_crosses_itself(orvel_context *context, const model_options &)
{
    const auto lay = [](const vec2 &at) { return vec2{-2 * at.y, 2.5 * at.x - 1}; };
    const vec2 corners[] = {lay({0, 1}), lay({0, -1}), lay({0.7, -1}), lay(round_side.at(0))};
    std::vector<flat_curve> curves;
    for (int i = 0; i < 3; i++)
        curves.push_back(flat_line(i + 1, i + 1, i + 2, corners[i], corners[i + 1]));
    curves.push_back({counted, {4, 1}, 256, [=](double t) { return lay(round_side.at(t)); }});
    cad_model_ptr model = empty_model(context, {});
    add_flat_face(*model, curves, {model_surface::sphere}, evaluate_model_surface);
    return model;
}

// Triangles would need smaller ones to show the shape.
TEST(required_counts, keep_the_sizes_of_a_face_that_triangles_cannot_fill)
{
    session_on_model on(ball_that_crosses_itself);
    on.set("element_generation", "full_quad");
    on.set("physical_size_mode", "local");
    on.set("max_size", "0.7");
    on.set_sizes(sizemap::point_counts,
                 [](int32_t id, int32_t *count, void *) { return *count = id == counted ? 11 : 0, 0; });
    ASSERT_EQ(on.compute(), 0);
    ASSERT_NE(on.said.find("The face with Id 1 may have elements that lie folded over"), std::string::npos) << on.said;
    orvel_sizemap *sizes = nullptr;
    ASSERT_EQ(orvel_veldra_get_sizemap(on.session, &sizes), 0);
    for (int i = 1; i <= on.vertex_count(); i++) {
        double size = 0;
        ASSERT_EQ(orvel_sizemap_iso_mesh_vertex_get_size(sizes, i, &size), 0);
        EXPECT_TRUE(size < 0.5 || size > 0.69) << size; // on the round side it is the distance of the points
    }
}
