// Boxes whose faces are cut into strips, some much narrower than the elements: their curves stay as they are, unless
// tiny edges shall go. Then a narrow face becomes a line, and the curves on either side of it one curve.
#include "session_on_model.h"

#include <random>

namespace
{

constexpr double narrow = 0.004;
constexpr double tiny = 0.01; // length of the edges to remove

struct strips {
    std::vector<double> cuts[3];

    explicit strips(unsigned seed)
    {
        std::mt19937 generator(seed);
        for (std::vector<double> &row : cuts) {
            row = {0};
            for (int i = 0; i < 3; i++) {
                row.push_back(row.back() + 0.5);
                if (generator() % 2)
                    row.push_back(row.back() + narrow);
            }
            row.push_back(row.back() + 0.5);
        }
    }

    // Of all curves together, when cuts nearer than `merged` are one.
    double curve_length(double merged) const
    {
        double extent[3], counts[3] = {0, 0, 0}, sum = 0;
        for (int axis = 0; axis < 3; axis++) {
            extent[axis] = cuts[axis].back();
            for (size_t i = 0; i < cuts[axis].size(); i++)
                counts[axis] += i == 0 || cuts[axis][i] - cuts[axis][i - 1] > merged;
        }
        for (int axis = 0; axis < 3; axis++)
            sum += extent[axis] * (2 * (counts[(axis + 1) % 3] + counts[(axis + 2) % 3]) - 4);
        return sum;
    }
};

const strips *current = nullptr;

cad_model_ptr make_box(orvel_context *context, const model_options &options)
{
    return model_cut_box(context, current->cuts, options);
}

double edge_length(orvel_mesh *mesh)
{
    double sum = 0;
    for (const auto &[from, to] : mesh_edge_ends(mesh))
        sum += length(to - from);
    return sum;
}

} // namespace

TEST(narrow_faces, become_lines_only_when_asked)
{
    for (unsigned seed = 1; seed <= 12; seed++)
        for (const char *elements : {"triangle", "full_quad"})
            for (const bool removes : {false, true}) {
                SCOPED_TRACE(std::to_string(seed) + elements + (removes ? ", without tiny edges" : ""));
                const strips box(seed);
                current = &box;
                session_on_model on(make_box);
                on.set("use_kordo", "no");
                on.set("element_generation", elements);
                on.set("global_physical_size", "0.1");
                on.set("remove_tiny_edges", removes ? "yes" : "no");
                on.set("tiny_edge_length", std::to_string(removes ? tiny : 0).c_str());
                ASSERT_EQ(on.compute(), 0);
                EXPECT_EQ(check_mesh(on.mesh(), *on.model, removes ? 0.01 : 1e-9, removes ? tiny : 1e-9), "");
                const double expected = box.curve_length(removes ? tiny : 0);
                EXPECT_NEAR(edge_length(on.mesh()), expected, removes ? 0.01 * expected : 1e-6);
                std::string faults;
                const mesh_facts facts = measure_mesh(on.mesh(), on.model.get(), faults);
                EXPECT_TRUE(elements[0] == 't' || facts.triangles == 0);
                EXPECT_GE(facts.min_length, removes ? tiny : narrow / 2);
            }
}

// A thin sheet would lie on itself without the last of them.
TEST(narrow_faces, keep_edges_that_must_stay_and_say_so)
{
    session_on_model on([](orvel_context *context, const model_options &options) {
        return model_cut_box(context, {{0, 1}, {0, 0.001}, {0, 1}}, options);
    });
    on.set("global_physical_size", "0.2");
    on.set("remove_tiny_edges", "yes");
    on.set("tiny_edge_length", "0.01");
    ASSERT_EQ(on.compute(), 0);
    EXPECT_NE(on.said.find("keep a side shorter than tiny_edge_length"), std::string::npos) << on.said;
}
