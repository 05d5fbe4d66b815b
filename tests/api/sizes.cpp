// What the sizes that a program asks for make of simple faces.
#include "function_edges.h"

#include <random>

static int triangle_count(session_on_model &on)
{
    int32_t count = -1;
    orvel_mesh_get_triangle_count(on.mesh(), &count);
    return count;
}

static int boundary_segments(session_on_model &on)
{
    int32_t count = -1;
    orvel_mesh_get_edge_count(on.mesh(), &count);
    return count;
}

static constexpr double long_size = 1, short_size = 1e-4;

// A square of 1 x 100 elements, however it lies in space.
TEST(sizes, may_differ_by_four_orders_of_magnitude)
{
    std::mt19937 random(4);
    std::normal_distribution<double> normal;
    const auto any = [&] { return vec3{normal(random), normal(random), normal(random)}; };
    for (int n = 0; n < 6; n++) {
        static model_surface plane;
        plane.x = any();
        plane.x = plane.x / length(plane.x);
        plane.z = cross(plane.x, any());
        plane.z = plane.z / length(plane.z);
        plane.y = cross(plane.z, plane.x);
        session_on_model on([](orvel_context *context, const model_options &) {
            return model_patches(context, {{plane, {0, 0}, {0.01, 0.01}}});
        });
        on.set("metric", "anisotropic");
        on.set("physical_size_mode", "local");
        on.set("min_size", "1e-5");
        on.set("max_size", "100");
        on.set_sizes(sizemap::metric_in_space, [](const double *, double *metric, void *) {
            std::fill_n(metric, 6, 0);
            for (const auto &[e, size] : {std::pair{plane.x, long_size}, {plane.y, short_size}, {plane.z, long_size}})
                for (int i = 0, k = 0; i < 3; i++)
                    for (int j = 0; j <= i; j++, k++)
                        metric[k] += e[i] * e[j] / (size * size);
            return 0;
        });
        ASSERT_EQ(on.compute(), 0) << on.said;
        EXPECT_EQ(triangle_count(on), 200);
    }
}

// At the corners elements are as long as the short sides, and so they are between them, whatever else is asked for.
TEST(sizes, of_corners_hold_along_the_sides)
{
    for (const char *mode : {"none", "global"}) {
        session_on_model on([](orvel_context *context, const model_options &) {
            return model_patches(context, {{{}, {0, 0}, {10, 0.2}}});
        });
        on.set("global_physical_size", "1");
        on.set("physical_size_mode", "global");
        on.set("geometric_size_mode", mode);
        on.set("size_computation", "1");
        ASSERT_EQ(on.compute(), 0) << on.said;
        EXPECT_EQ(boundary_segments(on), 102) << mode;
    }
}

// However densely the points stand that edges are given by, and however coarse the faces beside them.
TEST(sizes, of_points_hold_around_them)
{
    static constexpr double wanted = 0.004;
    for (const auto model : {model_drilled_box, model_capped_cylinder})
        for (const bool callbacks : {false, true}) {
            session_on_model on(model, {.callbacks = callbacks});
            on.set("physical_size_mode", "local");
            on.set("min_size", "0.001");
            on.set("max_size", "0.4");
            on.set_sizes(sizemap::at_points,
                         [](int32_t id, double *size, void *) { return *size = id == 2 ? wanted : 0, 0; });
            ASSERT_EQ(on.compute(), 0) << on.said;
            EXPECT_GT(lengths_within(on.mesh(), 0, 2 * wanted), 0) << on.model->name << " " << callbacks;
        }
}

TEST(sizes, that_do_not_count_are_told)
{
    const struct {
        const char *physical, *metric;
        bool both; // metrics beside the sizes
        const char *told;
    } cases[] = {
        {"local", "isotropic", false, nullptr},
        {"local", "isotropic", true, "metrics count only with the option metric"},
        {"local", "anisotropic", false, "do not count with the option metric"},
        {"local", "anisotropic", true, "do not count with the option metric"},
        {"global", "isotropic", false, "count only with the option physical_size_mode"},
    };
    for (const auto &[physical, metric, both, told] : cases) {
        session_on_model on(model_square);
        on.set("metric", metric);
        on.set("physical_size_mode", physical);
        on.set_sizes(sizemap::on_faces, [](int32_t, const double *, double *size, void *) { return *size = 1, 0; });
        if (both)
            on.set_sizes(sizemap::metric_in_space,
                         [](const double *, double *tensor, void *) { return std::fill_n(tensor, 6, 0), 0; });
        EXPECT_EQ(on.compute(), 0);
        EXPECT_EQ(on.said.find("Warning") != std::string::npos, told != nullptr) << on.said;
        EXPECT_TRUE(!told || on.said.find(told) != std::string::npos) << on.said;
    }
}

TEST(sizes, numbers_of_points_count_with_either_mode)
{
    for (const char *mode : {"physical_size_mode", "geometric_size_mode"}) {
        session_on_model on(model_square);
        on.set(mode, "local");
        on.set_sizes(sizemap::point_counts, [](int32_t, int32_t *count, void *) { return *count = 24, 0; });
        ASSERT_EQ(on.compute(), 0) << on.said;
        EXPECT_EQ(boundary_segments(on), 4 * 23) << mode;
        EXPECT_EQ(on.said, "") << mode;
    }
}

// A table of the caller's ends where the face does.
TEST(sizes, are_asked_for_on_the_face_alone)
{
    const auto plate = [](orvel_context *context, const model_options &) {
        return model_plane(context, {polygon({{0, 0}, {6, 0}, {6, 3}, {0, 3}})});
    };
    const auto look_up = [](int32_t, const double *uv, double *size, void *) {
        constexpr double rounding = 1e-9;
        *size = 0.5;
        return std::abs(uv[0] - 3) > 3 + rounding || std::abs(uv[1] - 1.5) > 1.5 + rounding ? 9 : 0;
    };
    for (const char *elements : {"triangle", "full_quad"})
        for (const char *preprocessing : {"yes", "no"}) {
            session_on_model on(plate);
            on.set("physical_size_mode", "local");
            on.set("element_generation", elements);
            on.set("use_kordo", preprocessing);
            on.set_sizes(sizemap::on_faces, look_up);
            EXPECT_EQ(on.compute(), 0) << on.said;
            EXPECT_EQ(on.said, "");
        }
}

// Without a gradation small sizes on one edge of a box stay on that edge, and nothing coarsens it.
TEST(sizes, of_one_edge_hold_beside_coarse_faces)
{
    session_on_model on(model_box);
    int edge = 5;
    on.set("physical_size_mode", "local");
    on.set("max_size", "1");
    on.set_sizes(
        sizemap::on_edges,
        [](int32_t id, double, double *size, void *data) {
            return *size = id == *static_cast<int *>(data) ? 0.02 : 0, 0;
        },
        &edge);
    ASSERT_EQ(on.compute(), 0) << on.said;
    int segments = 0;
    for (int i = 1; i <= boundary_segments(on); i++) {
        int32_t tag = 0, ends[2] = {};
        orvel_mesh_get_edge_tag(on.mesh(), i, &tag);
        if (tag != edge)
            continue;
        segments++;
        orvel_mesh_get_edge_vertices(on.mesh(), i, ends);
        for (const int32_t end : ends) {
            double size = 0;
            EXPECT_EQ(orvel_veldra_get_vertex_size_iso(on.session, end, &size), 0);
            EXPECT_FLOAT_EQ(static_cast<float>(size), 0.02F);
        }
    }
    EXPECT_EQ(segments, 50);
}

// Fine there and coarse elsewhere: the front comes to such a zone with edges of ten times its size, and around it shape
// and size can't both be had.
TEST(sizes, of_a_zone_hold_all_over_it)
{
    static constexpr double fine = 0.1;
    struct disc {
        vec3 middle;
        double radius, stretch; // of the sizes along y over those along x
        bool has(const vec3 &p) const { return length(p - middle) < radius; }
        double size_at(const vec3 &p) const { return has(p) ? fine : 1; }
    };
    const struct {
        const char *elements, *metric;
        double radius, stretch = 1;
        const char *gradation = "0";
    } cases[] = {{"triangle", "isotropic", 2},
                 {"triangle", "anisotropic", 2},
                 {"quad_dominant", "isotropic", 2},
                 {"quad_dominant", "anisotropic", 2},
                 {"full_quad", "isotropic", 2},
                 {"full_quad", "anisotropic", 2},
                 {"full_quad", "isotropic", 0.6}, // lies between the corners of elements of twice the size
                 {"quad_dominant", "anisotropic", 2, 5},
                 {"quad_dominant", "isotropic", 1.4, 1, "2"}}; // the zone ends between points that carry sizes on
    for (const auto &[elements, metric, radius, stretch, gradation] : cases)
        for (int n = 0; n < 4; n++) {
            disc zone = {{3.5 + 0.5 * n, 4.5 - 0.1 * n, 0}, radius, stretch};
            session_on_model on(model_square);
            on.set("element_generation", elements);
            on.set("physical_size_mode", "local");
            on.set("metric", metric);
            on.set("gradation", gradation);
            if (std::string(metric) == "isotropic")
                on.set_sizes(
                    sizemap::in_space,
                    [](const double *xyz, double *size, void *data) {
                        return *size = static_cast<disc *>(data)->size_at({xyz[0], xyz[1], xyz[2]}), 0;
                    },
                    &zone);
            else
                on.set_sizes(
                    sizemap::metric_in_space,
                    [](const double *xyz, double *tensor, void *data) {
                        const disc &d = *static_cast<disc *>(data);
                        const vec3 p = {xyz[0], xyz[1], xyz[2]};
                        const double size = d.size_at(p), along_y = d.has(p) ? d.stretch * size : size;
                        std::fill_n(tensor, 6, 0);
                        tensor[0] = tensor[5] = 1 / (size * size);
                        tensor[2] = 1 / (along_y * along_y);
                        return 0;
                    },
                    &zone);
            ASSERT_EQ(on.compute(), 0) << on.said;
            const auto in_zone = [&](const vec3 &a, const vec3 &b) {
                return zone.has(a) && zone.has(b) ? std::hypot(b.x - a.x, (b.y - a.y) / stretch) / fine : 0;
            };
            std::string faults;
            EXPECT_GT(on.vertex_count(),
                      100 + 0.6 * std::numbers::pi * std::pow(radius / fine, 2) / stretch); // it isn't missed
            EXPECT_EQ(lengths_within(on.mesh(), in_zone, 0, 2), 1)
                << elements << " " << metric << " " << radius << " " << n;
            EXPECT_GT(measure_mesh(on.mesh(), on.model.get(), faults).min_angle, 1)
                << elements << " " << metric << " " << n;
        }
}

// Towards the tip of a cone its walls come closer, and sizes shrink gradually. Two triangles are as large as a
// quadrangle.
TEST(sizes, that_change_gradually_make_as_many_quadrangles_as_triangles)
{
    double counts[2]; // in triangles
    for (const bool quadrangles : {false, true}) {
        session_on_model on(model_cone);
        on.set("element_generation", quadrangles ? "full_quad" : "triangle");
        on.set("use_volume_proximity", "yes");
        on.set("volume_proximity_layers", "3");
        on.set("physical_size_mode", "global");
        on.set("global_physical_size", "0.6");
        ASSERT_EQ(on.compute(), 0) << on.said;
        std::string faults;
        const mesh_facts facts = measure_mesh(on.mesh(), on.model.get(), faults);
        counts[quadrangles] = facts.triangles + 2 * facts.quadrangles;
    }
    EXPECT_LT(counts[1], 1.2 * counts[0]);
}

// A barrel of radius 1 with a groove, far sharper than the rest of it.
static int grooved_barrel(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                          double dvv[3], void *)
{
    constexpr double depth = 0.05, width = 0.05, bulge = 0.05;
    const double c = std::cos(uv[0]), s = std::sin(uv[0]), z = uv[1], x = (z - 0.9) / width;
    const double groove = depth * std::exp(-x * x);
    const double r = 1 - bulge * (z - 1.5) * (z - 1.5) - groove;
    const double dr = -2 * bulge * (z - 1.5) + 2 * x / width * groove;
    const double ddr = -2 * bulge + (2 - 4 * x * x) / (width * width) * groove;
    const auto put = [](double *out, const vec3 &v) {
        if (out)
            std::copy_n(v.data(), 3, out);
    };
    put(xyz, {r * c, r * s, z});
    put(du, {-r * s, r * c, 0});
    put(dv, {dr * c, dr * s, 1});
    put(duu, {-r * c, -r * s, 0});
    put(duv, {-dr * s, dr * c, 0});
    put(dvv, {ddr * c, ddr * s, 0});
    return 0;
}

TEST(sizes, of_quadrangles_hold_on_a_face_with_a_groove)
{
    static function_edge sides[] = {
        {{0, 0}, {2 * M_PI, 0}}, {{2 * M_PI, 0}, {2 * M_PI, 3}}, {{2 * M_PI, 3}, {0, 3}}, {{0, 3}, {0, 0}}};
    session_on_model on([](orvel_context *context, const model_options &options) {
        constexpr int ends[] = {1, 1, 2, 2, 1}, ids[] = {1, 2, 3, 2}; // 2 is the seam
        cad_model_ptr model = empty_model(context, options);
        orvel_cad_face *face = orvel_cad_face_new(model->cad, 1, grooved_barrel, nullptr);
        orvel_cad_face_set_surface_periodicity(face, 1, 0, 2 * M_PI, 0);
        for (int i = 0; i < 4; i++)
            sides[i].add_to(face, ids[i], ends[i], ends[i + 1]);
        return model;
    });
    on.set("element_generation", "quad_dominant");
    on.set("global_physical_size", "0.25");
    ASSERT_EQ(on.compute(), 0) << on.said;
    int32_t quadrangles = 0;
    orvel_mesh_get_quadrangle_count(on.mesh(), &quadrangles);
    EXPECT_LT(quadrangles, 400); // of 0.25 each, 290 cover it
}

// Narrower than the coarse elements that it lies between, which have no corners in it but at its ends.
TEST(sizes, of_a_narrow_band_hold_all_along_it)
{
    struct band {
        vec3 normal;
        double half_width = 0.06;
        double from_middle(const vec3 &p) const { return std::abs(dot(p - vec3{5, 5, 0}, normal)); }
        bool has(const vec3 &p) const { return from_middle(p) < half_width; }
    };
    static constexpr double coarse = 1, fine = 0.02;
    for (const char *elements : {"triangle", "quad_dominant"})
        for (int degrees = 5; degrees < 180; degrees += 10) {
            const double angle = degrees * std::numbers::pi / 180;
            band across = {{std::cos(angle), std::sin(angle), 0}};
            session_on_model on(model_square);
            on.set("element_generation", elements);
            on.set("physical_size_mode", "local");
            on.set_sizes(
                sizemap::in_space,
                [](const double *xyz, double *size, void *data) {
                    return *size = static_cast<band *>(data)->has({xyz[0], xyz[1], xyz[2]}) ? fine : coarse, 0;
                },
                &across);
            ASSERT_EQ(on.compute(), 0) << on.said;
            const auto in_band = [&](const vec3 &from, const vec3 &to) {
                return across.has(from) && across.has(to) ? length(to - from) / fine : 0;
            };
            EXPECT_EQ(lengths_within(on.mesh(), in_band, 0, 2), 1) << elements << " " << degrees;
            std::string faults; // from short sides to far corners there are angles of fine / coarse, 1.1 degrees
            EXPECT_GT(measure_mesh(on.mesh(), on.model.get(), faults).min_angle, 0.37) << elements << " " << degrees;
        }
}

// Sides that the caller's points leave long stay, whatever the size there: what is halved beside them gets flat.
TEST(sizes, beside_long_given_sides_leave_no_needles)
{
    for (const auto make : {model_disc, model_cone}) {
        session_on_model on(make);
        on.set("physical_size_mode", "local");
        on.set("max_size", "0.2");
        on.set("gradation", "1.3");
        on.set_sizes(sizemap::point_counts, [](int32_t, int32_t *count, void *) { return *count = 13, 0; });
        on.set_sizes(sizemap::on_edges, [](int32_t, double, double *size, void *) { return *size = 0.02, 0; });
        ASSERT_EQ(on.compute(), 0) << on.said;
        std::string faults;
        EXPECT_GT(measure_mesh(on.mesh(), nullptr, faults).min_angle, 1) << on.model->name;
    }
}

// A plane strip whose parameter lines are waves: the straight way in the parameter plane is a detour.
TEST(sizes, hold_where_parameters_run_in_waves)
{
    static constexpr double width = 0.141, height = 0.284, pace = 4.04;
    const auto strip = [](const double *uv, double *xyz, double *du, double *dv, double *duu, double *duv, double *dvv,
                          void *) {
        const double angle = pace * uv[1];
        const vec3 values[] = {{uv[0] - height * std::sin(angle), width * uv[1], 0},
                               {1, 0, 0},
                               {-height * pace * std::cos(angle), width, 0},
                               {},
                               {},
                               {height * pace * pace * std::sin(angle), 0, 0}};
        double *const wanted[] = {xyz, du, dv, duu, duv, dvv};
        for (int i = 0; i < 6; i++)
            if (wanted[i])
                std::copy_n(values[i].data(), 3, wanted[i]);
        return 0;
    };
    const auto end = [](double t, double *uv, double *duv, double *dduv, void *x) {
        uv[0] = *static_cast<const double *>(x) + height * std::sin(pace * t), uv[1] = t;
        if (duv)
            duv[0] = height * pace * std::cos(pace * t), duv[1] = 1;
        if (dduv)
            dduv[0] = -height * pace * pace * std::sin(pace * t), dduv[1] = 0;
        return 0;
    };
    session_on_model on(empty_model);
    orvel_cad_face *face = orvel_cad_face_new(on.model->cad, 1, strip, nullptr);
    const double top = height * std::sin(pace);
    double ends[2] = {0, 1};
    function_edge sides[] = {{{0, 0}, {1, 0}}, {{1 + top, 1}, {top, 1}}};
    sides[0].add_to(face, 1, 1, 2);
    orvel_cad_edge_set_extremities(orvel_cad_edge_new(face, 2, 0, 1, end, &ends[1]), 2, 3);
    sides[1].add_to(face, 3, 3, 4);
    orvel_cad_edge_set_extremities(orvel_cad_edge_new(face, 4, 0, 1, end, &ends[0]), 1, 4);
    on.set("global_physical_size", "0.12");
    ASSERT_EQ(on.compute(), 0) << on.said;
    std::string faults;
    EXPECT_GT(measure_mesh(on.mesh(), nullptr, faults).min_angle, 10);
}

// The points of the edge are too far apart for them, and its own sizes know nothing of them.
TEST(sizes, that_begin_beside_an_edge_hold_there)
{
    static constexpr double fine = 0.2;
    static const auto has = [](double x) { return x > 0 && x < 2; };
    session_on_model on(model_square);
    on.set("physical_size_mode", "local");
    on.set_sizes(sizemap::in_space,
                 [](const double *xyz, double *size, void *) { return *size = has(xyz[0]) ? fine : 1, 0; });
    ASSERT_EQ(on.compute(), 0) << on.said;
    const auto in_zone = [](const vec3 &a, const vec3 &b) { return has(a.x) && has(b.x) ? length(b - a) / fine : 0; };
    EXPECT_EQ(lengths_within(on.mesh(), in_zone, 0, 2), 1);
}

// Whoever gives a CAD its tag system knows the composite tags there.
TEST(sizes, of_a_composite_tag)
{
    session_on_model on(model_square);
    orvel_tag_system *tags = orvel_tag_system_new(0);
    orvel_cad_face *face = nullptr;
    const int32_t both[] = {1, 2};
    int32_t composite = 0;
    orvel_tag_system_get_composite_tag(tags, both, 2, &composite);
    orvel_cad_set_tag_system(on.model->cad, tags);
    orvel_cad_get_face(on.model->cad, 1, &face);
    orvel_cad_face_set_tag(face, composite);
    on.set("physical_size_mode", "local");
    const auto size = [](int32_t tag, double *wanted, void *known) {
        return *wanted = tag == *static_cast<int32_t *>(known) ? 1 : 0, 0;
    };
    on.set_sizes(sizemap::on_face_tags, size, &composite);
    ASSERT_EQ(on.compute(), 0);
    EXPECT_GT(on.vertex_count(), 100);
}

// Between a rim and its few chords there is no room for small elements: none may turn over.
TEST(sizes, of_a_zone_fold_nothing_beside_long_chords)
{
    constexpr double round = 2 * std::numbers::pi;
    struct zone {
        const char *elements;
        int axis;
        double width, size;
        int32_t points; // of a rim
    };
    for (zone z : {zone{"triangle", 1, 0.5, 0.2, 5}, {"triangle", 0, 1.5, 0.2, 7}, {"quad_dominant", 0, 0.5, 0.3, 5}}) {
        model_surface ball{.kind = model_surface::sphere, .r = 5};
        function_edge rims[] = {{{0, 0}, {round, 0}}, {{0, 1.2}, {round, 1.2}}};
        session_on_model on(empty_model);
        orvel_cad_face *face = orvel_cad_face_new(on.model->cad, 1, evaluate_model_surface, &ball);
        orvel_cad_face_set_surface_periodicity(face, 1, 0, round, 0);
        for (const int i : {1, 2})
            rims[i - 1].add_to(face, i, i, i);
        on.set("element_generation", z.elements);
        on.set("physical_size_mode", "local");
        on.set_sizes(
            sizemap::point_counts,
            [](int32_t, int32_t *count, void *data) { return *count = static_cast<zone *>(data)->points, 0; }, &z);
        on.set_sizes(
            sizemap::in_space,
            [](const double *xyz, double *size, void *data) {
                const zone &fine = *static_cast<zone *>(data);
                return *size = std::abs(xyz[fine.axis]) < fine.width ? fine.size : 1.5, 0;
            },
            &z);
        ASSERT_EQ(on.compute(), 0) << on.said;
        std::string faults;
        EXPECT_GT(measure_mesh(on.mesh(), nullptr, faults).min_angle, 2) << z.elements << z.points;
    }
}

// Its whole length says little of an edge that crosses a front of short elements: the size in its middle does.
TEST(sizes, of_a_front_hold_between_coarse_corners)
{
    static constexpr double coarse = 2.5;
    struct front {
        vec3 normal;
        double size_across(const vec3 &p) const
        {
            const double from_middle = dot(p - vec3{5, 5, 0}, normal) / (0.3 * coarse);
            return coarse * (1 - 0.75 * std::exp(-from_middle * from_middle));
        }
    };
    for (int degrees = 5; degrees < 180; degrees += 10) {
        const double angle = degrees * std::numbers::pi / 180;
        front shock = {{std::cos(angle), std::sin(angle), 0}};
        session_on_model on(model_square);
        on.set("physical_size_mode", "local");
        on.set("metric", "anisotropic");
        on.set_sizes(
            sizemap::metric_in_space,
            [](const double *xyz, double *tensor, void *data) {
                const front &f = *static_cast<front *>(data);
                const vec3 &n = f.normal;
                const double along = 1 / (coarse * coarse);
                const double more = std::pow(f.size_across({xyz[0], xyz[1], xyz[2]}), -2) - along;
                const double values[] = {
                    along + more * n.x * n.x, more * n.x * n.y, along + more * n.y * n.y, 0, 0, along};
                std::copy_n(values, 6, tensor);
                return 0;
            },
            &shock);
        ASSERT_EQ(on.compute(), 0) << on.said;
        const auto in_middle = [&](const vec3 &from, const vec3 &to) {
            const vec3 way = to - from;
            const double across = dot(way, shock.normal);
            return std::hypot(across / shock.size_across(0.5 * (from + to)),
                              length(way - across * shock.normal) / coarse);
        };
        EXPECT_EQ(lengths_within(on.mesh(), in_middle, 0, 2), 1) << degrees;
    }
}
