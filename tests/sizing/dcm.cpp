// The import of a CAD: what belongs together, and the caller's wishes for faces and curves.
#include "sizing/dcm.h"

#include "sizing/cad_eval.h"
#include "sizing/size_edge.h"
#include "support/allocation.h"
#include "support/sizing_run.h"

// Imports small CAD models and checks the faces, curves and points that come out, together with
// the sizes, layers and element kinds the caller asked for. A `sizing_run` holds the CAD, the
// parameters and the messages; changes to them are made before `import()`, which reads them, and
// the model is looked at afterwards. Two tests call `dcm_import_cad` themselves, on a new model
// whose run and CAD they have to set first. `place` takes an edge's parameter to the face's
// parameters and from there into space, so that edges of different faces can be compared.
static vec3 place(const dcm_edge &edge, double t)
{
    vec2 uv;
    vec3 xyz;
    EXPECT_EQ(orvel_cad_edge_curve(edge.cad, t, uv.data(), nullptr, nullptr), 0);
    EXPECT_EQ(cad_eval_face_point(edge.face->cad, uv, xyz), 0);
    return xyz;
}

// Whatever the CAD tells of the directions of its edges, a place on one of them is found on all others of its curve.
TEST(dcm, edges_of_a_curve_match)
{
    for (const model_case &c : all_models())
        for (int variant = 0; variant < 4; variant++) {
            // The two bits of `variant` are independent, so the four rounds try each combination
            // of the two options.
            model_options options;
            options.coorientation = variant & 1;
            options.reversed = variant & 2;
            sizing_run r(c.make, options);
            SCOPED_TRACE(std::string(c.name) + " variant " + std::to_string(variant));
            ASSERT_EQ(r.import(), 0);
            const dcm &model = r.model();
            EXPECT_LT(model.size, 1.01 * r.cad->diagonal); // of the edges alone
            EXPECT_GT(model.size, 0.6 * r.cad->diagonal);
            EXPECT_TRUE(r.messages.empty()) << r.messages[0];
            for (int curve = 1; curve <= model.curve_count(); curve++) {
                int references = 0;
                for (const int_pair &use : multimap_items_of_id(model.curves, curve)) {
                    const dcm_edge &edge = dcm_edge_of(model, use),
                                   &reference = *model.curve_specs[curve - 1].reference;
                    // Counted before degenerated edges are skipped, as one of these may be the
                    // reference of its curve.
                    references += (edge.flags & dcm_edge_reference) != 0;
                    if (edge.flags & dcm_edge_degenerated)
                        continue;
                    const double start = reference.support_t[0], end = reference.support_t[reference.support_count - 1];
                    int search = 0;
                    for (const double fraction : {0.0, 0.1, 0.3, 0.7, 1.0}) {
                        const double t = start + fraction * (end - start);
                        double mapped = 0;
                        ASSERT_EQ(dcm_edge_map_parameter(reference, edge, t, search, mapped), 0);
                        // Edges of a curve may run in opposite directions and have different
                        // parameters, so only the places in space can be compared.
                        EXPECT_LT(length(place(edge, mapped) - place(reference, t)), 1e-3 * model.size);
                    }
                }
                // A curve without a reference, or with two, would leave it open which edge the
                // others are mapped from.
                EXPECT_EQ(references, 1);
            }
        }
}

// Two faces may meet at a pole whose support polylines have points between their ends.
TEST(dcm, edges_of_a_pole_match)
{
    // Uneven steps, so that a mapping by the number of the support point would give another answer
    // than one by parameter.
    const double t[] = {0, 1, 4};
    dcm_edge edges[2];
    for (dcm_edge &edge : edges) {
        edge.coorientation = 1;
        edge.support_count = 3;
        edge.support_t = t;
        ASSERT_EQ(edge.support_length.resize(3), 0);
    }
    for (const int direction : {1, -1}) {
        int search = 0;
        double mapped = 0;
        edges[1].coorientation = direction;
        ASSERT_EQ(dcm_edge_map_parameter(edges[0], edges[1], 1, search, mapped), 0);
        // The range is 0 to 4, so parameter 1 stays 1 in the same direction and becomes 4 - 1 = 3
        // in the opposite one.
        EXPECT_DOUBLE_EQ(mapped, direction > 0 ? 1 : 3);
    }
}

TEST(dcm, wrong_coorientation_is_corrected)
{
    sizing_run r(model_box);
    orvel_cad_face *face = nullptr;
    orvel_cad_edge *edge = nullptr;
    ASSERT_EQ(orvel_cad_get_face(r.cad->cad, 1, &face), 0);
    ASSERT_EQ(orvel_cad_face_get_edge(face, 1, &edge), 0);
    // Turned on the finished CAD, before the import. The import has to put it back to 1 and report
    // it once, under the edge's id 4 and not its place 1 in the face.
    ASSERT_EQ(orvel_cad_edge_set_coorientation(edge, -1), 0);
    ASSERT_EQ(r.import(), 0);
    EXPECT_EQ(r.messages, message_texts{"Correcting coorientation on edge with id 4 \n"});
    EXPECT_EQ(r.model().faces[0].edges[0].coorientation, 1);
}

TEST(dcm, counts)
{
    sizing_run box(model_box);
    ASSERT_EQ(box.import(), 0);
    EXPECT_EQ(box.model().faces.count, 6);
    EXPECT_EQ(box.model().curve_count(), 12);
    EXPECT_EQ(box.model().point_count(), 8);
    // The diagonal of a box with sides of 1.
    EXPECT_NEAR(box.model().size, std::sqrt(3.0), 1e-12);
    for (const dcm_face &face : box.model().faces)
        for (const dcm_edge &edge : face.edges)
            EXPECT_EQ(edge.curve_sides, 2);

    sizing_run cylinder(model_cylinder);
    ASSERT_EQ(cylinder.import(), 0);
    EXPECT_TRUE(cylinder.model().faces[0].flags & dcm_face_seam);

    // An inner edge has its face on both sides.
    sizing_run tee(model_tee);
    ASSERT_EQ(tee.import(), 0);
    EXPECT_EQ(tee.model().faces[0].edges[4].curve_sides, 3);
    EXPECT_TRUE(tee.model().faces[0].flags & dcm_face_both_sides);

    sizing_run point(model_embedded_point);
    ASSERT_EQ(point.import(), 0);
    const dcm_face_point &embedded = point.model().faces[0].embedded_points[0];
    // Points count from 0 in the model, so this is the fifth.
    EXPECT_EQ(embedded.point, 4);
    EXPECT_NEAR(length(point.model().xyz[4] - vec3{3.3, 6.1, 0}), 0, 1e-12);
}

TEST(dcm, polygonal_faces)
{
    sizing_run r(model_square);
    const double xyz[9] = {0, 0, 0, 10, 0, 0, 5, 5, 5};
    // Points 1 and 2 and edge 1 are ids that the square already uses; point 9 and edges 21 and 22
    // are new. This makes 4 + 1 = 5 points in all.
    const int32_t points[3] = {1, 2, 9}, edges[3] = {1, 21, 22}, tags[3] = {4, 5, 6}, required[3] = {0, 1, 0},
                  corners[3] = {1, 0, 1};
    orvel_cad_polygonal_face *made = orvel_cad_polygonal_face_new(r.cad->cad, 2, 3, xyz);
    ASSERT_EQ(orvel_cad_polygonal_face_set_points_ids(made, points), 0);
    ASSERT_EQ(orvel_cad_polygonal_face_set_edges_ids(made, edges), 0);
    ASSERT_EQ(orvel_cad_polygonal_face_set_points_tags(made, tags), 0);
    ASSERT_EQ(orvel_cad_polygonal_face_set_points_required_properties(made, required), 0);
    ASSERT_EQ(orvel_cad_polygonal_face_set_points_corner_properties(made, corners), 0);
    ASSERT_EQ(r.import(), 0);
    const dcm_polygonal_face &face = r.model().polygonal_faces[0];
    EXPECT_EQ(r.model().point_count(), 5); // two of its corners are those of the square
    EXPECT_EQ(r.model().vertex_points[face.points[0]].id, 1);
    // The face refers to points of the model, so a place is reached through `face.points`, in the
    // order in which the corners were given.
    EXPECT_NEAR(length(r.model().xyz[face.points[2]] - vec3{5, 5, 5}), 0, 1e-15);
    EXPECT_EQ(face.tags[2], 6);
    EXPECT_EQ(face.required[1], 1);
    EXPECT_EQ(face.corners[0], 1);
    EXPECT_TRUE(hash_find(r.model().fixed_sides, 21));
}

// The callbacks refuse one of the curves, or a face of the same id.
TEST(dcm, a_refusing_size_callback_leaves_the_defaults)
{
    for (int id = 1; id <= 12; id++) {
        sizing_run r(model_box);
        // Writes its values even when it then refuses, so the import must drop what it was handed
        // whenever the status isn't 0.
        const auto geometric = [](int32_t entity, double *angle, double *, double *min, double *max, void *user) {
            *angle = 30, *min = 5, *max = 2;
            return entity == *static_cast<int *>(user) ? 7 : 0;
        };
        const auto aniso = [](int32_t entity, double *along, double *across, void *user) {
            *along = 1, *across = -1;
            return entity == *static_cast<int *>(user) ? 7 : 0;
        };
        r.params().geometric_mode = size_mode_local;
        r.params().flags |= params_anisotropic;
        r.params().sizes.face_geometric = {geometric, &id};
        r.params().sizes.edge_geometric = {geometric, &id};
        r.params().sizes.edge_aniso = {aniso, &id};
        ASSERT_EQ(r.import(), 0) << id;
        for (const dcm_curve_spec &spec : r.model().curve_specs) {
            const bool refused = spec.id == id;
            EXPECT_EQ(spec.geometric.max_size, refused ? INFINITY : 2);
            EXPECT_EQ(spec.geometric.min_size, refused ? 0 : 2); // a minimum above the maximum becomes the maximum
            // The factor is twice the sine of the angle: 2 * sin(30 degrees) = 1. A refused curve
            // keeps 2.
            EXPECT_NEAR(spec.geometric.chord_factor, refused ? 2 : 1, 1e-12);
            EXPECT_EQ(spec.aniso.along, refused ? 0 : 1);
            // A negative size counts as no wish, so 0 is expected with or without the refusal.
            EXPECT_EQ(spec.aniso.across, 0);
        }
    }
}

TEST(dcm, structured_layers)
{
    sizing_run r(model_square);
    r.params().physical_mode = size_mode_local;
    r.run.structured_boundary_layers = 1;
    r.params().sizes.boundary_layer = {
        [](int32_t id, int32_t *count, double *size, double *height, double *growth, void *) {
            // edge 1: one layer, whose growth doesn't matter; 2: three; 3: shrinking; 4: none
            *count = id == 4 ? 0 : id == 1 ? 1 : 3;
            *size = 1, *height = 0.1, *growth = id == 2 ? 2 : 0.9;
            return 0;
        },
        nullptr};
    ASSERT_EQ(r.import(), 0);
    const dcm_face &face = r.model().faces[0];
    // Edges 1 and 2 are left. Entry 0 of `layers` is not one of them, so they are found at 1 and
    // 2.
    ASSERT_EQ(face.layer_count(), 2);
    EXPECT_EQ(face.layers[1].edge_id, 1);
    EXPECT_NEAR(face.layers[1].thickness, 0.1, 1e-15);
    // Three layers that double from 0.1: 0.1 + 0.2 + 0.4 = 0.7.
    EXPECT_NEAR(face.layers[2].thickness, 0.7, 1e-15);
    // Edge 1 has the same growth of 0.9 and is not reported, because nothing grows in a single
    // layer.
    EXPECT_EQ(r.messages, message_texts{"Wrong boundary layers specifications on edge with id 3 \n"});
}

TEST(dcm, element_codes)
{
    sizing_run r(model_box);
    // The answer for face 6. The map gets its address, so a later change reaches the next import
    // without a new map.
    int last = 2;
    r.run.element_generation = orvel_element_generation_map_new(
        r.cad->cad, 2,
        [](int32_t face, int32_t *answer, void *data) {
            *answer = face == 6 ? *static_cast<int *>(data) : face % 2;
            return 0;
        },
        &last);
    ASSERT_EQ(r.import(), 0);
    // Faces other than 6 answer their id modulo 2: 1 for face 1 and 0 for face 2. Together with
    // the 2 of face 6, all known codes are covered.
    EXPECT_EQ(r.model().faces[0].elements, wanted_elements::mostly_quadrangles);
    EXPECT_EQ(r.model().faces[1].elements, wanted_elements::triangles);
    EXPECT_EQ(r.model().faces[5].elements, wanted_elements::quadrangles);
    // The second import needs an empty model, and a model made by hand has to be told its run and
    // its CAD.
    r.run.model = owned<dcm>::make();
    r.model().run = &r.run;
    r.model().cad = r.cad->cad;
    last = 3;
    EXPECT_EQ(dcm_import_cad(r.model()), -1);
    EXPECT_EQ(r.messages, message_texts{"Error : unknown element type required\n"});
    orvel_element_generation_map_delete(r.run.element_generation);
    // The run outlives the map, so it must not keep a pointer to it.
    r.run.element_generation = nullptr;
}

// Faces 3 and 4 of the box share curve 10 and a tag.
TEST(dcm, hyperpatches)
{
    for (const bool periodic : {false, true}) {
        sizing_run r(model_box);
        for (int i = 1; i <= 6; i++) {
            orvel_cad_face *face = nullptr;
            ASSERT_EQ(orvel_cad_get_face(r.cad->cad, i, &face), 0);
            // Only faces 3 and 4 get a tag, and each edge gets 0 below, so nothing but the two
            // faces can form a patch.
            ASSERT_EQ(orvel_cad_face_set_tag(face, i == 3 || i == 4 ? 7 : 0), 0);
            for (int k = 1; k <= 4; k++) {
                orvel_cad_edge *edge = nullptr;
                ASSERT_EQ(orvel_cad_face_get_edge(face, k, &edge), 0);
                ASSERT_EQ(orvel_cad_edge_set_tag(edge, 0), 0);
            }
        }
        ASSERT_EQ(r.import(), 0);
        // Face 4, which has index 3. The flag is set between import and detection; one periodic
        // member is enough to give up the whole patch, with one message.
        if (periodic)
            r.model().faces[3].flags |= dcm_face_periodic;
        ASSERT_EQ(dcm_detect_hyperpatches(r.model()), 0);
        EXPECT_EQ((r.model().flags & dcm_hyperpatches) != 0, !periodic);
        EXPECT_EQ(r.messages.size(), periodic ? 1u : 0u);
        for (const dcm_face &face : r.model().faces)
            for (const dcm_edge &edge : face.edges) {
                const bool member = !periodic && (face.id == 3 || face.id == 4);
                EXPECT_EQ(face.hyperpatch_tag, member ? 7 : 0);
                // Curve 10 lies between the two faces and becomes the inside of the patch. Their
                // other edges are its outline and take the tag 7, while edge 10 itself has none.
                EXPECT_EQ((edge.flags & dcm_edge_inside_hyperpatch) != 0, member && edge.id == 10);
                EXPECT_EQ(edge.hyperpatch_tag, member && edge.id != 10 ? 7 : 0);
            }
    }
}

static constexpr double slant = 1000;

static int growing_surface(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                           double dvv[3], void *)
{
    // The height depends on x = u - 1000 v alone. Along the strip x stays between 0 and 1, but at
    // u = 1001, v = 0, a corner of the parameter box, exp(1001) is beyond the range of a double.
    const double x = uv[0] - slant * uv[1], z = std::exp(x);
    // Derivatives that the caller doesn't want come as null and are skipped.
    const auto set = [](double *out, const vec3 &v) { out ? (void)std::copy_n(v.data(), 3, out) : void(); };
    set(xyz, {x, uv[1], z});
    set(du, {1, 0, z});
    set(dv, {-slant, 1, -slant * z});
    set(duu, {0, 0, z});
    set(duv, {0, 0, -slant * z});
    set(dvv, {0, 0, slant * slant * z});
    return 0;
}

static cad_model_ptr slanted_strip(orvel_context *context, const model_options &)
{
    cad_model_ptr model = std::make_unique<cad_model>();
    model->cad = orvel_cad_new(context);
    orvel_cad_face *face = orvel_cad_face_new(model->cad, 1, growing_surface, nullptr);
    // At these corners x is 0, 1, 1 and 0: the strip is 1 wide in u, while its box is 1001 wide.
    const vec2 corners[] = {{0, 0}, {1, 0}, {1 + slant, 1}, {slant, 1}};
    for (int i = 0; i < 4; i++) {
        const int next = (i + 1) % 4;
        const vec2 uv[] = {corners[i], corners[next]};
        vec3 xyz[2];
        for (int k = 0; k < 2; k++)
            growing_surface(uv[k].data(), xyz[k].data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
        // Both ends are passed through the address of the first, so the two places must lie next
        // to each other in memory.
        orvel_cad_edge *edge = orvel_cad_edge_new_newton1(face, i + 1, 2, uv[0].data(), xyz[0].data());
        // The last edge runs from point 4 back to point 1, which closes the outline.
        orvel_cad_edge_set_extremities(edge, i + 1, next + 1);
        orvel_cad_edge_set_uv_extremities(edge, i + 1, next + 1);
    }
    return model;
}

// A face may be a narrow strip across its parameter box, and its surface grow without bounds beside it.
TEST(dcm, surfaces_are_measured_where_their_faces_lie)
{
    sizing_run r(slanted_strip);
    r.run.tight_uv_mode = 1;
    ASSERT_EQ(r.import(), 0);
    // The squared length of the derivative in u is 1 + exp(2x). Its mean for x from 0 to 1 is 1 +
    // (exp(2) - 1) / 2, about 4.19; samples taken beside the strip would be far off.
    EXPECT_NEAR(r.model().faces[0].measures.du2, 1 + (std::exp(2) - 1) / 2, 0.1);
}

TEST(dcm, every_allocation)
{
    sizing_run r(model_tee);
    // Anisotropy and boundary layers are turned on so that the import passes through more of its
    // code while allocations fail.
    r.params().flags |= params_anisotropic;
    r.params().physical_mode = size_mode_local;
    r.params().sizes.boundary_layer = {
        [](int32_t, int32_t *count, double *size, double *height, double *growth, void *) {
            *count = 2, *size = 1, *height = 0.01, *growth = 1;
            return 0;
        },
        nullptr};
    every_allocation_fails_in_turn([&] {
        // A new model for each round, so that what a failed import leaves behind goes away with
        // it.
        dcm model;
        // The parameters are shared by all rounds, so this is cleared to let each import start
        // from the same state.
        r.params().boundary_layers = nullptr;
        model.run = &r.run;
        model.cad = r.cad->cad;
        return dcm_import_cad(model);
    });
}
