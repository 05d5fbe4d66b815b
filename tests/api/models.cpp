// Every analytic model through the exported functions, in every way that a caller may ask for a mesh. With MESH_FOLDER
// set the meshes are written there.
#include "location_check.h"

#include <cstdlib>
#include <optional>

namespace
{

constexpr double sampling = 1e-4; // of the models' curved edges

// ---- Sizes ----

// What is wanted at a place, by the size of the model.
double local_size(const vec3 &place)
{
    // The sine keeps this between 0.02 and 0.06, so a size is never zero or negative. At x = 0 it
    // is 0.04.
    return 0.04 + 0.02 * std::sin(3 * place.x);
}

// Sides along y are wanted 2.5 times shorter than along x or z, so a mesher that ignored direction
// would not fit.
constexpr vec3 metric_sizes = {0.05, 0.02, 0.05};

// Here data is the cad_model that compute hands over with the callback. The fraction from
// local_size becomes a length in model units through the diagonal.
int answer_size(const double *xyz, double *size, void *data)
{
    *size = static_cast<const cad_model *>(data)->diagonal * local_size({xyz[0], xyz[1], xyz[2]});
    return 0;
}

int answer_metric(const double *, double *metric, void *data)
{
    const vec3 sizes = static_cast<const cad_model *>(data)->diagonal * metric_sizes;
    std::fill(metric, metric + 6, 0.0);
    // The six numbers are one triangle of a symmetric matrix, with its diagonal at 0, 2 and 5 and
    // zeros elsewhere. Each entry is 1 / size², so a side of the wanted size has length 1 in the
    // metric: a diagonal of 2 gives 0.04 along y and an entry of 625.
    for (int k = 0; k < 3; k++)
        metric[k == 0 ? 0 : k == 1 ? 2 : 5] = 1 / (sizes[k] * sizes[k]);
    return 0;
}

// ---- Runs ----

struct run {
    const char *name;
    model_options model = {};
    double size = 0.05; // wanted everywhere, by the size of the model; 0 when the other options tell it
    std::vector<std::pair<const char *, const char *>> options = {};
    double relative = 0.02; // error of the area
    // Chooses the callback that compute registers; empty means none.
    std::optional<sizemap> sizes = {};
};

// The plain run must stay first, since are_meshed checks element shapes for the first entry only.
// An entry that leaves out size keeps 0.05, so those led by curvature or a callback set it to 0.
const std::vector<run> runs = {
    {.name = "global"},
    {.name = "reversed", .model = {.reversed = true}},
    {.name = "undirected", .model = {.coorientation = false, .reversed = true}},
    {.name = "tiny", .model = {.scale = 1e-4}},
    {.name = "huge", .model = {.scale = 1e4}},
    {.name = "far", .model = {.offset = {1e5, -2e5, 3e5}}},
    {.name = "geometric",
     .size = 0,
     .options = {{"physical_size_mode", "none"}, {"geometric_size_mode", "global"}, {"max_size", "0.2r"}},
     .relative = 0.03},
    {.name = "both",
     .options = {{"physical_size_mode", "global"},
                 {"geometric_size_mode", "global"},
                 {"geometric_approximation_angle", "20"}}},
    {.name = "stretched",
     .size = 0,
     .options = {{"geometric_size_mode", "global"}, {"metric", "anisotropic"}, {"max_size", "0.1r"}},
     .relative = 0.03},
    {.name = "local", .size = 0, .options = {{"physical_size_mode", "local"}}, .sizes = sizemap::in_space},
    {.name = "metric",
     .size = 0,
     .options = {{"physical_size_mode", "local"}, {"metric", "anisotropic"}},
     .sizes = sizemap::metric_in_space},
};

int compute(session_on_model &on, const run &r, const char *elements, const char *threads)
{
    on.set("element_generation", elements);
    on.set("max_number_of_threads", threads);
    // A size of 0 must leave the option unset, not pass on a zero.
    if (r.size > 0)
        on.set("global_physical_size", std::to_string(r.size * on.model->diagonal).c_str());
    for (const auto &[option, value] : r.options)
        on.set(option, value);
    if (r.sizes)
        on.set_sizes(*r.sizes, r.sizes == sizemap::in_space ? answer_size : answer_metric, on.model.get());
    return on.compute();
}

// Whether the element sides are about as long as wanted, where sizes were given and not the curvature's.
bool fits_sizes(session_on_model &on, const run &r)
{
    // Curvature runs give options but no callback, so there is no wanted length to compare with; a
    // model without surfaces is passed over too.
    if (on.model->surfaces.empty() || (!r.sizes && !r.options.empty()))
        return true;
    // The measure is actual over wanted length, so 1 is a perfect side. Dividing by the diagonal
    // makes the limits below hold at any scale.
    const auto measure = [&](const vec3 &from, const vec3 &to) {
        const vec3 side = (to - from) / on.model->diagonal;
        // A side of 0.02 diagonals measures 1 along y but only 0.4 along x.
        if (r.sizes == sizemap::metric_in_space)
            return length(vec3{side.x / metric_sizes.x, side.y / metric_sizes.y, side.z / metric_sizes.z});
        // The wanted size varies along a side, so its midpoint stands for the whole.
        return length(side) / (r.sizes ? local_size(0.5 * (from + to)) : r.size);
    };
    return lengths_within(on.mesh(), measure, 0.6, 1.5) > 0.8;
}

// With one size everywhere elements come near the equilateral triangle and the square.
std::string shape_faults(session_on_model &on, const std::string &elements)
{
    // The last number is the largest share of triangles: 1 allows any mix, 0 forbids them. With
    // 0.1, 8 triangles among 100 elements pass and 12 do not.
    const struct {
        const char *elements;
        double min_angle, mean_deviation, triangles;
    } bounds[] = {{"triangle", 20, 10, 1}, {"quad_dominant", 24, 18, 0.1}, {"full_quad", 0, 17, 0}};
    std::string faults;
    const mesh_facts facts = measure_mesh(on.mesh(), on.model.get(), faults);
    const int count = facts.triangles + facts.quadrangles;
    for (const auto &b : bounds)
        if (elements == b.elements && (facts.min_angle < b.min_angle || facts.mean_deviation > b.mean_deviation ||
                                       facts.triangles > b.triangles * count))
            faults += "smallest angle " + std::to_string(facts.min_angle) + ", mean deviation " +
                      std::to_string(facts.mean_deviation) + ", triangles " + std::to_string(facts.triangles);
    return faults;
}

struct models : testing::TestWithParam<std::tuple<model_case, const char *>> {
};

// GoogleTest needs unique names of letters, digits and underscores, which the model names must
// therefore keep to.
std::string name_of(const testing::TestParamInfo<models::ParamType> &info)
{
    return std::string(std::get<0>(info.param).name) + "_" + std::get<1>(info.param);
}

} // namespace

TEST_P(models, are_meshed)
{
    const auto &[model, elements] = GetParam();
    for (const run &r : runs) {
        SCOPED_TRACE(r.name);
        // A new session for each run keeps the options of one from leaking into the next.
        session_on_model on(model.make, r.model);
        ASSERT_EQ(compute(on, r, elements, "1"), 0) << on.said;
        // Written before the checks, so that a mesh that fails them can still be looked at.
        if (const char *folder = std::getenv("MESH_FOLDER"))
            orvel_mesh_write_mesh(
                on.mesh(), (std::string(folder) + "/" + model.name + "_" + elements + "_" + r.name + ".mesh").c_str());
        EXPECT_EQ(check_mesh(on.mesh(), *on.model, r.relative, sampling), "");
        EXPECT_EQ(check_locations(on, sampling), "");
        EXPECT_TRUE(fits_sizes(on, r));
        // This compares addresses, so the loop must take r by reference; a copy would never match
        // and the shape check would silently drop out.
        if (&r == &runs[0]) {
            EXPECT_EQ(shape_faults(on, elements), "");
        }
        if (on.model->surfaces.size() > 1) { // a thread takes whole faces
            // The same run in a second session with four threads must give exactly the same
            // numbers as with one.
            session_on_model again(model.make, r.model);
            ASSERT_EQ(compute(again, r, elements, "4"), 0) << again.said;
            EXPECT_EQ(mesh_numbers(again.mesh()), mesh_numbers(on.mesh())) << "threads change the mesh";
        }
    }
}

INSTANTIATE_TEST_SUITE_P(all, models,
                         testing::Combine(testing::ValuesIn(all_models()),
                                          testing::Values("triangle", "quad_dominant", "full_quad")),
                         name_of);

// The angle is that between a chord and the circle at its ends: half of what the chord spans.
TEST(curves, a_circle_follows_the_approximation_angle)
{
    // At 8 degrees a chord spans 16, and 360 / 16 = 22.5 chords; at 2 degrees it spans 4, which
    // gives 90.
    for (const auto &[angle, chords] : {std::pair("8", 22.5), std::pair("2", 90.0)}) {
        session_on_model on(model_disc);
        on.set("geometric_size_mode", "global");
        on.set("geometric_approximation_angle", angle);
        ASSERT_EQ(on.compute(), 0) << on.said;
        int32_t edges = 0;
        orvel_mesh_get_edge_count(on.mesh(), &edges);
        // Edges come whole, so 22.5 admits 23 or 24, and 90 admits 90 to 99.
        EXPECT_GE(edges, chords);
        EXPECT_LE(edges, 1.1 * chords);
    }
}

TEST(curves, a_wire_becomes_a_chain_of_edges)
{
    session_on_model on(model_wire);
    on.set("global_physical_size", "0.1");
    ASSERT_EQ(on.compute(), 0) << on.said;
    const auto edges = mesh_edge_ends(on.mesh());
    // An open chain has one vertex more than edges; a closed loop or a stray vertex would break
    // the equality.
    EXPECT_EQ(static_cast<int>(edges.size()), on.vertex_count() - 1);
    double total = 0;
    for (const auto &[from, to] : edges) {
        const double chord = length(to - from);
        EXPECT_NEAR(chord, 0.1, 0.02);
        total += chord;
    }
    // The length is 4π · √1.01, about 12.63, or some 126 edges of 0.1. Chords cut the curve short
    // by about 0.005 in total, which the tolerance of 0.01 leaves room for.
    EXPECT_NEAR(total, 4 * 3.14159265 * std::hypot(1, 0.1), 0.01); // two turns of the helix
}
