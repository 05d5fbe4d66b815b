// Vertices that the caller imposes on an edge, on the pieces that repairs make of it.
#include "sizing/cad_properties.h"
#include "support/kordo_output.h"

namespace
{

// A rectangle of 10 x 1 whose lower side has been cut at some places, and the points imposed on that side.
struct cut_side {
    kordo_fixture fixture;
    built_output out;

    // The three uncut sides come first, so the pieces of the lower side are curves 3 and up;
    // imposed() relies on the same offset. The cuts must ascend and lie strictly between 0 and 10.
    // All pieces refer to one record of points, as if a single side had been split after the
    // points were imposed on it.
    cut_side(const std::vector<double> &cuts, const std::vector<double> &points)
    {
        std::vector<kordo_polyline> sides = {kordo_segment({10, 0}, {10, 1}), kordo_segment({10, 1}, {0, 1}),
                                             kordo_segment({0, 1}, {0, 0})};
        // Cuts {4, 5} give the ends 0, 4, 5, 10 and hence three pieces; no cuts give one piece
        // from 0 to 10.
        std::vector<double> ends = {0};
        ends.insert(ends.end(), cuts.begin(), cuts.end());
        ends.push_back(10);
        for (size_t i = 0; i + 1 < ends.size(); i++)
            sides.push_back(kordo_segment({ends[i], 0}, {ends[i + 1], 0}, 3));
        kordo_face *face = add_kordo_face(fixture, {}, sides);
        number_kordo_model(fixture);
        sew_kordo_model(fixture.model);

        // The record is released from its owner because several curves will point to it. Its
        // reference count has to equal the number of those curves, here one less than the number
        // of ends.
        auto *shared = owned<kordo_required_discretization>::make().release();
        // The side starts at x = 0 and runs along x, so the abscissa of a point is also its x.
        // Tags count from 1.
        for (size_t i = 0; i < points.size(); i++)
            EXPECT_TRUE(shared->abscissas.append(points[i]) == 0 && shared->points.append({points[i], 0, 0}) == 0 &&
                        shared->tags.append(static_cast<int>(i) + 1) == 0);
        shared->reference_count = static_cast<int>(ends.size()) - 1;
        for (size_t i = 0; i + 1 < ends.size(); i++) {
            kordo_curve &curve = *face->curves[static_cast<int>(i) + 3];
            curve.shared = shared;
            curve.flags |= kordo_curve_required_discretization;
            // The part of the whole side that this piece covers, in the same measure as the
            // abscissas of the points.
            curve.lt0 = ends[i];
            curve.lt1 = ends[i + 1];
        }
        // Counts the points once each, however many pieces share the record.
        fixture.model.input_required_point_count = static_cast<int>(points.size());
    }

    // Of a piece: its points by their distance along the whole side, "*" for a ghost before or after them.
    std::string imposed(int piece, double start)
    {
        orvel_dcad_edge_discretization *d = nullptr;
        std::string text;
        // The 3 skips the uncut sides; this takes the output edges to be in the order of the
        // face's curves.
        EXPECT_EQ(orvel_dcad_query_edge_discretization(out.dcad, out.edges()[static_cast<size_t>(piece) + 3], &d), 0);
        const auto has = [d](int property) {
            int32_t present = 0;
            EXPECT_EQ(orvel_dcad_edge_discretization_query_property(d, property, &present), 0);
            return present != 0;
        };
        EXPECT_TRUE(has(dcad_required));
        if (has(dcad_first_is_inside))
            text += "* ";
        // Vertices count from 1.
        for (int i = 1; i <= read(orvel_dcad_edge_discretization_get_vertex_count, d); i++) {
            double t = 0, uv[2];
            vec3 xyz;
            char number[32];
            EXPECT_EQ(orvel_dcad_edge_discretization_get_vertex_coordinates(d, i, &t, uv, xyz.data()), 0);
            // The parameter of a vertex starts again from 0 on each piece, so the start of the
            // piece has to be added to get x. In the plane of this face u is x too.
            EXPECT_NEAR(t + start, xyz.x, 1e-12);
            EXPECT_NEAR(uv[0], xyz.x, 1e-12);
            // %g keeps six digits, so a point at 5 + 1e-7 reads "5" while one at 1e-7 reads
            // "1e-07".
            format_text(number, "%g ", xyz.x);
            text += number;
        }
        return text + (has(dcad_last_is_inside) ? "*" : "");
    }
};

} // namespace

// A piece needs a ghost at each end where no point stands. Cuts {4, 5} with points {0, 2.5, 10}
// need one after 2.5, two on the empty middle piece and one before 10, which makes 4.
TEST(output_imposed, every_piece_gets_the_points_that_it_covers)
{
    const struct {
        std::vector<double> cuts, points;
        std::vector<std::string> pieces;
        int ghosts;
    } cases[] = {
        {{}, {0, 2.5, 10}, {"0 2.5 10 "}, 0},
        {{}, {2.5}, {"* 2.5 *"}, 2},
        {{4, 5}, {0, 2.5, 10}, {"0 2.5 *", "* *", "* 10 "}, 4},
        {{4, 5}, {0, 2.5}, {"0 2.5 *", "* *", "* *"}, 5},
        {{5}, {6, 7}, {"* *", "* 6 7 *"}, 4},
        {{5}, {1e-7, 5 + 1e-7, 10}, {"1e-07 *", "5 10 "}, 1}, // next to an end is on it
        {{5}, {0, 5, 10}, {"0 5 ", "5 10 "}, 0},              // on a cut is on both pieces
    };
    for (const auto &c : cases) {
        cut_side side(c.cuts, c.points);
        ASSERT_EQ(side.out.build(side.fixture.model), 0);
        // Piece 0 starts at 0, and piece i at cut i - 1.
        for (size_t i = 0; i < c.pieces.size(); i++)
            EXPECT_EQ(side.imposed(static_cast<int>(i), i ? c.cuts[i - 1] : 0), c.pieces[i]) << i;
        EXPECT_EQ(side.fixture.model.inserted_ghost_count, c.ghosts);
        // A point on a cut is written on two pieces but counts once: {0, 5, 10} cut at 5 gives 3,
        // not 4.
        EXPECT_EQ(side.fixture.model.output_required_point_count, static_cast<int>(c.points.size()));
    }
}

TEST(output_imposed, imposed_points_lead_their_edge)
{
    // The point at 7 lies on the second piece, from 5 to 10, so the first one has none.
    cut_side side({5}, {7});
    kordo_model &model = side.fixture.model;
    const kordo_curve &empty = *model.faces[0]->curves[3], &full = *model.faces[0]->curves[4];
    // The piece without points gets the advantage of being preferred, so that the other one can
    // lead only by its points. After the merge both edge ids have to give the same answer.
    orvel_cad_edge_set_property(empty.cad_edge, cad_edge_preferred);
    kordo_model_merge_xyz_edges(model, empty.xyz_edge_id, full.xyz_edge_id);
    EXPECT_EQ(kordo_leading_curve(model, full.xyz_edge_id), &full);
    EXPECT_EQ(kordo_leading_curve(model, empty.xyz_edge_id), &full);
}

// A wire is copied with all that is imposed on it, also when no point stands on its ends.
TEST(output_imposed, wires_keep_their_points)
{
    kordo_fixture fixture;
    kordo_model &model = fixture.model;
    const double xyz[] = {0, 0, 0, 3, 0, 0};
    // The wire runs straight from x = 0 to x = 3. The model gets a clone of it, whereas the points
    // are set on the wire given here.
    orvel_cad_wire *given = orvel_cad_wire_new_newton1(fixture.cad, 8, 2, xyz), *wire = nullptr;
    orvel_cad_wire_set_tag(given, 5);
    orvel_cad_wire_set_extremities(given, 1, 2);
    auto made = owned<kordo_wire>::make();
    made->model = &model;
    made->cad_wire = orvel_cad_wire_clone(given);
    ASSERT_EQ(model.wires.append(std::move(made)), 0);
    number_kordo_model(fixture);

    orvel_dcad_wire_discretization *d = nullptr;
    model.dcad = orvel_dcad_new(fixture.cad);
    ASSERT_EQ(orvel_dcad_get_wire_discretization(model.dcad, given, &d), 0);
    ASSERT_EQ(orvel_dcad_wire_discretization_set_vertex_count(d, 1), 0);
    // Only the parameter is given, with no coordinates; the output must then place the vertex 2
    // along the wire, at x = 2.
    ASSERT_EQ(orvel_dcad_wire_discretization_set_vertex_coordinates(d, 1, 2, nullptr), 0);
    // Both inside flags say that the single vertex stands on neither end of the wire.
    for (const int property : {dcad_required, dcad_first_is_inside, dcad_last_is_inside})
        ASSERT_EQ(orvel_dcad_wire_discretization_set_property(d, property), 0);

    built_output out;
    ASSERT_EQ(out.build(model), 0);
    ASSERT_EQ(orvel_cad_get_wire(out.cad, 1, &wire), 0);
    EXPECT_EQ(read(orvel_cad_wire_get_tag, wire), 5);
    EXPECT_EQ(read(orvel_cad_wire_get_original_id_count, wire), 1);
    // From here on d belongs to the output, no longer to the input.
    ASSERT_EQ(orvel_dcad_query_wire_discretization(out.dcad, wire, &d), 0);
    double t = 0;
    vec3 at;
    ASSERT_EQ(orvel_dcad_wire_discretization_get_vertex_coordinates(d, 1, &t, at.data()), 0);
    EXPECT_EQ(at.x, 2);
    int32_t inside = 0;
    EXPECT_EQ(orvel_dcad_wire_discretization_query_property(d, dcad_last_is_inside, &inside), 0);
    EXPECT_EQ(inside, 1);
    // The test made this object and deletes it; the exchange leaves null in the model instead of a
    // dangling pointer.
    orvel_dcad_delete(std::exchange(model.dcad, nullptr));
}
