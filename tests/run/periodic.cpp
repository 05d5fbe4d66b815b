// Periodic models: what corresponds stands in one class, and corresponding faces carry one mesh, element by element.

#include "run/periodic_mesh.h"

#include "run/run.h"
#include "support/allocation.h"
#include "support/flat_face.h"
#include "support/model_run.h"
#include "support/periodic_pairs.h"
#include "support/sizing_run.h"

#include <algorithm>
#include <array>
#include <map>
#include <numeric>
#include <set>

namespace
{

// Checks that corresponding faces, edges and points of a model get common classes, matching meshes
// and equal sizes. Tests on classes need an import and then periodic_mesh_build_classes; tests
// that compare meshes need set_up, pass_loop_run and then periodic_mesh_number_points, because
// expect_same_mesh reads the ids that this last call gives. expect_same_mesh carries the points of
// a face over by the map of its pair, looks for the nearest point of the image and compares the
// elements through the table it gets that way. refine_corner takes the place of the gradation, so
// that later passes start from changed sizes.
dcm_face &face_of(dcm &model, int id)
{
    return model.faces[*hash_value(model.periodicity->face_index_of, id)];
}

using element_key = std::vector<int>;

// In their order, by which the result numbers them.
std::vector<element_key> elements_of(const dcm_face &face, const std::map<int, int> *map)
{
    std::vector<element_key> keys;
    for (int i = 0; i < face.mesh->face_element_count; i++) {
        const dcm_element &element = face.mesh->elements[i];
        element_key key;
        for (int k = 0; k < element.kind; k++) {
            // Element vertices count from 1 within the face; the key holds point numbers of the
            // model, so that it can be compared with keys of another face.
            const int point = face.points[element.vertices[k] - 1];
            key.push_back(map ? map->at(point) : point);
        }
        // Sorted corners no longer tell where an element starts or which way it turns, so an
        // element and its mirrored image have equal keys.
        std::sort(key.begin(), key.end());
        keys.push_back(key);
    }
    // Two elements on the same points would have equal keys, and the set would be smaller than the
    // list.
    EXPECT_EQ(std::set(keys.begin(), keys.end()).size(), keys.size());
    return keys;
}

// The points of a face map one to one onto those of its image, with their ids, and so do the elements.
void expect_same_mesh(dcm &model, const face_pair &pair)
{
    const dcm_face &face = face_of(model, pair.face), &image = face_of(model, pair.image);
    SCOPED_TRACE(pair.face);
    ASSERT_GT(face.mesh->face_element_count, 0);
    ASSERT_EQ(face.mesh->face_element_count, image.mesh->face_element_count);
    ASSERT_EQ(face.mesh->vertex_count, image.mesh->vertex_count);
    std::map<int, int> map;
    std::set<int> images;
    for (const int point : face.points) {
        const vec3 wanted = pair.map(model.xyz[point]);
        // The partner is found by distance alone, not through the ids, so that the ids can be
        // checked against it. The tolerance below tells whether the nearest point really is the
        // image.
        const int nearest = *std::min_element(image.points.begin(), image.points.end(), [&](int a, int b) {
            return length2(model.xyz[a] - wanted) < length2(model.xyz[b] - wanted);
        });
        EXPECT_LT(length(model.xyz[nearest] - wanted), 1e-5 * model.size);
        EXPECT_EQ(model.periodicity->periodic_ids[point], model.periodicity->periodic_ids[nearest]);
        // The id 0 is left to points without a class, so a point of a periodic face must have a
        // larger one.
        EXPECT_GT(model.periodicity->periodic_ids[point], 0);
        map[point] = nearest;
        images.insert(nearest);
    }
    // Two points with the same nearest image would leave fewer images than points. With equal
    // vertex counts this makes the map one to one.
    ASSERT_EQ(images.size(), map.size());
    // Compared as sequences, not as sets: the first element of the face must correspond to the
    // first of the image, and so on.
    EXPECT_TRUE(elements_of(face, &map) == elements_of(image, nullptr));
    // Whoever looks a place up in the mesh of a face relies on this.
    for (const dcm_face *either : {&face, &image}) {
        const dcm_face_mesh &mesh = *either->mesh;
        EXPECT_EQ(mesh.uv.count, mesh.vertex_count + 4);
        double area = 0;
        for (int i = 0; i < mesh.face_element_count; i++) {
            const int *v = mesh.elements[i].vertices;
            // Twice the signed area of the triangle of the first three corners. The sum is
            // positive when the elements turn counterclockwise in the parameters, which must also
            // hold on an image that is mirrored in space.
            area += cross(mesh.uv[v[1] - 1] - mesh.uv[v[0] - 1], mesh.uv[v[2] - 1] - mesh.uv[v[0] - 1]);
        }
        EXPECT_GT(area, 0);
    }
}

// A gradation that wants small elements near a corner of the model, and nothing elsewhere.
int refine_corner(dcm &model, bool)
{
    // The sizes before the change are what gradation_mark_changed_sizes compares with, so the copy
    // has to be taken first.
    buffer<aniso_metric> before;
    TRY(before.copy_from(model.sizes));
    for (int point = 0; point < model.point_count(); point++)
        if (length(model.xyz[point]) < 0.4)
            model.sizes[point].size() *= 0.6F;
    double change = 0;
    // The order matters: once the smaller sizes have reached the corresponding points, the
    // comparison with the old sizes finds changes on both sides, and the remesh flags are passed
    // on between the faces last.
    TRY(periodic_mesh_sync_iso_sizes(model, model.sizes.data, change));
    TRY(gradation_mark_changed_sizes(model, before));
    return periodic_mesh_propagate_remesh_flags(model);
}

// Points embedded in the faces 3 and 5 of a box, at places of face 3.
void embed(const cad_model &cad, const std::vector<vec2> &on3, const std::vector<vec2> &on5)
{
    orvel_cad_face *face3 = nullptr, *face5 = nullptr;
    ASSERT_EQ(orvel_cad_get_face(cad.cad, 3, &face3), 0);
    ASSERT_EQ(orvel_cad_get_face(cad.cad, 5, &face5), 0);
    int id = 20;
    for (const vec2 &uv : on3)
        ASSERT_TRUE(orvel_cad_point_new(face3, ++id, uv.data()));
    for (const vec2 &place : on5) {
        // The first parameter of face 5 runs against that of face 3: the place (0.2, 0.3) has the
        // parameters (0.8, 0.3) on face 5.
        const vec2 uv{1 - place.x, place.y};
        ASSERT_TRUE(orvel_cad_point_new(face5, ++id, uv.data()));
    }
}

// Of two faces with equal surfaces.
void expect_same_parameters(const dcm_face_mesh &face, const dcm_face_mesh &image)
{
    // The boundary points come first in a mesh and are skipped. Inner vertices are compared by
    // number, so the image must have them in the same order.
    for (int v = face.boundary_point_count; v < face.vertex_count; v++)
        ASSERT_LT(length(face.uv[v] - image.uv[v]), 1e-3) << v;
}

struct periodic : testing::Test {
    orvel_context *context = orvel_context_new();
    ~periodic() override { orvel_context_delete(context); }

    // Meshes the model and compares the given pairs. refine_corner has an effect only if the
    // options ask for gradation iterations. same_parameters looks at the first two faces of the
    // model, whatever the pairs are, so it suits models whose first two faces have equal surfaces.
    void expect_periodic_mesh(const cad_model &cad, const std::vector<face_pair> &pairs, const run_options &options,
                              bool same_parameters = false)
    {
        model_run at(context, cad, options);
        at.run.grade_sizes = refine_corner;
        ASSERT_EQ(at.set_up(), 0);
        ASSERT_EQ(pass_loop_run(at.run), 0) << (at.messages.empty() ? "" : at.messages.back().text);
        ASSERT_EQ(periodic_mesh_number_points(*at.run.model), 0);
        for (const face_pair &pair : pairs)
            expect_same_mesh(*at.run.model, pair);
        if (same_parameters)
            expect_same_parameters(*at.run.model->faces[0].mesh, *at.run.model->faces[1].mesh);
        EXPECT_EQ(at.check(0.05, 0.01), "");
    }
};

std::vector<int> class_sizes(const multimap &classes)
{
    std::vector<int> sizes;
    // Classes are numbered from 1 to the count of keys.
    for (int c = 1; c <= classes.keys.count(); c++)
        sizes.push_back(multimap_count(classes, c));
    return sizes;
}

} // namespace

// ---- Classes ----

TEST_F(periodic, a_box_has_three_classes_of_faces_and_of_edges)
{
    sizing_run at(model_periodic_box);
    ASSERT_EQ(at.import(), 0);
    ASSERT_EQ(periodic_mesh_build_classes(at.model()), 0);
    const periodic_mesh_classes &classes = *at.model().periodicity;
    EXPECT_EQ(class_sizes(classes.face_classes), (std::vector<int>{2, 2, 2}));
    EXPECT_EQ(class_sizes(classes.edge_classes), (std::vector<int>{4, 4, 4}));
    EXPECT_EQ(class_sizes(classes.point_classes), (std::vector<int>{8}));
    const ordered_pair_map &pairs = classes.edge_pair_orientation;
    EXPECT_EQ(pairs.count(), 9); // each class with its first member
    // Along x, y and z; the box turns its lower and upper curves round.
    const vec3 along[13] = {{},         {1, 0, 0},  {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}, {1, 0, 0}, {0, 1, 0},
                            {-1, 0, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, 1},  {0, 0, 1},  {0, 0, 1}};
    // Edges count from 1, so entry 0 of the table is not used. Edges 1 and 3 both run along x but
    // in opposite directions; a pair of them has the product -1, and its orientation must be the
    // same.
    for (int i = 1; i <= pairs.count(); i++)
        EXPECT_EQ(pairs.value(i), dot(along[pairs.key(i).a], along[pairs.key(i).b]));
}

TEST_F(periodic, a_model_without_periodicities_has_no_classes)
{
    sizing_run at(model_box);
    ASSERT_EQ(at.import(), 0);
    ASSERT_EQ(periodic_mesh_build_classes(at.model()), 0);
    EXPECT_FALSE(at.model().periodicity);
    EXPECT_FALSE(at.model().flags & dcm_periodic);
    // Starts at 1 so that the check below sees whether the call sets it to 0. The sizes may be
    // null here because there are no classes to go through.
    double change = 1;
    EXPECT_EQ(periodic_mesh_sync_iso_sizes(at.model(), nullptr, change), 0);
    EXPECT_EQ(change, 0);
    EXPECT_EQ(periodic_mesh_propagate_remesh_flags(at.model()), 0);
}

// Six curves, each declared with its two neighbours in a ring only.
TEST_F(periodic, a_ring_of_edges_is_one_class_in_any_order)
{
    std::array<int, 6> ring = {1, 2, 3, 4, 5, 6};
    // The first edge stays in front and the other five take each order, which makes 120 rings.
    // Sorted order at the start is what lets next_permutation reach them all.
    do {
        sizing_run at([](orvel_context *c, const model_options &o) { return model_tiles(c, 2, o); });
        // The first two pairs are declared as opposite, and both contain ring[1]. So this edge
        // runs against the other five, which agree with each other, and going once round the ring
        // gives no contradiction.
        for (int i = 0; i < 6; i++)
            ASSERT_EQ(orvel_cad_add_edge_periodicity(at.cad->cad, 1, ring[i], 1, ring[(i + 1) % 6], i < 2 ? -1 : 1), 0);
        ASSERT_EQ(at.import(), 0);
        dcm &model = at.model();
        ASSERT_EQ(periodic_mesh_build_classes(model), 0);
        ASSERT_EQ(class_sizes(model.periodicity->edge_classes), (std::vector<int>{6}));
        const ordered_pair_map &directions = model.periodicity->edge_pair_orientation; // against the first one
        // Six members of one class give five pairs with the first member. If ring[1] is itself the
        // first one, all five are opposite; otherwise just the pair that contains it.
        ASSERT_EQ(directions.count(), 5);
        for (int i = 1; i <= 5; i++) {
            const bool turned = directions.key(i).b == ring[1], first_turned = directions.key(i).a == ring[1];
            ASSERT_EQ(directions.value(i), turned || first_turned ? -1 : 1);
        }

        // A curve cut into 4 parts has 3 inner points. The six curves of the class must therefore
        // share three ids, each used six times, also where a curve runs backwards.
        for (const dcm_curve_spec &spec : model.curve_specs)
            ASSERT_EQ(cut_curve(model, spec, 4), 0);
        ASSERT_EQ(periodic_mesh_number_points(model), 0);
        std::map<int, int> uses;
        for (int point = model.vertex_points.count; point < model.point_count(); point++)
            uses[model.periodicity->periodic_ids[point]]++;
        // Inner points of curves outside the ring have the id 0 and do not count.
        uses.erase(0);
        ASSERT_EQ(uses, (std::map<int, int>{{1, 6}, {2, 6}, {3, 6}}));
    } while (std::next_permutation(ring.begin() + 1, ring.end()));
}

TEST_F(periodic, partners_that_do_not_exist_are_named_and_left_out)
{
    sizing_run at(model_periodic_box);
    orvel_cad *cad = at.cad->cad;
    ASSERT_EQ(orvel_cad_add_face_periodicity(cad, 1, 97), 0);
    ASSERT_EQ(orvel_cad_add_edge_periodicity(cad, 1, 1, 2, 98, 1), 0);
    ASSERT_EQ(orvel_cad_add_point_periodicity(cad, 1, 1, 2, 99), 0);
    ASSERT_EQ(at.import(), 0);
    ASSERT_EQ(periodic_mesh_build_classes(at.model()), 0);
    const periodic_mesh_classes &classes = *at.model().periodicity;
    // The unknown partners must leave the classes as they are without these declarations.
    EXPECT_EQ(class_sizes(classes.face_classes), (std::vector<int>{2, 2, 2}));
    EXPECT_EQ(class_sizes(classes.edge_classes), (std::vector<int>{4, 4, 4}));
    EXPECT_EQ(class_sizes(classes.point_classes), (std::vector<int>{8}));
    for (const char *name : {"face 97", "edge 98", "point 99"}) {
        const auto names = [&](const std::string &text) { return text.find(name) != text.npos; };
        // One message for each missing partner, neither none nor several.
        EXPECT_EQ(std::count_if(at.messages.begin(), at.messages.end(), names), 1) << name;
    }
}

TEST_F(periodic, an_edge_pair_without_a_known_direction_ends_the_set_up)
{
    const struct {
        cad_model_ptr (*make)(orvel_context *, const model_options &);
        int edge, partner;
        const char *text;
    } cases[] = {{model_box, 1, 5, "ERROR, misses some periodicity information\n"},
                 {model_capped_cylinder, 1, 2, "WARNING : misses orientation between closed edges 2 and 1\n"}};
    for (const auto &c : cases) {
        sizing_run at(c.make);
        // The direction 0 leaves the orientation open, and no pair of end points is declared that
        // could settle it. The open edges of the box and the closed ones of the cylinder end in
        // different messages.
        ASSERT_EQ(orvel_cad_add_edge_periodicity(at.cad->cad, 2, c.edge, 3, c.partner, 0), 0);
        ASSERT_EQ(at.import(), 0);
        EXPECT_EQ(periodic_mesh_build_classes(at.model()), -1);
        ASSERT_FALSE(at.messages.empty());
        EXPECT_EQ(at.messages.back(), c.text);
    }
}

// ---- Meshes ----

TEST_F(periodic, opposite_faces_carry_one_mesh)
{
    for (const model_options &options :
         {model_options{}, model_options{.reversed = true}, model_options{.coorientation = false},
          model_options{.coorientation = false, .reversed = true, .scale = 1e-6}}) {
        for (const run_options &run : {run_options{.size = 0.05}, run_options{.size = 0.07, .threads = 4},
                                       run_options{.code = "q1.0"}, run_options{.code = "q1.1"}}) {
            SCOPED_TRACE(testing::Message() << options.coorientation << options.reversed << run.code);
            // The small scale is tried on the sector alone; the box is compared at scale 1.
            if (options.scale == 1)
                expect_periodic_mesh(*model_periodic_box(context, options), box_pairs, run);
            expect_periodic_mesh(*model_sector(context, options), sector_pairs, run);
        }
    }
}

TEST_F(periodic, curved_faces_with_seams_and_poles_are_copied)
{
    for (const auto kind : {model_surface::plane, model_surface::cylinder, model_surface::cone, model_surface::sphere,
                            model_surface::torus})
        for (const bool reversed : {false, true}) {
            SCOPED_TRACE(testing::Message() << kind << reversed);
            expect_periodic_mesh(*model_twins(context, kind, {.reversed = reversed}), twin_pairs, {.size = 0.02}, true);
        }
}

// Nobody tells the directions of circles and poles, so the copy may be the mirror image.
TEST_F(periodic, closed_edges_of_unknown_direction_give_a_valid_copy)
{
    for (const auto kind :
         {model_surface::cylinder, model_surface::cone, model_surface::sphere, model_surface::torus}) {
        SCOPED_TRACE(kind);
        const cad_model_ptr cad = model_twins(context, kind, {.coorientation = false, .reversed = true});
        model_run at(context, *cad, {.size = 0.02});
        ASSERT_EQ(at.set_up(), 0);
        ASSERT_EQ(pass_loop_run(at.run), 0);
        // A mirrored copy would not fit the map of the pair, so only the mesh as a whole is
        // checked here, not its elements one by one.
        EXPECT_EQ(at.check(0.05, 0.01), "");
    }
}

TEST_F(periodic, later_passes_keep_faces_alike)
{
    for (const bool reversed : {false, true}) {
        const run_options run{.size = 0.08, .gradation = 1.2, .gradation_iterations = 3};
        expect_periodic_mesh(*model_periodic_box(context, {.reversed = reversed}), box_pairs, run);
        expect_periodic_mesh(*model_sector(context, {.reversed = reversed}), sector_pairs, run);
        expect_periodic_mesh(*model_twins(context, model_surface::cylinder, {.reversed = reversed}), twin_pairs, run);
    }
}

TEST_F(periodic, embedded_points_correspond_by_their_places)
{
    const cad_model_ptr cad = model_periodic_box(context);
    // The same three places on both faces, but in another order. Pairing them by their order would
    // put (0.2, 0.3) with (0.7, 0.6), which do not correspond.
    embed(*cad, {{0.2, 0.3}, {0.7, 0.6}, {0.4, 0.8}}, {{0.7, 0.6}, {0.4, 0.8}, {0.2, 0.3}});
    for (const int iterations : {0, 2})
        expect_periodic_mesh(*cad, box_pairs,
                             {.size = 0.08, .gradation = iterations ? 1.2 : 0.0, .gradation_iterations = iterations});
}

// Three tiles in a row, which share curves; the last one that is meshed ties the others together.
TEST_F(periodic, faces_correspond_through_a_third_one)
{
    const cad_model_ptr cad = model_tiles(context, 3);
    // Neighbouring tiles share a curve: 14 bounds the first and the second one, 15 the second and
    // the third. Entries at the same position of two rows correspond.
    const int curves[3][4] = {{1, 4, 13, 14}, {2, 5, 14, 15}, {3, 6, 15, 16}};
    const int ends[4][2] = {{1, 2}, {5, 6}, {1, 5}, {2, 6}}; // points of the first tile
    for (const int face : {1, 2}) {
        ASSERT_EQ(orvel_cad_add_face_periodicity(cad->cad, face, 3), 0);
        for (int k = 0; k < 4; k++) {
            const int from = curves[face - 1][k], to = curves[2][k];
            ASSERT_EQ(orvel_cad_add_edge_periodicity(cad->cad, face, from, 3, to, 1), 0);
            // The ends are given for the first tile and shifted by the number of tiles. For the
            // second tile and k = 1, curve 5 has the points 6 and 7, and their partners on curve 6
            // are 7 and 8.
            for (const int end : ends[k])
                ASSERT_EQ(orvel_cad_add_point_periodicity(cad->cad, from, end + face - 1, to, end + 2), 0);
        }
    }
    const auto step = [](const vec3 &p) { return p + vec3{1, 0, 0}; };
    // Faces 1 and 2 are declared with face 3 only, so the comparison of 1 with 2 holds just if
    // their meshes agree through the third one.
    expect_periodic_mesh(*cad, {{1, 2, step}, {2, 3, step}}, {.size = 0.04});
    expect_periodic_mesh(*cad, {{1, 2, step}, {2, 3, step}},
                         {.size = 0.04, .gradation = 1.2, .gradation_iterations = 2});
}

static void declare_kites(const cad_model &kites, const int (&images)[2])
{
    for (const int face : {1, 2}) {
        ASSERT_EQ(orvel_cad_add_face_periodicity(kites.cad, face, images[face - 1]), 0);
        for (int i = 1; i <= 4; i++) {
            ASSERT_EQ(orvel_cad_add_edge_periodicity(kites.cad, face, i, images[face - 1], i + 4, 1), 0);
            // The four sides form a ring: side i ends at i and i + 1, and side 4 at 4 and 1. Their
            // partners are 4 higher, so side 4 goes with side 8, and the points 4 and 1 with 8 and
            // 5.
            for (const int end : {i, i % 4 + 1})
                ASSERT_EQ(orvel_cad_add_point_periodicity(kites.cad, i, end, i + 4, end + 4), 0);
        }
    }
}

// Of two kites back to back one gets a vertex on their diagonal, and so does its image. A front may correspond to a
// back, whose parameters run the other way round.
TEST_F(periodic, faces_that_share_a_side_stay_alike)
{
    for (const bool crossed : {false, true}) {
        cad_model kites;
        kites.cad = orvel_cad_new(context);
        add_kites(kites, 1, {});
        add_kites(kites, 5, {5, 0, 0});
        const int images[2] = {crossed ? 4 : 3, crossed ? 3 : 4};
        declare_kites(kites, images);
        model_run at(context, kites, {.size = 1});
        ASSERT_EQ(at.set_up(), 0);
        ASSERT_EQ(pass_loop_run(at.run), 0);
        ASSERT_EQ(periodic_mesh_number_points(*at.run.model), 0);
        for (const int face : {1, 2})
            expect_same_mesh(*at.run.model, {face, images[face - 1], shifted<5, 0, 0>});
        const mesh_facts facts = at.measure();
        EXPECT_EQ(facts.multiple_edges + facts.badly_oriented, 0);
        // Two kites back to back form a closed surface like a sphere, with the characteristic 2.
        // There are two such bodies, which makes 4.
        EXPECT_EQ(facts.euler(), 4);
    }
}

// The same surface with other parameters between the corners of a kite.
static int evaluate_unevenly(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3],
                             double duv[3], double dvv[3], void *data)
{
    // The shift of v vanishes at u = 0 and at v = 0.4 and -0.4, so places there keep their
    // parameters. In between it does not: u = 1 and v = 0 are taken to v = 0.5 * 1 * 1 * 0.16 =
    // 0.08.
    const double u = uv[0], v = uv[1], across = 0.16 - v * v, at[2] = {u, v + 0.5 * u * (2 - u) * across};
    vec3 along_u, along_v;
    const int status = evaluate_wound(at, xyz, along_u.data(), along_v.data(), duu, duv, dvv, data);
    for (int k = 0; k < 3; k++) {
        // By the chain rule du needs the derivative along v as well: the shift changes with u by
        // (1 - u) * across. That is why both derivatives are fetched into local vectors, even if
        // the caller asks for one of them or none.
        if (du)
            du[k] = along_u[k] + (1 - u) * across * along_v[k];
        if (dv)
            dv[k] = (1 - u * (2 - u) * v) * along_v[k];
    }
    return status;
}

// Half round a pipe the place nearest to the middle of a side depends on where the search begins.
TEST_F(periodic, faces_that_share_a_side_round_a_pipe_stay_alike)
{
    cad_model kites;
    kites.cad = orvel_cad_new(context);
    add_kites(kites, 1, {}, evaluate_wound, evaluate_wound);
    // One evaluator of the second pair differs from those of the first, so equal places in space
    // have other parameters there, and a search in the parameters may take another way.
    add_kites(kites, 5, {5, 0, 0}, evaluate_unevenly, evaluate_wound);
    declare_kites(kites, {3, 4});
    model_run at(context, kites, {.size = 1});
    ASSERT_EQ(at.set_up(), 0);
    ASSERT_EQ(pass_loop_run(at.run), 0);
    ASSERT_EQ(periodic_mesh_number_points(*at.run.model), 0);
    for (const int face : {1, 2})
        expect_same_mesh(*at.run.model, {face, face + 2, shifted<0, 0, 5>});
}

// Points of a plane, and one over it, that the boundary of a face may have; turned, or mirrored too.
TEST_F(periodic, the_map_between_faces_keeps_their_shape)
{
    for (const double height : {0.0, 0.1, 2.0})
        for (const double side : {1, -1}) {
            SCOPED_TRACE(testing::Message() << height << " " << side);
            const vec3 places[] = {{1, 1, 0}, {5, 1, 0}, {5, 5, 0}, {1, 5, 0}, {3, 2, height}};
            // Keeps distances and moves (1, 1, 0) to (8, 0, side). With side 1 this mirrors space,
            // with side -1 it is a rotation. At height 0 the five points lie in one plane, where a
            // rotation and a mirroring fit them equally well.
            const auto move = [side](const vec3 &p) { return vec3{9 - p.y, p.z, side * p.x}; };
            veldra_process run;
            run.params.periodic_tolerance = 1e-4;
            dcm model;
            model.run = &run;
            model.size = 10;
            dcm_face face, image;
            face.model = image.model = &model;
            face.mesh = owned<dcm_face_mesh>::make();
            image.mesh = owned<dcm_face_mesh>::make();
            int_map point_link;
            ASSERT_EQ(hash_resize(point_link, 5, 5), 0);
            for (int k = 0; k < 5; k++) {
                ASSERT_EQ(model.xyz.append(places[k]) + model.xyz.append(move(places[k])), 0);
                ASSERT_EQ(face.points.append(2 * k) + image.points.append(2 * k + 1), 0);
                // The link holds positions in the two lists of points, not point numbers of the
                // model: position 1 stands for the points 2 and 3.
                ASSERT_GT(hash_set(point_link, k, k), 0);
            }
            periodic_transform map;
            ASSERT_EQ(periodic_mesh_compute_transform(image, face, point_link, map), 0);
            for (const vec3 &p : places)
                for (int i = 0; i < 3; i++) {
                    const double *row = map.matrix[i];
                    // The transform takes p relative to source, multiplies it by the matrix and
                    // adds target. It must lead from the face to the image, although the image is
                    // the first argument of the call above.
                    EXPECT_NEAR(map.target[i] + dot(vec3{row[0], row[1], row[2]}, p - map.source), move(p)[i], 1e-12);
                }
        }
}

// The number of the message that tells of a face which cannot take the mesh of its counterpart.
constexpr int not_alike = 3008005;

// The circles of the hole have a direction that only the CAD can tell.
TEST_F(periodic, a_hole_with_a_wrong_direction_is_noticed)
{
    for (const int direction : {1, -1}) {
        const cad_model_ptr cad = model_drilled_box(context);
        ASSERT_EQ(orvel_cad_add_face_periodicity(cad->cad, 1, 2), 0);
        for (int edge = 1; edge <= 4; edge++)
            ASSERT_EQ(orvel_cad_add_edge_periodicity(cad->cad, 1, edge, 2, edge + 4, 1), 0);
        ASSERT_EQ(orvel_cad_add_edge_periodicity(cad->cad, 1, 13, 2, 14, direction), 0);
        model_run at(context, *cad, {.size = 0.04});
        ASSERT_EQ(at.set_up(), 0);
        // The comparison yields 1 for the wrong direction and 0 for the right one. A wrong
        // direction thus counts as one failure and gives one message, but the second face must
        // still have a mesh, as the last check says.
        EXPECT_EQ(pass_loop_run(at.run), direction < 0);
        EXPECT_EQ(at.count(not_alike), direction < 0);
        EXPECT_GT(at.run.model->faces[1].mesh->face_element_count, 0);
    }
}

// Points whose images lie beside the surface are taken as far as the tolerance goes.
TEST_F(periodic, surfaces_may_differ_by_the_tolerance)
{
    for (const double tolerance : {2e-4, 2e-5}) {
        const cad_model_ptr cad = model_twins(context, model_surface::plane);
        // The change lies between the two tolerances: 2e-4 of the model size accepts the copy,
        // 2e-5 rejects it. The 1e-4 in the checks below merely tells the two cases apart.
        cad->surfaces[1].r *= 1.001; // less than 1e-4 of the model
        model_run at(context, *cad, {.size = 0.01});
        at.run.params.periodic_tolerance_relative = tolerance;
        ASSERT_EQ(at.set_up(), 0);
        EXPECT_EQ(pass_loop_run(at.run), tolerance < 1e-4);
        EXPECT_EQ(at.count(not_alike), tolerance < 1e-4);
    }
}

// The face has a mesh of its own, in later passes too, and the others stay alike.
TEST_F(periodic, a_face_that_is_not_like_the_others_is_meshed_for_itself)
{
    // Either face 5 has no point at all, or one at a wrong place: embed() turns (0.8, 0.3) into
    // the parameters (0.2, 0.3). These look like those of the point on face 3, whose true partner
    // would be at (0.8, 0.3).
    const std::vector<vec2> points[] = {{}, {{0.8, 0.3}}};
    for (const std::vector<vec2> &on5 : points) {
        const cad_model_ptr cad = model_periodic_box(context);
        embed(*cad, {{0.2, 0.3}}, on5);
        model_run at(context, *cad, {.size = 0.08, .gradation = 1.2, .gradation_iterations = 2});
        at.run.grade_sizes = refine_corner;
        ASSERT_EQ(at.set_up(), 0);
        EXPECT_EQ(pass_loop_run(at.run), 1);
        // One message in the whole run, although later passes mesh the face again.
        EXPECT_EQ(at.count(not_alike), 1);
        dcm &model = *at.run.model;
        ASSERT_EQ(periodic_mesh_number_points(model), 0);
        for (const dcm_face &face : model.faces)
            EXPECT_GT(face.mesh->face_element_count, 0) << face.id;
        // The pair in between is the one of the faces 3 and 5, which differ and are left out.
        expect_same_mesh(model, box_pairs[0]);
        expect_same_mesh(model, box_pairs[2]);
    }
}

TEST_F(periodic, survives_any_failed_allocation)
{
    const cad_model_ptr cad = model_periodic_box(context);
    embed(*cad, {{0.2, 0.3}}, {{0.2, 0.3}});
    // The model and its points are made outside, so their allocations are not among those that
    // fail. The run is made afresh inside, and TRY hands a failure on as the status of the whole
    // function.
    every_allocation_fails_in_turn([&] {
        model_run at(context, *cad, {.size = 0.3});
        TRY(at.set_up());
        TRY(pass_loop_run(at.run));
        return periodic_mesh_number_points(*at.run.model);
    });
}

// ---- Sizes ----

TEST_F(periodic, corresponding_points_get_the_smallest_size)
{
    const cad_model_ptr cad = model_periodic_box(context);
    model_run at(context, *cad, {.size = 0.1});
    ASSERT_EQ(at.set_up(), 0);
    ASSERT_EQ(pass_loop_run(at.run), 0);
    dcm &model = *at.run.model;
    ASSERT_EQ(periodic_mesh_number_points(model), 0);
    const buffer<int> &ids = model.periodicity->periodic_ids;
    const std::vector<int> all(ids.begin(), ids.end());
    const int corner = 0, inside = face_of(model, 3).points.back(), on_edge = model.faces[0].edges[0].points[1];
    for (const bool anisotropic : {false, true}) {
        buffer<aniso_metric> sizes;
        buffer<size_stamp> stamps;
        ASSERT_EQ(sizes.resize(model.point_count()), 0);
        ASSERT_EQ(stamps.resize(model.point_count()), 0);
        // Without anisotropy a point has a single size, and i is ignored. Setting size 1 to 2 then
        // changes what is read as size 2 too.
        const auto size = [&](int point, int i) -> float & {
            return anisotropic ? sizes[point].sizes[i] : sizes[point].size();
        };
        for (int point = 0; point < model.point_count(); point++)
            for (int i = 0; i < 3; i++)
                size(point, i) = 3;
        for (const int point : {corner, inside, on_edge})
            size(point, 1) = 2;
        // A size of 0 means that none is set. It must not win as the smallest one of its class but
        // be replaced by the 3 of its partners.
        const int unset = face_of(model, 4).points.back();
        for (int i = 0; i < 3; i++)
            size(unset, i) = 0;
        double change = 0;
        ASSERT_EQ(anisotropic ? periodic_mesh_sync_aniso_sizes(model, sizes.data, stamps.data, 300, change)
                              : periodic_mesh_sync_iso_sizes(model, sizes.data, change),
                  0);
        // The largest relative reduction: from 3 to 2 is (3 - 2) / 3. The point that went from 0
        // to 3 does not count.
        EXPECT_DOUBLE_EQ(change, 1.0 / 3);
        for (int point = 0; point < model.point_count(); point++) {
            const bool smaller = all[point] == all[corner] || all[point] == all[inside] || all[point] == all[on_edge];
            EXPECT_EQ(size(point, 1), smaller ? 2 : 3);
            // With anisotropy the three sizes are reduced one by one, so size 2 keeps its 3 where
            // size 1 fell to 2.
            EXPECT_EQ(size(point, 2), anisotropic || !smaller ? 3 : 2);
            EXPECT_EQ(stamps[point], anisotropic ? 300u : 0u); // all are on periodic faces and edges
        }
    }
}

// The new size map asks for something on one side only.
TEST_F(periodic, an_update_changes_both_sides)
{
    const cad_model_ptr cad = model_periodic_box(context);
    model_run at(context, *cad, {.size = 0.1});
    ASSERT_EQ(at.set_up(), 0);
    ASSERT_EQ(pass_loop_run(at.run), 0);
    const int before = face_of(*at.run.model, 5).mesh->face_element_count;
    // Asks for 0.05 close to y = 0 and returns 0 elsewhere, which means no demand. The other side
    // of the box can become finer only through its partner.
    at.run.params.sizes.xyz_size.call = [](const double *xyz, double *size, void *) {
        *size = xyz[1] < 0.01 ? 0.05 : 0;
        return 0;
    };
    ASSERT_EQ(pass_loop_update(at.run), 0);
    // The update gives the faces new points, so the ids must be set again before the meshes are
    // compared.
    ASSERT_EQ(periodic_mesh_number_points(*at.run.model), 0);
    // Half the size makes about four times as many elements; a factor of 2 leaves room for the
    // coarser surroundings.
    EXPECT_GT(face_of(*at.run.model, 5).mesh->face_element_count, 2 * before);
    for (const face_pair &pair : box_pairs)
        expect_same_mesh(*at.run.model, pair);
}
