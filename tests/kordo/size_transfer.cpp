// Sizes of the caller's entities, asked for with the ids and parameters of the CAD that was built from them.
#include "kordo/core/size_transfer.h"
#include "sizing/cad_properties.h"
#include "support/allocation.h"
#include "support/kordo_output.h"

#include <functional>
#include <map>

namespace
{

using ask_edge = std::function<double(int id, double t)>;

// What the caller wants: one number an id, the same for all values of an answer.
struct wishes {
    std::vector<double> of_id; // from 0; none beyond
    ask_edge at;               // instead, for edges at t
    std::map<int, vec2> uv;    // of the last question on a face

    double operator()(int id) const { return id < static_cast<int>(of_id.size()) ? of_id[static_cast<size_t>(id)] : 0; }
};

int on_face(int32_t id, const double *uv, double *size, void *data)
{
    auto &wanted = *static_cast<wishes *>(data);
    wanted.uv[id] = {uv[0], uv[1]};
    *size = wanted(id);
    return *size == -5; // refuses
}
int on_edge(int32_t id, double t, double *size, void *data)
{
    *size = static_cast<wishes *>(data)->at(id, t);
    return 0;
}
int on_entity(int32_t id, double *size, void *data)
{
    *size = (*static_cast<wishes *>(data))(id);
    return 0;
}
int count(int32_t id, int32_t *points, void *data)
{
    *points = static_cast<int>((*static_cast<wishes *>(data))(id));
    return 0;
}
int pair(int32_t id, double *first, double *second, void *data)
{
    *first = *second = (*static_cast<wishes *>(data))(id);
    return 0;
}

template <class function> orvel_any_fn any(function *call)
{
    return reinterpret_cast<orvel_any_fn>(call);
}

struct size_transfer : testing::Test {
    kordo_fixture fixture;
    kordo_model &model = fixture.model;
    built_output out;
    wishes wanted;

    // Two unit squares: edge 8 of the second lies on edge 2 of the first, and runs the other way.
    void SetUp() override
    {
        for (const double x : {0., 1.}) {
            model_surface plane;
            plane.o.x = x;
            add_kordo_face(fixture, plane, kordo_rectangle({0, 0}, {1, 1}, 4));
        }
    }
    void sew()
    {
        number_kordo_model(fixture);
        sew_kordo_model(model);
        ASSERT_EQ(out.build(model), 0);
    }
    int shared_edge() const { return kordo_curve_xyz_edge(*model.faces[0]->curves[1]).id; }

    // Transfers a map with one of the functions above and calls what comes out.
    template <class form, class... arguments> int ask(int type, orvel_any_fn function, const arguments &...values)
    {
        orvel_sizemap *given = orvel_sizemap_new(fixture.cad, type, function, &wanted), *made = nullptr;
        orvel_any_fn call = nullptr;
        void *data = nullptr;
        EXPECT_EQ(kordo_sizemap_transfer(model, given, out.cad, made), 0);
        EXPECT_EQ(orvel_sizemap_get_function(made, &call), 0);
        EXPECT_EQ(orvel_sizemap_get_user_data(made, &data), 0);
        const int status = reinterpret_cast<form>(call)(values..., data);
        orvel_sizemap_delete(made);
        orvel_sizemap_delete(given);
        return status;
    }
    double edge_size(int id, double t)
    {
        double size = -1;
        EXPECT_EQ(ask<orvel_size_edge_fn>(sizemap_edge, any(on_edge), id, t, &size), 0);
        return size;
    }
};

} // namespace

// The third face lies on the first one, with parameters of its own; the first one has been rescaled.
TEST_F(size_transfer, merged_faces_are_asked_at_one_place)
{
    model_surface plane;
    plane.o = {1, 1, 0};
    plane.x = {0, -1, 0};
    plane.y = {-1, 0, 0};
    add_kordo_face(fixture, plane, kordo_rectangle({0, 0}, {1, 1}));
    sew();
    ASSERT_EQ(model.faces[0]->original_ids.append(3), 0);
    model.faces[2]->flags |= kordo_face_removed;
    model.faces[0]->rescale = {10, 2};
    const struct {
        double first, second, size;
    } cases[] = {{2, 3, 2}, {3, 2, 2}, {0, 3, 3}, {0, -1, 0}, {-5, 4, 4}};
    const double uv[] = {0.25, 0.5};
    for (const auto &c : cases) {
        double size = -1;
        wanted.of_id = {0, c.first, 0, c.second};
        EXPECT_EQ(ask<orvel_size_face_fn>(sizemap_face, any(on_face), 1, uv, &size), 0);
        EXPECT_EQ(size, c.size);
        EXPECT_EQ(ask<orvel_size_face_fn>(sizemap_face, any(on_face), 3, uv, &size), 0);
        EXPECT_EQ(size, 0);
    }
    EXPECT_LT(length(wanted.uv[1] - vec2{0.025, 0.25}), 1e-12);
    EXPECT_LT(length(wanted.uv[3] - vec2{0.5, 0.75}), 1e-12);
}

// A curve that runs along edges 2 and 8, of which the first one leads.
TEST_F(size_transfer, edges_are_asked_at_their_own_parameters)
{
    for (const int i : {0, 1})
        for (curve_sample &sample : model.faces[i]->curves[i == 0 ? 1 : 3]->samples)
            sample.t = i == 0 ? 10 * sample.t + 3 : 100 * sample.t;
    orvel_cad_edge_set_property(model.faces[0]->curves[1]->cad_edge, cad_edge_preferred);
    sew();
    const int id = shared_edge();
    wanted.at = [](int edge, double t) { return edge == 2 ? t : 0; };
    EXPECT_DOUBLE_EQ(edge_size(id, 0.3), 6);
    wanted.at = [](int edge, double t) { return edge == 8 ? t : 0; };
    EXPECT_DOUBLE_EQ(edge_size(id, 0.3), 70);
    wanted.at = [](int edge, double t) { return edge == 8 ? t : 20; };
    EXPECT_DOUBLE_EQ(edge_size(id, 0.3), 20);
    EXPECT_DOUBLE_EQ(edge_size(id, 0.9), 10);
    EXPECT_EQ(edge_size(1000, 0.3), 0);
}

// Both faces know the edge by one id: it is asked once, from the side that leads.
TEST_F(size_transfer, an_edge_does_not_answer_for_both_its_ends)
{
    for (orvel_cad_edge *edge : {model.faces[1]->curves[3]->cad_edge, model.faces[1]->curves[3]->sources[0].cad_edge})
        orvel_cad_edge_set_id(edge, 2);
    sew();
    wanted.at = [](int, double t) { return 1 + t; };
    EXPECT_DOUBLE_EQ(edge_size(shared_edge(), 0.75), 1.75);
}

TEST_F(size_transfer, edges_in_a_row_add_up_their_segments)
{
    // The lower side as one curve that follows edges 1 and 5 of the caller, the second one in half.
    kordo_curve &curve = *model.faces[0]->curves[0];
    ASSERT_EQ(curve.samples.resize(10), 0);
    for (int i = 0; i < 10; i++) {
        const double x = 0.125 * (i < 5 ? i : i - 1);
        curve.samples[i] = {i < 5 ? 2 * x : x - 0.5, {x, 0}, {x, 0, 0}};
    }
    curve.last_sample = 9;
    ASSERT_EQ(curve.sources.append({orvel_cad_edge_clone(model.faces[1]->curves[0]->cad_edge), 5, 9}), 0);
    sew();
    const struct {
        double first, second;
        int points;
    } cases[] = {{11, 21, 21}, {11, 31, 26}, {11, 0, 21}, {0, 0, 0}};
    for (const auto &c : cases) {
        int32_t points = -1;
        wanted.of_id = {0, c.first, 0, 0, 0, c.second};
        EXPECT_EQ(ask<orvel_size_count_fn>(sizemap_edge_count, any(count), 1, &points), 0);
        EXPECT_EQ(points, c.points) << c.first << ' ' << c.second;
    }
}

TEST_F(size_transfer, a_wish_is_not_undone_by_an_edge_without_one)
{
    sew();
    for (const int edge : {2, 8}) {
        wanted.of_id.assign(9, 0);
        wanted.of_id[static_cast<size_t>(edge)] = 0.5;
        double along = 0, across = 0;
        EXPECT_EQ(ask<orvel_size_pair_fn>(sizemap_edge_aniso, any(pair), shared_edge(), &along, &across), 0);
        EXPECT_EQ(along, 0.5);
    }
}

TEST_F(size_transfer, points_answer_for_the_callers_points)
{
    for (int i = 0; i < 2; i++) {
        orvel_cad_edge *edge = model.faces[i]->curves[i == 0 ? 1 : 2]->cad_edge;
        orvel_cad_edge_set_extremities(edge, 11 + 2 * i, 12 + 2 * i);
    }
    sew();
    const int upper = kordo_curve_vertex(*model.faces[0]->curves[1], kordo_last_end).id;
    wanted.of_id.assign(15, 0);
    wanted.of_id[12] = 3;
    wanted.of_id[14] = 2;
    double size = 0;
    EXPECT_EQ(ask<orvel_size_point_fn>(sizemap_point, any(on_entity), upper, &size), 0);
    EXPECT_EQ(size, 2);
}

TEST_F(size_transfer, refuses_maps_that_speak_of_no_cad)
{
    sew();
    orvel_mesh *mesh = orvel_mesh_new_in_memory(fixture.context);
    orvel_sizemap *given = orvel_sizemap_new(mesh, sizemap_mesh_vertex, any(on_entity), &wanted), *made = nullptr;
    EXPECT_EQ(kordo_sizemap_transfer(model, given, out.cad, made), -1);
    EXPECT_EQ(made, nullptr);
}

TEST_F(size_transfer, leaves_nothing_behind_when_memory_runs_out)
{
    sew();
    for (const int type : {sizemap_face, sizemap_edge, sizemap_point}) {
        orvel_sizemap *given = orvel_sizemap_new(fixture.cad, type, any(on_entity), &wanted);
        every_allocation_fails_in_turn([&] {
            orvel_sizemap *made = nullptr;
            const int status = kordo_sizemap_transfer(model, given, out.cad, made);
            EXPECT_EQ(status == 0, made != nullptr);
            orvel_sizemap_delete(made);
            return status;
        });
        orvel_sizemap_delete(given);
    }
}
