// Declared periodicities as the preprocessing reads them: which it takes, the maps between their sides, and the classes
// that they imply.
#include "kordo/periodicity/periodicity.h"
#include "kordo/periodicity/classes.h"
#include "kordo/periodicity/transformations.h"
#include "kordo/xyztopo/curve_measure.h"
#include "support/kordo_models.h"

#include <map>

namespace
{

// The origin gives the translation and the other three points the columns of the linear part, so
// two affine maps that agree on all four are equal.
const vec3 corners[4] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}; // they tell all of an affine map

// Sets only the translation; the rest keeps its defaults, with which the map has no function and
// does not turn.
kordo_point_map shift(const vec3 &by)
{
    kordo_point_map map;
    map.affine.t = by;
    return map;
}

// A quarter turn about the z axis, then 3 along x.
int turn_and_shift(const double in[3], double out[3], void *)
{
    // For example (1, 0, 0) goes to (3, 1, 0), and the origin to (3, 0, 0).
    out[0] = 3 - in[1];
    out[1] = in[0];
    out[2] = in[2];
    return 0;
}

// The factor is read through the pointer at each call, so the double behind it must live as long
// as the map is used.
int stretch(const double in[3], double out[3], void *factor)
{
    std::copy_n(in, 3, out);
    out[0] *= *static_cast<double *>(factor);
    return 0;
}

// Stands in for the steps that come before periodicity: add_faces() makes the faces and an empty
// state, declare() fills the CAD, and read_and_group() turns the declarations into classes. The
// calls must come in that order, since declare() writes into the state.
struct periodicity : testing::Test {
    kordo_fixture fixture;
    kordo_model &model = fixture.model;

    // Squares of the plane at the given places.
    void add_faces(const std::vector<std::pair<vec3, double>> &places)
    {
        for (const auto &[place, size] : places)
            kordo_face_update_xyz_box(*add_kordo_face(fixture, {.o = place}, kordo_rectangle({0, 0}, {size, size})));
        number_kordo_model(fixture);
        // The size of the model and the tolerance are set by hand, so that what is accepted does
        // not depend on how far apart a test puts its faces.
        model.diagonal = 10;
        model.process->options.periodic_tolerance.absolute = 1e-4;
        model.periodicity = owned<kordo_periodicity_state>::make();
    }
    void declare(const std::vector<int32_t> &from, const std::vector<int32_t> &to,
                 orvel_cad_transformation_fn function = nullptr, void *data = nullptr)
    {
        // The two lists are groups of faces. Without a function the map is left for the reader to
        // find as a translation.
        ASSERT_EQ(orvel_cad_add_face_multiple_periodicity_with_transformation_function(
                      fixture.cad, from.data(), static_cast<int32_t>(from.size()), to.data(),
                      static_cast<int32_t>(to.size()), function, data),
                  0);
        // The state has its own count of the declarations, which must keep up with those in the
        // CAD.
        model.periodicity->face_periodicity_count++;
    }
    int read_and_group()
    {
        // If reading fails, its status is returned and no classes are built.
        const int status = kordo_read_input_periodicity(model);
        return status ? status : kordo_build_periodicity_classes(model);
    }
    vec3 image(int a, int b, const vec3 &p)
    {
        // Takes a point from face a to face b by the map of their class, also when the pair itself
        // was not declared.
        kordo_point_map map;
        vec3 found;
        EXPECT_EQ(kordo_face_class_map(model, a, b, map), 0) << a << " " << b;
        EXPECT_EQ(kordo_point_map_apply(map, p, found), 0);
        return found;
    }
};

} // namespace

TEST_F(periodicity, maps_have_a_way_back_unless_they_stretch)
{
    kordo_point_map map{turn_and_shift, nullptr, {}}, back;
    ASSERT_EQ(kordo_transformation_inverse_from_function(model, map, back), 0);
    // A point sent there and back has to return to where it was. The inverse is built from calls
    // of the function alone, as the map carries no matrix of its own.
    for (const vec3 &p : corners) {
        vec3 there, here;
        ASSERT_EQ(kordo_point_map_apply(map, p, there), 0);
        ASSERT_EQ(kordo_point_map_apply(back, there, here), 0);
        EXPECT_LT(length(here - p), 1e-12);
    }
    // The limit for a stretch lies between 1.15 and 1.16. NaN has to be refused too, although
    // comparisons with it are false.
    for (const auto &[factor, status] : {std::pair{1.15, 0}, {1.16, -1}, {NAN, -1}}) {
        double by = factor;
        EXPECT_EQ(kordo_transformation_inverse_from_function(model, {stretch, &by, {}}, back), status) << by;
    }
}

// Faces on a line, each 1 further than the one before, tied in any order.
TEST_F(periodicity, classes_know_the_map_between_any_two_faces)
{
    // The orders cover a growing chain, two classes joined by the last pair, and pairs given
    // backwards, such as {4, 1} with a shift of -3.
    const std::vector<std::vector<int_pair>> orders = {
        {{1, 2}, {2, 3}, {3, 4}}, {{1, 2}, {3, 4}, {2, 3}}, {{3, 4}, {2, 1}, {4, 1}}, {{4, 2}, {1, 3}, {3, 4}}};
    for (const auto &order : orders) {
        // A new state for each order, as the classes of the one before would otherwise already tie
        // the faces.
        model.periodicity = owned<kordo_periodicity_state>::make();
        model.process->options.periodic_tolerance.absolute = 1e-4;
        ASSERT_EQ(kordo_periodicity_maps_new(model, 0), 0);
        for (const int_pair &pair : order)
            ASSERT_EQ(kordo_face_class_add_pair(model, pair.a, pair.b, shift({1.0 * (pair.b - pair.a), 0, 0})), 0);
        // Also asks for the way from a face to itself, which must move nothing, and for both
        // directions of each pair. From 1 to 4 the shift is 3, though some orders never declare
        // that pair.
        for (int a = 1; a <= 4; a++)
            for (int b = 1; b <= 4; b++)
                for (const vec3 &p : corners)
                    EXPECT_LT(length(image(a, b, p) - p - vec3{1.0 * (b - a), 0, 0}), 1e-12);
        // The faces 1 and 4 are already tied by a shift, so a quarter turn between them must be
        // refused.
        EXPECT_EQ(kordo_face_class_add_pair(model, 1, 4, {turn_and_shift, nullptr, {}}), -1);
        EXPECT_EQ(fixture.texts.size(), 0u); // not at this verbosity
    }
}

TEST_F(periodicity, edges_keep_their_directions_when_classes_join)
{
    add_faces({{{0, 0, 0}, 1}, {{1, 0, 0}, 1}, {{2, 0, 0}, 1}, {{3, 0, 0}, 1}});
    ASSERT_EQ(kordo_periodicity_maps_new(model, 1), 0);
    // Edge 4 f + 1 of each face, seen from it. The third runs against the others.
    const auto tie = [&](int a, int b, int way) {
        // Each square has four edges, so the first edge of face 2 has number 5.
        return kordo_edge_class_add_pair(model, 4 * a - 3, a, 4 * b - 3, b, shift({1.0 * (b - a), 0, 0}), way, true);
    };
    ASSERT_EQ(tie(1, 2, 1), 0);
    ASSERT_EQ(tie(3, 4, -1), 0);
    // Joins the classes {1, 2} and {3, 4}, which have their own directions by now. Face 3 runs
    // against 2 and so gets -1; face 4 runs against 3 and gets 1 again.
    ASSERT_EQ(tie(2, 3, -1), 0);
    std::map<int, int> directions;
    int classes = 0;
    const int_triple_multimap &members = model.periodicity->edge_class_members;
    for (int c = 1; c <= members.keys.count(); c++) {
        // Only classes with members count, as a join can leave an id behind with none.
        classes += multimap_count(members, c) > 0;
        for (const int_triple &member : multimap_items_of_id(members, c))
            directions[member.b] = member.c;
    }
    EXPECT_EQ(classes, 1);
    EXPECT_EQ(directions, (std::map<int, int>{{1, 1}, {2, 1}, {3, -1}, {4, 1}}));
}

TEST_F(periodicity, reads_what_can_be_kept)
{
    double twice = 2;
    const vec3 o;
    // Three squares 5 apart; one that is 0.6 % larger, two that are 2 % larger or smaller than that.
    add_faces({{o, 1}, {{5, 0, 0}, 1}, {{10, 0, 0}, 1}, {{15, 0, 0}, 1.006}, {{20, 0, 0}, 1.03}, {{25, 0, 0}, 0.98}});
    // Complaints are written only at a higher verbosity, and the test compares their texts.
    fixture.process->options.verbose_level = 20;
    const struct {
        std::vector<int32_t> from, to;
        orvel_cad_transformation_fn function;
        const char *complaint; // "" for none, null: it repeats another one
    } cases[] = {
        {{1}, {2}, nullptr, ""},
        {{2}, {1}, nullptr, nullptr},
        {{1}, {4}, nullptr, ""},
        {{1}, {5}, nullptr, "Wrong periodic specification : cannot find any translation\n"},
        {{1, 1}, {3}, nullptr, "Same face 1 appears several times in the same group of periodicity\n"},
        {{1, 3}, {2, 3}, nullptr, "intersection not allowed : face 3 belongs to two groups of periodic face\n"},
        {{1}, {6}, stretch, "Non enought isometric transformation\n"},
        {{1}, {77}, nullptr, ""},
    };
    for (const auto &c : cases)
        declare(c.from, c.to, c.function, &twice);
    ASSERT_EQ(read_and_group(), 0);
    const auto &specs = model.periodicity->face_specs;
    std::vector<std::string> complaints;
    int i = 0;
    for (const auto &c : cases) {
        // A repeated declaration makes no entry of its own, so i falls behind the cases from there
        // on.
        if (!c.complaint)
            continue;
        ASSERT_LT(i, specs.count());
        const kordo_periodicity_spec &spec = *specs[i++];
        // Face 77 does not exist: its declaration stays in the list as not valid, but without a
        // complaint.
        EXPECT_EQ(spec.valid, *c.complaint == 0 && c.to[0] != 77) << i;
        if (*c.complaint)
            complaints.push_back(c.complaint);
    }
    EXPECT_EQ(specs.count(), i);
    EXPECT_EQ(fixture.texts, complaints);
    // Both declarations start from face 1 and share that group; their other sides, faces 2 and 4,
    // are different groups.
    EXPECT_EQ(specs[0]->group_ids[0], specs[1]->group_ids[0]);
    EXPECT_NE(specs[0]->group_ids[1], specs[1]->group_ids[1]);
    // The way from 2 back to 1 is the inverse of the declared one.
    EXPECT_LT(length(image(2, 1, o) - vec3{-5, 0, 0}), 1e-12);
}

// Which face of a group corresponds to which is a guess at first. It must not speak against what is declared.
TEST_F(periodicity, only_declarations_can_contradict_each_other)
{
    add_faces({{{0, 0, 0}, 1}, {{5, 0, 0}, 1}, {{3, 0, 0}, 1}, {{3, 5, 0}, 1}});
    declare({1, 3}, {2, 4}, turn_and_shift);
    declare({1}, {2});
    ASSERT_EQ(read_and_group(), 0);
    // The turn would send this point to (3, 0, 1). The shift by 5 declared for the pair itself has
    // to win over the guess made from the groups.
    EXPECT_LT(length(image(1, 2, {0, 0, 1}) - vec3{5, 0, 1}), 1e-12);
    declare({2}, {3});
    // By way of face 2 the shifts are 5 and -2, together 3 along x. The turn agrees with that at
    // the origin but sends (0, 1, 0) to (2, 0, 0) instead of (3, 1, 0), so the two declarations
    // contradict each other.
    declare({1}, {3}, turn_and_shift);
    *model.periodicity = {};
    // The new state starts from zero, while the CAD still holds all four declarations.
    model.periodicity->face_periodicity_count = 4;
    fixture.process->options.verbose_level = 20;
    EXPECT_EQ(read_and_group(), -1);
    EXPECT_EQ(fixture.texts,
              (message_texts{"cyclic face periodicity : not allowed\n",
                             "The periodicity of the CAD faces with ids 1 and 3 contradicts the others\n"}));
}

TEST_F(periodicity, writes_every_pair_of_a_class)
{
    add_faces({{{0, 0, 0}, 1}, {{1, 0, 0}, 1}, {{2, 0, 0}, 1}});
    declare({1}, {2});
    declare({2}, {3});
    ASSERT_EQ(read_and_group(), 0);
    // Written into an empty CAD, so that the counts below come from the classes and not from the
    // declarations.
    orvel_cad *cad = orvel_cad_new(fixture.context);
    ASSERT_EQ(kordo_periodicity_write_back(model, cad), 0);
    for (int face = 1; face <= 3; face++) {
        int32_t count = 0;
        orvel_cad_get_face_id_periodicity_count(cad, face, &count);
        // Each face is tied to both others, so the pair of 1 and 3, which was only implied, is
        // written as well.
        EXPECT_EQ(count, 2) << face;
    }
    orvel_cad_delete(cad);
}
