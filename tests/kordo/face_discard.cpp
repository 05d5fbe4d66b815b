// Faces that leave the model: what is told, what is kept of them, and which of two equal ones goes.
#include "kordo/core/face_discard.h"

#include "kordo/core/face_geometry.h"
#include "kordo/core/identities.h"
#include "kordo/periodicity/state.h"
#include "support/allocation.h"
#include "support/kordo_models.h"

namespace
{

// Takes faces out of a model, by a direct order or because they lie on another one, and checks the
// flags, texts and counts that remain. Edges and vertices are identified by id, so the model is
// numbered before anything is shared, and the faces are analysed before duplicates are looked for.
// Flat rectangles show which of two equal faces goes; spherical caps show that a common boundary
// is not enough when the surfaces differ. The last tests let the surface or the memory fail on the
// way, which must never pass for an answer.
constexpr double pi = 3.141592653589793;

// A CAD point inside a face in the plane.
void add_point(kordo_face &face, const vec2 &uv)
{
    owned<kordo_curve> point = kordo_curve_new(face, nullptr);
    // The place in space is uv with z = 0, which is right only for a face in the default plane.
    EXPECT_EQ(point->samples.append({0, uv, {uv.x, uv.y, 0}}), 0);
    point->flags |= kordo_curve_point_curve;
    point->cad_point = orvel_cad_point_new(face.cad_face, 7, uv.data());
    // Read before the curve is appended, when the count is still the index that it will get.
    point->index_in_face = face.curves.count();
    EXPECT_EQ(face.curves.append(std::move(point)), 0);
}

// Identifies the first sides of two faces one by one, with their ends.
void share_edges(kordo_model &model, const kordo_face &a, const kordo_face &b, int count = 4)
{
    for (int i = 0; i < count; i++) {
        // Curves are paired by index and ends by number, so both faces need their sides in the
        // same order and direction. The ids have to exist already.
        kordo_model_merge_xyz_edges(model, a.curves[i]->xyz_edge_id, b.curves[i]->xyz_edge_id);
        for (const int end : {kordo_first_end, kordo_last_end})
            kordo_model_merge_xyz_vertices(model, a.curves[i]->xyz_vertex_ids[end], b.curves[i]->xyz_vertex_ids[end]);
    }
}

void analyse(kordo_model &model)
{
    for (kordo_face *face : model.faces)
        ASSERT_EQ(kordo_face_analyse_plane(*face), 0);
}

int count_removed(const kordo_model &model)
{
    int count = 0;
    // A removed face keeps its place in the row and is only marked, so the size of the row tells
    // nothing.
    for (const kordo_face *face : model.faces)
        count += (face->flags & kordo_face_removed) != 0;
    return count;
}

int tessellate(double, double, double, void *, orvel_mesh *mesh, void *data)
{
    const int32_t corners[3] = {1, 2, 3};
    orvel_mesh_set_vertex_count(mesh, 3);
    orvel_mesh_set_triangle_count(mesh, 1);
    for (int i = 1; i <= 3; i++) {
        const double xyz[3] = {static_cast<double>(i), 0, 0};
        orvel_mesh_set_vertex_coordinates(mesh, i, xyz);
    }
    orvel_mesh_set_triangle_vertices(mesh, 1, corners);
    // The mesh is already filled when the status is returned, so a failing call also leaves a
    // triangle behind, which the model must not take over.
    return *static_cast<int *>(data);
}

// A bump over a circle in the plane, or under it when the height is negative, closed along its seam and pole.
kordo_face &add_cap(kordo_fixture &f, double height, double unit)
{
    // The sphere goes through the circle of radius sqrt(0.75) in the plane and rises by h above
    // it. For h = 0.5 this gives r = 1, a centre at z = -0.5 and a rim at the latitude asin(0.5) =
    // 30°. The rim is the same for every height, so two caps can share it. The height must not be
    // 0, which would divide by zero.
    const double side = height > 0 ? 1 : -1, h = std::fabs(height), r = (0.75 + h * h) / (2 * h);
    const model_surface sphere{
        .kind = model_surface::sphere, .o = {0, 0, (h - r) * unit * side}, .z = {0, 0, side}, .r = r * unit};
    // Side 0 is the rim, sides 1 and 3 are the banks of the seam, and side 2 is the pole.
    kordo_face &face = *add_kordo_face(f, sphere, kordo_rectangle({0, std::asin(1 - h / r)}, {2 * pi, pi / 2}, 64));
    for (const int i : {1, 2, 3})
        face.curves[i]->flags |= kordo_curve_seam;
    return face;
}

} // namespace

TEST(face_discard, tells_every_face_that_it_stood_for)
{
    const struct {
        int reason, lost;
        const char *end;
    } cases[] = {{kordo_discard_optimised, 0, "was optimized out\n"},
                 {kordo_discard_undefined, 1, "unrecoverable definition\n"},
                 {kordo_discard_undefined_curves, 1, "on curve(s)\n"},
                 {kordo_discard_sliver, 0, "sliver patch \n"}};
    for (const auto &[reason, lost, end] : cases) {
        kordo_fixture f;
        kordo_face &face = *add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
        number_kordo_model(f);
        // The face now stands for three CAD faces in an order that is not sorted, so a text in the
        // second place with id 5 shows that the given order is kept.
        orvel_cad_face_reset_original_id(face.cad_face);
        for (const int id : {12, 5, 40})
            orvel_cad_face_add_original_id(face.cad_face, id);
        EXPECT_EQ(kordo_face_discard(face, reason), 0);
        // Counts faces and not ids: one lost face adds 1 although three texts are written. Slivers
        // and faces that were optimised out are no loss.
        EXPECT_EQ(f.model.lost_count, lost);
        ASSERT_EQ(f.texts.size(), 3u);
        EXPECT_NE(f.texts[1].find("id 5 was"), std::string::npos) << f.texts[1];
        EXPECT_NE(f.texts[2].find(end), std::string::npos) << f.texts[2];
        EXPECT_EQ(f.model.xyz_edges[1]->use_count, 0);
        EXPECT_EQ(check_kordo_model(f.model), "");
    }
}

TEST(face_discard, keeps_the_tessellation_that_the_cad_offers)
{
    kordo_fixture f;
    f.process->options.use_tessellation_on_missing_patch = 1;
    int status = 0;
    for (int i = 0; i < 4; i++) {
        kordo_face &face = *add_kordo_face(f, {}, kordo_rectangle({0, 0}, {1, 1}));
        orvel_cad_face_set_tag(face.cad_face, 6 + i);
        // The first face has no tessellator. The others share the address of one status, so
        // changing that variable decides whether the next call fails.
        if (i > 0)
            orvel_cad_face_set_tessellator(face.cad_face, tessellate, &status);
    }
    number_kordo_model(f);
    const owned_row<kordo_face> &faces = f.model.faces;
    EXPECT_EQ(kordo_face_discard(*faces[0], kordo_discard_undefined), 0);
    EXPECT_EQ(f.model.fallback_mesh, nullptr);
    status = -3; // it fails, and the face goes without
    EXPECT_EQ(kordo_face_discard(*faces[1], kordo_discard_undefined), 0);
    // The face goes even if its tessellation fails; only the mesh is missing.
    EXPECT_TRUE(faces[1]->flags & kordo_face_removed);
    EXPECT_EQ(f.model.fallback_mesh, nullptr);
    EXPECT_NE(f.texts.back().find("The tessellation of the CAD face with id 2 fails"), std::string::npos);
    status = 0;
    EXPECT_EQ(kordo_face_discard(*faces[2], kordo_discard_undefined), 0);
    EXPECT_EQ(kordo_face_discard(*faces[3], kordo_discard_undefined_curves), 0);
    int32_t triangles = 0, tag = 0, corners[3];
    orvel_mesh_get_triangle_count(f.model.fallback_mesh, &triangles);
    EXPECT_EQ(triangles, 2);
    orvel_mesh_get_triangle_tag(f.model.fallback_mesh, 2, &tag);
    // The second triangle comes from the last face, whose tag is 6 + 3.
    EXPECT_EQ(tag, 9);
    orvel_mesh_get_triangle_vertices(f.model.fallback_mesh, 2, corners);
    // Each tessellation counts its corners from 1. The second one is appended behind the three
    // vertices of the first, so its corner 3 becomes 6.
    EXPECT_EQ(corners[2], 6);
}

TEST(duplicate_faces, the_one_that_nothing_holds_goes)
{
    // A periodic face stays before one with imposed points, and two of the same kind both stay.
    // Points and inner lines hold a face only if the other lacks them: a point in both lets the
    // first go, while a point in one and a line in the other keep both.
    const struct {
        bool periodic[2], imposed[2];
        int removed; // 1, 2 or none
        bool point[2] = {false, false}, line[2] = {false, false};
    } cases[] = {{{false, false}, {false, false}, 1}, {{true, false}, {false, false}, 2},
                 {{false, true}, {true, false}, 1},   {{true, true}, {false, false}, 0},
                 {{false, false}, {true, false}, 2},  {{false, false}, {true, true}, 0},
                 {{}, {}, 2, {true, false}},          {{}, {}, 1, {true, true}},
                 {{}, {}, 2, {}, {true, false}},      {{}, {}, 0, {true, false}, {false, true}}};
    for (const auto &[periodic, imposed, removed, point, line] : cases) {
        kordo_fixture f;
        f.model.periodicity = owned<kordo_periodicity_state>::make();
        ASSERT_EQ(hash_resize(f.model.periodicity->periodic_face_ids, 3, 3), 0);
        for (int i = 0; i < 2; i++) {
            std::vector<kordo_polyline> edges = kordo_rectangle({0, 0}, {1, 1});
            if (line[i])
                edges.push_back(kordo_segment({0.2, 0.5}, {0.8, 0.5}));
            kordo_face &face = *add_kordo_face(f, {}, edges);
            // Without this flag the line, which is curve 4 behind the four sides, is an inner edge
            // and not a part of the boundary.
            if (line[i])
                face.curves[4]->flags &= ~kordo_curve_boundary;
            if (point[i])
                add_point(face, {0.5, 0.7});
            if (imposed[i])
                face.curves[2]->flags |= kordo_curve_required_discretization;
            if (periodic[i]) {
                ASSERT_GT(hash_insert(f.model.periodicity->periodic_face_ids, i + 1), 0);
            }
        }
        number_kordo_model(f);
        ASSERT_EQ(hash_resize(f.model.duplicate_face_pairs, 11, 11), 0);
        analyse(f.model);
        EXPECT_EQ(kordo_remove_duplicate_faces(f.model), 0);
        // The faces are equal in shape, but duplicates are sought among faces with common edges,
        // so nothing happens before the edges are shared.
        EXPECT_EQ(count_removed(f.model), 0); // they share nothing yet
        share_edges(f.model, *f.model.faces[0], *f.model.faces[1]);
        EXPECT_EQ(kordo_remove_duplicate_faces(f.model), 0);
        EXPECT_EQ(f.model.removed_duplicate_count, removed ? 1 : 0);
        EXPECT_EQ(check_kordo_model(f.model), "");
        if (!removed)
            continue;
        EXPECT_TRUE(f.model.faces[removed - 1]->flags & kordo_face_removed);
        // For two faces, 2 - removed is the index of the one that stays: removing face 1 leaves
        // index 1, removing face 2 leaves index 0. It takes over the id of the other, so that the
        // CAD face can still be traced.
        const int_vector &stands_for = f.model.faces[2 - removed]->original_ids;
        ASSERT_EQ(stands_for.count, 1);
        EXPECT_EQ(stands_for[0], removed);
        ASSERT_EQ(f.texts.size(), 1u);
        EXPECT_EQ(f.texts[0], "The CAD face with id " + std::to_string(removed) +
                                  " was optimized out: it lies on the one with id " + std::to_string(3 - removed) +
                                  "\n");
    }
}

static void set_up_caps(kordo_fixture &f, double second, double unit = 1)
{
    const kordo_face &a = add_cap(f, 0.5, unit), &b = add_cap(f, second, unit);
    number_kordo_model(f);
    ASSERT_EQ(hash_resize(f.model.duplicate_face_pairs, 11, 11), 0);
    // Only the rim is common to both caps. Seam and pole belong to each cap alone and are joined
    // within it below.
    share_edges(f.model, a, b, 1);
    for (kordo_face *face : f.model.faces) {
        kordo_model_merge_xyz_edges(f.model, face->curves[1]->xyz_edge_id, face->curves[3]->xyz_edge_id); // its seam
        face->curves[2]->flags |= kordo_curve_degenerated;
        // Joins the corners in uv as well, so that the four sides form a closed loop before the
        // analysis.
        for (int i = 0; i < 4; i++)
            kordo_face_merge_uv_points(*face, face->curves[i]->uv_point_ids[1],
                                       face->curves[(i + 1) % 4]->uv_point_ids[0]);
    }
    analyse(f.model);
}

TEST(duplicate_faces, curved_ones_are_compared_in_space)
{
    // The tolerance grows with the unit, so the answer must not depend on the scale. At a height
    // of 0.4995 the tops are 0.0005 apart, less than the sewing tolerance of 0.001, and still both
    // faces have to stay.
    for (const double unit : {1.0, 1e6})
        for (const double second : {0.5, 0.4995, -0.5}) { // the same, and the other side of a thin or a thick solid
            kordo_fixture f;
            f.process->options.sewing_tolerance.absolute = 0.001 * unit;
            set_up_caps(f, second, unit);
            // Makes sure that the caps count as curved; flat faces would not need the comparison
            // in space.
            EXPECT_GT(f.model.faces[0]->surface_analysis.deviation, 0.01 * unit);
            // The second run must change nothing: the face that was kept is not removed after its
            // twin, and a pair found different stays different.
            for (int run = 0; run < 2; run++) {
                EXPECT_EQ(kordo_remove_duplicate_faces(f.model), 0);
                EXPECT_EQ(count_removed(f.model), second == 0.5 ? 1 : 0) << unit;
            }
        }
}

TEST(duplicate_faces, a_failing_projection_proves_nothing)
{
    // Moves the failure one call further each time. The caps lie on opposite sides of the plane,
    // so no removal is right wherever the surface gives up.
    for (int calls = 0; calls < 200; calls++) {
        kordo_fixture f;
        set_up_caps(f, -0.5);
        kordo_face &up = *f.model.faces[0], &down = *f.model.faces[1];
        up.xyz_box = down.xyz_box; // the quick test must not see the difference
        failing_surface surface{f.surfaces[1], calls};
        // Exchanged only after the set-up, which needs a surface that answers. The old CAD face is
        // deleted first, since its pointer is overwritten.
        orvel_cad_face_delete(down.cad_face);
        down.cad_face = orvel_cad_face_clone(orvel_cad_face_new(f.cad, 3, evaluate_or_fail, &surface));
        EXPECT_EQ(kordo_remove_duplicate_faces(f.model), 0);
        EXPECT_EQ(count_removed(f.model), 0) << calls;
    }
}

TEST(duplicate_faces, exhausted_memory_is_no_answer)
{
    every_allocation_fails_in_turn([] {
        // The countdown is set aside while the caps are made, so that only allocations of the
        // removal fail.
        const int64_t left = orvel_memory_fail_after(-1);
        kordo_fixture f;
        set_up_caps(f, 0.5);
        orvel_memory_fail_after(left);
        TRY(kordo_remove_duplicate_faces(f.model));
        // Reached only when the removal reports success, and then the duplicate must be gone.
        // Taking a failed allocation for a difference between the faces would leave 0 here.
        EXPECT_EQ(count_removed(f.model), 1);
        return 0;
    });
}
