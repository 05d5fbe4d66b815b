// Test faces whose boundary consists of curves, as full quadrangles and boundary layers need it.
#pragma once

#include "patch_face.h"

#include "sizing/dcm.h"

#include <set>

// Hands a face over and numbers its curves from 1: a loop is cut at its corners.
inline int set_face_of_curves(patch_mesher *mesher, test_face &face)
{
    TRY(set_face(mesher, face));
    int edge = 0, curve = 0;
    for (const test_loop &loop : face.loops) {
        const size_t n = loop.points.size();
        curve++;
        for (size_t i = 0; i < n - !loop.closed; i++) {
            const vec2 &at = loop.points[i];
            const vec2 before = at - loop.points[(i + n - 1) % n], after = loop.points[(i + 1) % n] - at;
            if (i > 0 && dot(before, after) < 0.3 * length(before) * length(after))
                curve++;
            patch_mesher_edge &e = mesher->boundary->edges[++edge];
            e.reference = e.second_reference = curve;
        }
    }
    return status_ok;
}

// A straight line of n edges inside a face.
inline test_loop inner_line(const vec2 &from, const vec2 &to, int n)
{
    test_loop loop{{}, mesh2d_kind_internal, false};
    add_side(loop, from, to, n);
    loop.points.push_back(to);
    return loop;
}

// A real triangle or quadrangle of the result.
struct result_element {
    int count, vertices[4], kind;
};
inline std::vector<result_element> face_elements(const patch_mesher &mesher)
{
    std::vector<result_element> elements;
    for (int i = 1; i <= mesher.result->element_count; i++) {
        result_element e;
        EXPECT_EQ(patch_mesher_get_element(&mesher, i, e.count, e.vertices, e.kind), 0);
        if (e.kind != static_cast<int>(patch_region_outside))
            elements.push_back(e);
    }
    return elements;
}

// Elements with a corner of more than a half turn in the parameter plane.
inline int count_concave(const patch_mesher &mesher)
{
    int concave = 0;
    const auto &points = mesher.result->vertices;
    for (const result_element &e : face_elements(mesher)) {
        bool is_concave = false;
        for (int i = 0; i < e.count; i++)
            is_concave |= signed_area(points[e.vertices[i]].uv, points[e.vertices[(i + 1) % e.count]].uv,
                                      points[e.vertices[(i + 2) % e.count]].uv) < -1e-9;
        concave += is_concave;
    }
    return concave;
}
