// Sews a model made by hand and reads the CAD that is built from it.
#pragma once

#include "kordo/core/identities.h"
#include "kordo/core/output_cad.h"
#include "support/kordo_models.h"

#include <algorithm>
#include <gtest/gtest.h>

// Makes one what lies in one place: ends of curves in a face and in space, and curves with the same ends. Closed curves
// and several curves between two points are left to the test.
inline void sew_kordo_model(kordo_model &model)
{
    // Holds no identity of its own: vertex() asks the curve at each call, so the pass over edges
    // sees what the pass over ends has merged.
    struct curve_end {
        const kordo_curve *curve;
        int i;
        const curve_sample &at() const { return kordo_curve_end(*curve, i); }
        int vertex() const { return kordo_curve_vertex(*curve, i).id; }
    };
    // The two ends of a curve lie next to each other, at 2k and 2k + 1; the last loop counts on
    // this.
    std::vector<curve_end> ends;
    for (const kordo_face *face : model.faces)
        for (const kordo_curve *curve : face->curves)
            for (int i = 0; i < 2; i++)
                ends.push_back({curve, i});
    const auto near = [](const auto &a, const auto &b) { return length(a - b) < 1e-9; };
    // Meets each pair in both orders and each end with itself, so the merges are also called with
    // identities that are one already.
    for (const curve_end &a : ends)
        for (const curve_end &b : ends) {
            if (near(a.at().xyz, b.at().xyz))
                kordo_model_merge_xyz_vertices(model, a.curve->xyz_vertex_ids[a.i], b.curve->xyz_vertex_ids[b.i]);
            // Parameters compare only within one face. Two ends at one place in space but apart in
            // the parameter plane, as on a seam, stay two points here.
            if (a.curve->face == b.curve->face && near(a.at().uv, b.at().uv))
                kordo_face_merge_uv_points(*a.curve->face, a.curve->uv_point_ids[a.i], b.curve->uv_point_ids[b.i]);
        }
    // Needs the vertices merged first. The pair is ordered before comparing, so a curve from 3 to
    // 7 matches one from 7 to 3; an arc and its chord would match too.
    for (size_t a = 0; a < ends.size(); a += 2)
        for (size_t b = 0; b < a; b += 2)
            if (std::minmax({ends[a].vertex(), ends[a + 1].vertex()}) ==
                std::minmax({ends[b].vertex(), ends[b + 1].vertex()}))
                kordo_model_merge_xyz_edges(model, ends[b].curve->xyz_edge_id, ends[a].curve->xyz_edge_id);
}

// What a getter of the core library writes.
template <class value, class entity> value read(int (*getter)(entity *, value *), entity *of)
{
    // Stays zero or null if the getter fails without writing, as EXPECT_EQ lets the test go on.
    value v{};
    EXPECT_EQ(getter(of, &v), 0);
    return v;
}

template <class value, class entity> std::pair<value, value> read(int (*getter)(entity *, value *, value *), entity *of)
{
    std::pair<value, value> v{};
    EXPECT_EQ(getter(of, &v.first, &v.second), 0);
    return v;
}

struct built_output {
    orvel_cad *cad = nullptr;
    orvel_dcad *dcad = nullptr;

    built_output() = default;
    built_output(const built_output &) = delete;
    ~built_output() { clear(); }

    void clear()
    {
        orvel_dcad_delete(std::exchange(dcad, nullptr));
        orvel_cad_delete(std::exchange(cad, nullptr));
    }
    int build(kordo_model &model)
    {
        // Drops the result of an earlier build, so that one object can build again and again.
        clear();
        return kordo_build_output_cad(model, &cad, &dcad);
    }
    std::vector<orvel_cad_face *> faces() const
    {
        std::vector<orvel_cad_face *> all(static_cast<size_t>(read(orvel_cad_get_face_count, cad)));
        for (size_t i = 0; i < all.size(); i++)
            EXPECT_EQ(orvel_cad_get_face(cad, static_cast<int>(i) + 1, &all[i]), 0);
        return all;
    }
    std::vector<orvel_cad_edge *> edges() const // of all faces in turn
    {
        std::vector<orvel_cad_edge *> all;
        for (orvel_cad_face *face : faces())
            for (int i = 1; i <= read(orvel_cad_face_get_edge_count, face); i++) {
                // The place must exist before the getter can write to it; the pointer into the
                // vector serves for this one call, as the next push may move it.
                all.push_back(nullptr);
                EXPECT_EQ(orvel_cad_face_get_edge(face, i, &all.back()), 0);
            }
        return all;
    }
};

inline bool has_property(orvel_cad_edge *edge, int property)
{
    int32_t present = 0;
    EXPECT_EQ(orvel_cad_edge_query_property(edge, property, &present), 0);
    return present != 0;
}
