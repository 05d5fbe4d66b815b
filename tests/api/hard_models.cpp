// Models that are hard on purpose: sizes and widths far apart, poles, needles, and a boundary that can't be meshed.
#include "location_check.h"

namespace
{

// Meshes a table of difficult models with triangles, mixed elements and quadrangles, and then some
// cases that need checks of their own. For a row of the table, mesh_faults makes a new session,
// sets its sizes and options, computes, and returns all faults as one text, which is empty when
// the mesh is good. The other tests look at a very fine boundary, a face that fails, the places of
// vertices, stretched poles and the effort spent on repairs.
constexpr double pi = 3.141592653589793;

using context = orvel_context *;
using how = const model_options &;
using settings = std::vector<std::pair<const char *, const char *>>;

// One arc makes the whole loop. Direction 1 runs anticlockwise, for an outer boundary, and -1
// turns the angles round for a hole.
model_loop circle(const vec2 &centre, double radius, int direction = 1)
{
    return {{centre, direction > 0 ? vec2{0, 2 * pi} : vec2{2 * pi, 0}, radius}};
}

model_loop square(double half)
{
    return polygon({{-half, -half}, {half, -half}, {half, half}, {-half, half}});
}

int tiny_at_point_1(int32_t id, double *size, void *)
{
    *size = id == 1 ? 0.0002 : 0.2;
    return 0;
}

// The size grows by 0.3 for each unit of distance: 0.0002 at the origin, 0.0302 at 0.1, and the
// limit of 0.2 from about 0.67 on.
int tiny_around_origin(const double *xyz, double *size, void *)
{
    const double distance = length(vec3{xyz[0], xyz[1], xyz[2]});
    *size = std::min(0.0002 + 0.3 * distance, 0.2);
    return 0;
}

int tiny_on_edges(int32_t, double, double *size, void *)
{
    *size = 2 * pi / 50000;
    return 0;
}

struct hard_model {
    const char *name;
    session_on_model::maker make;
    settings options;
    double relative = 0.02; // error of the area
    // Does nothing unless a row gives its own, so mesh_faults can call it without a test.
    void (*set_sizes)(session_on_model &) = [](session_on_model &) {};
};

const settings local = {{"physical_size_mode", "local"}, {"min_size", "1e-6r"}};
const settings coarse = {{"global_physical_size", "100"}};
const settings usual = {{"global_physical_size", "0.05r"}};

// The rows copy local, coarse and usual when the program starts, so these have to be defined above
// the table.
const hard_model hard_models[] = {
    {"500 holes", [](context c, how o) { return model_plate(c, 500, o); }, {{"global_physical_size", "0.2"}}, 0.03},
    {"500 coarse holes", [](context c, how o) { return model_plate(c, 500, o); }, {{"global_physical_size", "2"}}, 0.2},
    {"500 coarse holes left as they are",
     [](context c, how o) { return model_plate(c, 500, o); },
     {{"global_physical_size", "2"}, {"optimisation", "no"}},
     0.2},
    {"strip",
     [](context c, how o) {
         // The elements are asked to be 50 long in a strip that is 1 wide.
         return model_plane(c, {polygon({{0, 0}, {1000, 0}, {1000, 1}, {0, 1}})}, o);
     },
     {{"global_physical_size", "50"}}},
    {"needle",
     [](context c, how o) {
         // The angle at the origin is about 0.11 degrees, as the far side is 0.2 high at a
         // distance of 100.
         return model_plane(c, {polygon({{0, 0}, {100, 0}, {100, 0.2}})}, o);
     },
     usual},
    {"thin ring",
     [](context c, how o) {
         // The ring is 0.001 wide, and the inner circle runs backwards as a hole.
         return model_plane(c, {circle({}, 1), circle({}, 0.999, -1)}, o);
     },
     usual},
    {"holes side by side",
     [](context c, how o) {
         // The centres are 1 apart and the radii add up to 0.9998, which leaves 0.0002 between the
         // holes.
         return model_plane(c, {square(2), circle({-0.5, 0}, 0.4999, -1), circle({0.5, 0}, 0.4999, -1)}, o);
     },
     usual},
    {"hole at a side",
     [](context c, how o) {
         // The hole reaches x = -1.9999 and the side is at -2, so 0.0001 is left between them.
         return model_plane(c, {square(2), circle({-1, 0}, 0.9999, -1)}, o);
     },
     usual},
    {"sides that cross beside their corner",
     [](context c, how o) {
         // The arc about (0, 0.8) begins at (1, 1) and ends at (-1, 1), passing below its centre.
         // Its radius is about 1.02, so it first bulges over the side x = 1 and comes back through
         // it at (1, 0.6); the same happens on the left.
         const double radius = std::hypot(1, 0.2), start = std::atan2(0.2, 1);
         return model_plane(
             c,
             {{{{-1, -1}, {1, -1}}, {{1, -1}, {1, 1}}, {{0, 0.8}, {start, -pi - start}, radius}, {{-1, 1}, {-1, -1}}}},
             o);
     },
     usual},
    {"coarse holes at a corner",
     [](context c, how o) {
         // The first hole stays 0.1 and 0.2 away from two sides of the square, and about 0.23 away
         // from the second hole, all well below the size of 0.62.
         return model_plane(c, {square(2), circle({-1.2, -1.1}, 0.7, -1), circle({0.2, -0.8}, 0.5, -1)}, o);
     },
     {{"global_physical_size", "0.62"}},
     0.2},
    {"apex", model_cone, {{"global_physical_size", "0.02r"}}},
    {"hole at a pole", [](context c, how o) { return model_open_sphere(c, 0.01, o); }, usual},
    {"tiny corner", model_box, local, 0.02, [](auto &on) { on.set_sizes(sizemap::at_points, tiny_at_point_1); }},
    {"size jump", model_box, local, 0.02, [](auto &on) { on.set_sizes(sizemap::in_space, tiny_around_origin); }},
    {"coarse box", model_drilled_box, coarse},
    {"coarse sphere", model_sphere, coarse, 0.15},
    {"sphere smaller than the elements", model_sphere, {{"global_physical_size", "100"}, {"max_size", "10r"}}, 0.6},
    {"coarse spheres", model_twins<model_surface::sphere>, {{"global_physical_size", "1.4"}}, 0.7},
    {"coarse torus", model_torus, coarse, 0.25},
    {"coarse cone", model_cone, coarse, 0.1},
};

std::string mesh_faults(const hard_model &model, const char *elements)
{
    session_on_model on(model.make);
    model.set_sizes(on);
    for (const auto &[option, value] : model.options)
        on.set(option, value);
    on.set("element_generation", elements);
    const int status = on.compute();
    // Without a good status the mesh isn't looked at; the messages of the session stand for the
    // faults.
    if (status != 0)
        return "status " + std::to_string(status) + ": " + on.said;
    return check_mesh(on.mesh(), *on.model, model.relative, 1e-4) + check_locations(on, 1e-4);
}

} // namespace

TEST(hard_models, are_meshed)
{
    for (const hard_model &model : hard_models)
        for (const char *elements : {"triangle", "quad_dominant", "full_quad"})
            EXPECT_EQ(mesh_faults(model, elements), "") << model.name << ", " << elements;
}

TEST(hard_models, a_boundary_of_50000_segments_is_meshed)
{
    hard_model disc = {"disc", model_disc, local};
    // The options of disc are a copy, so local stays as it is for the table.
    disc.options.push_back({"max_size", "0.1"});
    disc.set_sizes = [](auto &on) { on.set_sizes(sizemap::on_edges, tiny_on_edges); };
    for (const char *elements : {"triangle", "quad_dominant", "full_quad"})
        EXPECT_EQ(mesh_faults(disc, elements), "") << elements;
}

TEST(hard_models, a_face_that_cannot_be_meshed_is_reported)
{
    session_on_model on(model_crossed);
    on.set("global_physical_size", "0.2");
    // Status 1 still comes with a mesh, which is checked below.
    EXPECT_EQ(on.compute(), 1);
    EXPECT_NE(on.said.find("The CAD face with id 6 cannot be meshed"), std::string::npos) << on.said;
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 1e-9), "");
}

// The lines are cut on polylines; the places that their vertices answer are on the curves themselves, on all faces.
TEST(hard_models, vertices_of_curves_answer_their_very_place)
{
    for (const auto make : {model_capped_cylinder, model_drilled_box}) {
        session_on_model on(make, {.callbacks = true});
        // With no physical size, the sizes come from the geometry alone.
        on.set("physical_size_mode", "none");
        on.set("geometric_size_mode", "global");
        ASSERT_EQ(on.compute(), 0);
        const std::string faults = check_locations(on, 1e-9); // the edges have no curves in space to compare with
        EXPECT_EQ(faults.find("face"), std::string::npos) << on.model->name << ": " << faults;
    }
}

// Poles where the surface leaves slowly to one side and fast to the other.
TEST(hard_models, elements_at_long_poles_are_sound_and_have_their_size)
{
    const struct {
        session_on_model::maker make;
        double width, height; // along y and z, in relation to x
        const char *elements, *size;
        double longest;
    } cases[] = {{model_sphere, 5, 1, "triangle", "0.3", 2 * 0.3},
                 {model_cone, 0.3, 0.2, "quad_dominant", "0.08", 2 * 0.08},
                 {model_cone, 0.3, 0.33, "quad_dominant", "0.1", 2 * 0.1},
                 {model_sphere, 4, 1, "full_quad", "0.13", 2.2 * 0.13}};
    for (const auto &[make, width, height, elements, size, longest] : cases) {
        session_on_model on(make, {.callbacks = true}); // edges lie on the surface, whatever its shape
        // Only the first surface is stretched, and before compute, as the callbacks must see one
        // shape throughout. Width 5 and height 1 make the sphere five times as long along y as
        // along x.
        on.model->surfaces[0].y = {0, width, 0};
        on.model->surfaces[0].z = {0, 0, height};
        on.set("global_physical_size", size);
        on.set("element_generation", elements);
        ASSERT_EQ(on.compute(), 0);
        std::string faults;
        const mesh_facts facts = measure_mesh(on.mesh(), on.model.get(), faults);
        EXPECT_EQ(facts.inverted, 0) << on.model->name << ' ' << size;
        EXPECT_LT(facts.max_length, longest) << on.model->name << ' ' << size;
    }
}

// Seams whose two sides have different ids leave sheets that touch all along. No repair parts them, and each attempt
// would leave more to repair.
TEST(hard_models, gives_up_repairs_that_are_in_vain)
{
    session_on_model on(model_torus, {.callbacks = true});
    orvel_cad_face *face = nullptr;
    orvel_cad_get_face(on.model->cad, 1, &face);
    int32_t edges = 0;
    orvel_cad_face_get_edge_count(face, &edges);
    for (int32_t i = 1; i <= edges; i++) {
        orvel_cad_edge *edge = nullptr;
        orvel_cad_face_get_edge(face, i, &edge);
        orvel_cad_edge_set_id(edge, i);
    }
    int polls = 0; // whether to stop
    // A lambda without captures can be passed as a plain function, so the counter is reached
    // through data.
    const auto count = [](int32_t *, void *data) {
        ++*static_cast<int *>(data);
        return 0;
    };
    orvel_veldra_set_interrupt_callback(on.session, count, &polls);
    on.set("global_physical_size", "0.08r");
    EXPECT_EQ(on.compute(), 0);
    // The number of polls measures the work without a clock, so the limit doesn't depend on how
    // fast the machine is.
    EXPECT_LT(polls, 300); // asked every so many steps
}
