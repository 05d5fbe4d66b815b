// What the build reads of faces, points and wires: their samples, their properties, and the points imposed on them.
#include "kordo/core/model_build.h"

#include "sizing/cad_properties.h"
#include "support/allocation.h"
#include "support/kordo_models.h"

namespace
{

// Builds a model from CAD faces, edges, points and wires, and compares the curves with what was
// put in. A fixture holds one straight edge whose parameter is also its length and its x in space,
// so that expected values can be read off directly. Properties and imposed points have to be set
// before the build, which reads them. Other tests exchange the surface or add curves that answer
// nonsense, to see what a failure costs and that it stays with its own face.
constexpr int edge_id = 11;

// An edge by function from (0, 0) to (10, 0) on a plane, and its face in the model.
struct line_on_plane : kordo_fixture {
    model_surface surface;
    model_curve line{{0, 0}, {10, 0}};
    // Members are initialised in the order of their declaration: the face needs the surface above
    // it, the edge needs the face. The CAD is given the addresses of the surface and the line for
    // its callbacks, so both have to live as long as it may call them.
    orvel_cad_face *cad_face = orvel_cad_face_new(cad, 1, evaluate_model_surface, &surface);
    orvel_cad_edge *edge = orvel_cad_edge_new(cad_face, edge_id, 0, 10, evaluate, &line);
    orvel_dcad *dcad = orvel_dcad_new(cad);

    // Runs before the base class, with the CAD that this was made from, is destroyed.
    ~line_on_plane() { orvel_dcad_delete(dcad); }

    static int evaluate(double t, double uv[2], double *, double *, void *data)
    {
        // The CAD asks for t from 0 to 10, the line for 0 to 1. So t = 2.5 gives (2.5, 0), and the
        // parameter equals the abscissa. The derivatives are left unset.
        const vec2 p = static_cast<const model_curve *>(data)->at(t / 10);
        uv[0] = p.x;
        uv[1] = p.y;
        return 0;
    }

    // Imposes points on the edge by their parameters.
    void impose(const std::vector<double> &t)
    {
        orvel_dcad_edge_discretization *points = nullptr;
        ASSERT_EQ(orvel_dcad_get_edge_discretization(dcad, edge, &points), 0);
        // This property makes the points binding: the build then marks the curve as having a
        // required discretization, even when the list is empty.
        orvel_dcad_edge_discretization_set_property(points, dcad_required);
        orvel_dcad_edge_discretization_set_vertex_count(points, static_cast<int>(t.size()));
        for (int k = 0; k < static_cast<int>(t.size()); k++) {
            const double uv[2] = {t[k], 0}, xyz[3] = {t[k], 0, 0};
            // Points are counted from 1 here. A parameter beyond the edge keeps its own place, t =
            // 11 lies at x = 11, and it is left to the build to bring it back.
            orvel_dcad_edge_discretization_set_vertex_coordinates(points, k + 1, t[k], uv, xyz);
            // Tags from 100 on show that each point keeps its identity, also when several are
            // moved to one place.
            orvel_dcad_edge_discretization_set_vertex_tag(points, k + 1, 100 + k);
        }
        model.dcad = dcad;
    }

    kordo_curve &build()
    {
        // An ASSERT cannot be used in a function that returns a value, so a failed build is noted
        // and the caller goes on.
        EXPECT_EQ(kordo_model_build(model), 0);
        return *model.faces[0]->curves[0];
    }
};

} // namespace

TEST(face_curves, imposed_points_lie_where_they_are_along_the_curve)
{
    // The abscissas are held between 0 and 10 and never decrease, and every correction is told. In
    // the last case the second 5 adds nothing and the 4 is raised to 5, which makes two warnings.
    const struct {
        std::vector<double> t, abscissas;
        size_t warnings;
    } cases[] = {
        {{0, 2.5, 10}, {0, 2.5, 10}, 0},
        {{}, {}, 0},
        {{4}, {4}, 0},
        {{2, 11, 12}, {2, 10, 10}, 3}, // two beyond the end, of which the last one adds nothing
        {{-1, 3}, {0, 3}, 1},
        {{5, 5, 4}, {5, 5, 5}, 2},
    };
    for (const auto &c : cases) {
        line_on_plane f;
        f.process->options.verbose_level = 5;
        f.impose(c.t);
        kordo_curve &curve = f.build();
        EXPECT_TRUE(curve.flags & kordo_curve_required_discretization);
        // An empty list has a shared part as well, with no abscissas in it. This has to stop the
        // test, since the pointer is followed next.
        ASSERT_NE(curve.shared, nullptr);
        ASSERT_EQ(curve.shared->abscissas.count, static_cast<int>(c.abscissas.size()));
        for (int k = 0; k < curve.shared->abscissas.count; k++) {
            EXPECT_NEAR(curve.shared->abscissas[k], c.abscissas[k], 1e-12);
            EXPECT_EQ(curve.shared->tags[k], 100 + k);
        }
        // Points that were moved onto others still count: {5, 5, 4} gives three.
        EXPECT_EQ(f.model.input_required_point_count, curve.shared->abscissas.count);
        EXPECT_EQ(f.texts.size(), c.warnings);
    }
}

TEST(face_curves, carry_the_properties_of_their_edge)
{
    // Each setter is called with 0 for the first end and 1 for the last, so only the flag of the
    // last end may appear. Exchanged ends would show at once.
    const struct {
        int (*set)(orvel_cad_edge *, int32_t, int32_t);
        uint32_t flags;
    } ends[] = {{orvel_cad_edge_set_extremities_required_property, kordo_curve_end_required[kordo_last_end]},
                {orvel_cad_edge_set_extremities_corner_property, kordo_curve_end_corner[kordo_last_end]},
                {orvel_cad_edge_set_extremities_artificial_property, kordo_curve_end_artificial[kordo_last_end]}};
    const struct {
        int property;
        uint32_t flag;
    } properties[] = {{cad_edge_required, kordo_curve_required},
                      {cad_edge_ridge, kordo_curve_ridge},
                      {cad_edge_closed, kordo_curve_closed_ends_identified}};
    // This flag comes from the sampling and not from the properties, so it is masked out before
    // the flags are compared as a whole.
    constexpr uint32_t of_sampling = kordo_curve_refinement_incomplete;
    for (const auto &e : ends) {
        line_on_plane f;
        e.set(f.edge, 0, 1);
        EXPECT_EQ(f.build().flags & ~of_sampling, kordo_curve_boundary | e.flags);
    }
    for (const auto &p : properties) {
        line_on_plane f;
        orvel_cad_edge_set_property(f.edge, p.property);
        EXPECT_EQ(f.build().flags & ~of_sampling, kordo_curve_boundary | p.flag);
    }
    line_on_plane f;
    orvel_cad_edge_set_property(f.edge, cad_edge_internal);
    orvel_cad_edge_set_degenerated(f.edge, 1);
    orvel_cad_edge_set_extremities_tag(f.edge, 7, 0);
    const kordo_curve &curve = f.build();
    // An internal edge has no boundary flag, and one that the CAD calls degenerated is only a
    // candidate here.
    EXPECT_EQ(curve.flags & ~of_sampling, kordo_curve_degenerated_candidate);
    // The first end has tag 7. The last has 0, which counts as no tag.
    EXPECT_TRUE(curve.end_tags[kordo_first_end]);
    EXPECT_FALSE(curve.end_tags[kordo_last_end]);
    EXPECT_EQ(curve.lt1, curve.xyz_length);
}

// An edge with points of its own keeps them, a CAD point becomes a curve of one sample, a wire is taken as it is.
TEST(face_curves, take_points_as_they_are)
{
    line_on_plane f;
    // The middle point lies at a height of 9, off the plane, so a sample computed from uv instead
    // of taken as given would be noticed.
    const double uv[] = {0, 0, 1, 2, 5, 5}, xyz[] = {0, 0, 0, 1, 2, 9, 5, 5, 0}, inside[2] = {3, 1};
    orvel_cad_edge_new_newton1(f.cad_face, 12, 3, uv, xyz);
    orvel_cad_point *point = orvel_cad_point_new(f.cad_face, 1, inside);
    orvel_cad_wire *wire = orvel_cad_wire_new_newton1(f.cad, 13, 3, xyz);
    orvel_cad_wire_set_extremities_artificial_property(wire, 1, 0);
    f.build();
    const kordo_face &face = *f.model.faces[0];
    // The line by function, the edge with its own points and the CAD point, in this order.
    ASSERT_EQ(face.curves.count(), 3);
    ASSERT_EQ(face.curves[1]->last_sample, 2);
    EXPECT_EQ(face.curves[1]->samples[1].xyz.z, 9); // whatever the surface says
    EXPECT_EQ(face.curves[1]->sources[0].last, 2);
    EXPECT_EQ(face.curves[2]->flags, kordo_curve_point_curve);
    EXPECT_EQ(face.curves[2]->cad_point, point);
    EXPECT_EQ(face.curves[2]->samples[0].xyz.x, 3);
    const kordo_wire &made = *f.model.wires[0];
    EXPECT_EQ(made.last_sample, 2);
    EXPECT_EQ(made.flags, kordo_wire_end_artificial[kordo_first_end]);
    // The steps are (1, 2, 9) and (4, 3, -9), whose lengths add up.
    EXPECT_NEAR(made.xyz_length, std::sqrt(1 + 4 + 81) + std::sqrt(16 + 9 + 81), 1e-12);
}

TEST(face_curves, without_any_the_surfaces_tell_the_size)
{
    kordo_fixture f;
    model_surface plane;
    const double u[2] = {-INFINITY, INFINITY}, v[2] = {0, 4};
    orvel_cad_face *face = orvel_cad_face_new(f.cad, 1, evaluate_model_surface, &plane);
    orvel_cad_face_set_surface_parametric_range(face, u, v);
    ASSERT_EQ(kordo_model_build(f.model), 0);
    // The expected box covers the middle half of the finite range: v from 0 to 4 gives y from 1 to
    // 3, a width of 2. The infinite range has to end in something finite, here 1000 wide, or the
    // diagonal would be useless as a measure.
    EXPECT_EQ(f.model.box.low.x, -500);
    EXPECT_EQ(f.model.box.high.x, 500);
    EXPECT_EQ(f.model.box.high.y, 3);
    EXPECT_NEAR(f.model.diagonal, std::sqrt(1000.0 * 1000 + 4), 1e-9);
}

TEST(face_curves, a_surface_that_fails_at_a_point_costs_the_face)
{
    line_on_plane f;
    const double inside[2] = {3, 1};
    orvel_cad_point_new(f.cad_face, 1, inside);
    // The fixture's face makes room for one with another surface, so f.cad_face must not be used
    // after this.
    orvel_cad_face_delete(f.cad_face);
    const orvel_cad_surface_fn fails_off_the_line = [](const double uv[2], double xyz[3], double *, double *, double *,
                                                       double *, double *, void *) {
        xyz[0] = uv[0];
        xyz[1] = xyz[2] = 0;
        // The edge runs along v = 0, where the surface answers, so only the CAD point at (3, 1)
        // meets the failure.
        return uv[1] == 0 ? 0 : -7;
    };
    orvel_cad_face *face = orvel_cad_face_new(f.cad, 2, fails_off_the_line, nullptr);
    orvel_cad_edge_new(face, edge_id, 0, 10, line_on_plane::evaluate, &f.line);
    orvel_cad_point_new(face, 1, inside);
    f.build();
    // The build itself succeeds: the failure marks this face and is told once.
    EXPECT_TRUE(f.model.faces[0]->flags & kordo_face_to_discard);
    EXPECT_EQ(f.texts.size(), 1u);
}

TEST(face_curves, give_all_memory_back)
{
    every_allocation_fails_in_turn([] {
        // Setting up must not fail, so the countdown is taken away here and given back just before
        // the build. Only allocations of the build are then made to fail.
        const int64_t left = orvel_memory_fail_after(-1);
        line_on_plane f;
        f.impose({0, 5, 10});
        const double inside[2] = {3, 1}, xyz[6] = {0, 0, 0, 1, 1, 1};
        orvel_cad_point_new(f.cad_face, 1, inside);
        orvel_cad_wire_new_newton1(f.cad, 13, 2, xyz);
        orvel_memory_fail_after(left);
        const int status = kordo_model_build(f.model);
        const int64_t after = orvel_memory_fail_after(-1);
        orvel_memory_fail_after(after);
        return status;
    });
}

// A circle by function beside a face whose edge answers nonsense at one of the places that the build asks first.
TEST(face_curves, are_as_fine_beside_a_curve_with_a_stray_point)
{
    for (const double stray : {0.0, 1e9, static_cast<double>(INFINITY), static_cast<double>(NAN)}) {
        line_on_plane f;
        double data = stray;
        const orvel_cad_curve_fn strays = [](double t, double uv[2], double *, double *, void *user) {
            uv[0] = t;
            // The comparison is exact, so the stray value appears only if the build asks at
            // precisely a quarter of the range. With 0 there is no stray point, which serves as
            // the reference.
            uv[1] = t == 2.5 ? *static_cast<double *>(user) : 0;
            return 0;
        };
        const orvel_cad_curve_fn circle = [](double t, double uv[2], double *, double *, void *) {
            uv[0] = std::cos(t);
            uv[1] = std::sin(t);
            return 0;
        };
        orvel_cad_edge_new(f.cad_face, 12, 0, 10, strays, &data);
        orvel_cad_face *other = orvel_cad_face_new(f.cad, 2, evaluate_model_surface, &f.surface);
        orvel_cad_edge_new(other, 13, 0, 2 * M_PI, circle, nullptr);
        f.build();
        // The line ends at x = 10 and the circle reaches from -1 to 1 both ways, so the box is 11
        // by 2. A stray point that got into it would make the diagonal huge.
        EXPECT_NEAR(f.model.diagonal, std::sqrt(11 * 11 + 2 * 2), 0.01) << stray;
        EXPECT_NEAR(f.model.faces[1]->curves[0]->xyz_length, 2 * M_PI, 1e-4) << stray;
        // Only the finite stray value costs the face. The infinite one and the NaN are passed
        // over, and the face stays.
        EXPECT_EQ(!(f.model.faces[0]->flags & kordo_face_to_discard), !(std::abs(stray) == 1e9)) << stray;
    }
}
