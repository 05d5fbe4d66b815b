// Exhausted memory: every allocation of a run fails in turn, in each of the ways that faces are meshed.
#include "session_on_model.h"
#include "support/allocation.h"

using settings = std::vector<std::pair<const char *, const char *>>;

// A mesh that is handed out has all of its elements' tags and nodes.
static void check_attributes(orvel_mesh *mesh)
{
    std::string faults; // a node that no element has is one
    int32_t tag = 0;
    (void)measure_mesh(mesh, nullptr, faults);
    EXPECT_EQ(faults, "");
    EXPECT_TRUE(orvel_mesh_get_triangle_tag(mesh, 1, &tag) != 0 || tag != 0);
}

static void let_every_allocation_fail(session_on_model::maker make, const settings &options)
{
    session_on_model on(make);
    on.set("max_number_of_threads", "1");
    for (const auto &[option, value] : options)
        on.set(option, value);
    testing::internal::CaptureStdout(); // every failure is told there
    every_allocation_fails_in_turn([&] {
        const int status = on.compute();
        EXPECT_EQ(on.mesh() != nullptr, status >= 0);
        if (on.mesh())
            check_attributes(on.mesh());
        return status;
    });
    testing::internal::GetCapturedStdout();
}

TEST(memory, may_end_anywhere)
{
    let_every_allocation_fail(model_cone, {{"geometric_size_mode", "global"}, {"metric", "anisotropic"}});
    let_every_allocation_fail(
        model_ring,
        {{"element_generation", "quad_dominant"}, {"element_order", "quadratic"}, {"global_physical_size", "0.6"}});
    let_every_allocation_fail(model_tee, {{"element_generation", "full_quad"}, {"global_physical_size", "0.6"}});
    // One face stays unmeshed: the 1 that this gives must not hide a failure of what comes later.
    let_every_allocation_fail(model_crossed, {{"global_physical_size", "0.3r"}, {"max_size", "0.3r"}});
}
