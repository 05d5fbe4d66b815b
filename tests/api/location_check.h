// Checks that the mesh of a session lies on the model where the session says that it lies.
#pragma once

#include "session_on_model.h"

#include <sstream>

// Asks a session where the vertices and elements of its mesh lie on the CAD, evaluates the CAD at
// those places and compares the points with the mesh's own coordinates. The run goes through
// vertices, triangles, quadrangles and then edges, and each verdict passes through one function
// that adds a line to a shared text, returned at the end. The mesh must exist before the object is
// built, because the mesh pointer and the tolerance are taken then. Faults pile up in the object,
// so it serves for one run.
class location_check
{
  public:
    // With `across`, elements and edges that lie on no single face or edge are right, too.
    location_check(session_on_model &session, double sampling_error, bool across = false)
        : on(session), sampling(sampling_error), may_cross(across)
    {
    }

    // Empty when every vertex and every entity of the mesh answers a place on the CAD that is its own.
    std::string run()
    {
        const int vertices = on.vertex_count();
        for (int32_t i = 1; i <= vertices; i++)
            check_vertex(i);
        int32_t triangles = 0, quadrangles = 0, edges = 0;
        orvel_mesh_get_triangle_count(mesh, &triangles);
        orvel_mesh_get_quadrangle_count(mesh, &quadrangles);
        orvel_mesh_get_edge_count(mesh, &edges);
        for (int32_t i = 1; i <= triangles; i++) {
            int32_t v[3];
            uint32_t found = 0, uid = 0;
            vec2 uv[3];
            orvel_mesh_get_triangle_vertices(mesh, i, v);
            // The call must succeed and fill uid and uv before corners_fit reads them, which the
            // order of && ensures. An element without a face is right only if crossing is allowed.
            expect(orvel_veldra_get_triangle_location_on_face(on.session, i, &found, &uid, uv[0].data(), uv[1].data(),
                                                              uv[2].data()) == 0 &&
                       (found ? corners_fit(uid, 3, v, uv) : may_cross),
                   "triangle", i);
        }
        for (int32_t i = 1; i <= quadrangles; i++) {
            int32_t v[4];
            uint32_t found = 0, uid = 0;
            vec2 uv[4];
            orvel_mesh_get_quadrangle_vertices(mesh, i, v);
            expect(orvel_veldra_get_quadrilateral_location_on_face(on.session, i, &found, &uid, uv[0].data(),
                                                                   uv[1].data(), uv[2].data(), uv[3].data()) == 0 &&
                       (found ? corners_fit(uid, 4, v, uv) : may_cross),
                   "quadrangle", i);
        }
        // On a model without surfaces this loop doesn't run, as places on edges are looked up
        // through faces. Only the check of vertices on wires covers such a mesh.
        for (int32_t i = 1; i <= edges && !on.model->surfaces.empty(); i++)
            check_edge(i);
        return faults.str();
    }

  private:
    session_on_model &on;
    const double sampling; // greatest distance between the edges' points and the surface, by the size of the model
    const bool may_cross;
    std::ostringstream faults;
    orvel_mesh *mesh = on.mesh();
    // Must stay below on and mesh, since members are initialized in the order of declaration and
    // position(1) needs both. The second term allows for rounding far from the origin: with a
    // diagonal of 1 and vertex 1 at a distance of 1e7, the tolerance is 1e-9 + 1e-8.
    const double exact = 1e-9 * on.model->diagonal + 1e-15 * length(position(1));

    void expect(bool holds, const char *what, int32_t number)
    {
        // Stops adding once the text has reached 1000 characters, so a mesh that is wrong
        // throughout doesn't flood the output. The first faults are kept.
        if (!holds && faults.tellp() < 1000)
            faults << what << " " << number << " is elsewhere\n";
    }
    vec3 position(int32_t vertex) const
    {
        vec3 p;
        orvel_mesh_get_vertex_coordinates(mesh, vertex, p.data());
        return p;
    }
    vec3 on_face(uint32_t uid, const vec2 &uv) const
    {
        // If the surface isn't evaluated, NaN stays in the point and every <= on its distance is
        // false, so the place counts as wrong.
        vec3 p{NAN, NAN, NAN};
        orvel_cad_face *face = nullptr;
        // For faces the uid serves directly as the number in the CAD, while edges are searched for
        // by uid in lies_on_edge.
        orvel_cad_get_face(on.model->cad, static_cast<int32_t>(uid), &face);
        orvel_cad_face_surface(face, uv.data(), p.data(), nullptr, nullptr, nullptr, nullptr, nullptr);
        return p;
    }

    void check_vertex(int32_t vertex)
    {
        const vec3 p = position(vertex);
        uint32_t faces = 0, edges = 0, wires = 0, uid = 0, flag = 0;
        orvel_veldra_get_vertex_location_on_face_count(on.session, vertex, &faces);
        orvel_veldra_get_vertex_location_on_edge_count(on.session, vertex, &edges);
        orvel_veldra_get_vertex_location_on_wire_count(on.session, vertex, &wires);
        // A place on an edge alone isn't enough: the vertex needs a face or a wire too.
        expect(faces + wires > 0, "vertex", vertex);
        for (int32_t i = 1; i <= static_cast<int32_t>(faces); i++) {
            vec2 uv;
            // Vertices on edges may be off the surface by the sampling error, others only by
            // exact. With sampling 0.001 and a diagonal of 10, that is 0.01 more.
            expect(orvel_veldra_get_vertex_location_on_face(on.session, vertex, i, &uid, uv.data(), &flag) == 0 &&
                       length(on_face(uid, uv) - p) <= (edges ? sampling * on.model->diagonal : 0) + exact,
                   "vertex on a face", vertex);
        }
        for (int32_t i = 1; i <= static_cast<int32_t>(edges); i++) {
            double t = 0;
            expect(orvel_veldra_get_vertex_location_on_edge(on.session, vertex, i, &uid, &t, &flag) == 0 &&
                       lies_on_edge(uid, t, p),
                   "vertex on an edge", vertex);
        }
        for (int32_t i = 1; i <= static_cast<int32_t>(wires); i++) {
            double t = 0;
            vec3 q;
            orvel_cad_wire *wire = nullptr;
            orvel_cad_get_wire(on.model->cad, 1, &wire);
            expect(orvel_veldra_get_vertex_location_on_wire(on.session, vertex, i, &uid, &t, &flag) == 0 &&
                       orvel_cad_wire_curve(wire, t, q.data(), nullptr, nullptr) == 0 && length(q - p) <= exact,
                   "vertex on a wire", vertex);
        }
    }

    // Edges of one curve share their uid: one of them must be there.
    bool lies_on_edge(uint32_t uid, double t, const vec3 &p) const
    {
        // Searches the edges of every face and accepts the first with this uid whose point at t is
        // p. One with the same uid but another point is passed over, and false means that none
        // fitted.
        for (int32_t f = 1; f <= static_cast<int32_t>(on.model->surfaces.size()); f++) {
            orvel_cad_face *face = nullptr;
            int32_t count = 0;
            orvel_cad_get_face(on.model->cad, f, &face);
            orvel_cad_face_get_edge_count(face, &count);
            for (int32_t e = 1; e <= count; e++) {
                orvel_cad_edge *edge = nullptr;
                uint32_t own = 0;
                vec3 q;
                orvel_cad_face_get_edge(face, e, &edge);
                orvel_cad_edge_get_uid(edge, &own);
                if (own == uid && orvel_cad_edge_curve3d(edge, t, q.data()) == 0 && length(q - p) <= exact)
                    return true;
            }
        }
        return false;
    }

    bool corners_fit(uint32_t uid, int count, const int32_t *vertices, const vec2 *uv) const
    {
        bool fit = true;
        for (int k = 0; k < count; k++) {
            double nearest = INFINITY; // the corners may come in another order
            // Takes the distance to the closest corner. With nearest as the first argument,
            // std::min ignores a NaN, so a place that can't be evaluated stays at infinity and
            // fails.
            for (int l = 0; l < count; l++)
                nearest = std::min(nearest, length(on_face(uid, uv[k]) - position(vertices[l])));
            fit &= nearest <= sampling * on.model->diagonal + exact;
        }
        return fit;
    }

    void check_edge(int32_t edge)
    {
        int32_t v[2];
        uint32_t count = 0;
        orvel_mesh_get_edge_vertices(mesh, edge, v);
        orvel_veldra_get_edge_location_on_edge_count(on.session, edge, &count);
        // Holds with may_cross too: an edge of the mesh needs at least one answer, even if that
        // answer finds no CAD edge.
        expect(count > 0, "edge", edge);
        for (int32_t i = 1; i <= static_cast<int32_t>(count); i++) {
            // The starting values are the unfavourable ones: if the call leaves them alone, the
            // edge passes only when crossing is allowed.
            uint32_t uid = 0, patch = 1, found = 0;
            orvel_cad_edge *original = nullptr, *meshed = nullptr;
            double t[2];
            vec3 p[2];
            const int status = orvel_veldra_get_edge_location_on_edge_extended(on.session, edge, i, &uid, &original,
                                                                               &meshed, &patch, &found, &t[0], &t[1]);
            for (int k = 0; k < 2 && status == 0 && found; k++)
                orvel_cad_edge_curve3d(original, t[k], p[k].data());
            // Unlike corners_fit, this depends on order: t[0] must lead to the first vertex and
            // t[1] to the second. Swapped parameters are a fault.
            const bool fits = length(p[0] - position(v[0])) <= exact && length(p[1] - position(v[1])) <= exact;
            // Found with patch 0, the ends must fit. Found with another patch, they must fit and
            // crossing must be allowed. Not found, crossing alone decides.
            expect(status == 0 && (found ? fits && (patch == 0 || may_cross) : may_cross), "edge", edge);
        }
    }
};

// Returns an empty text on success, so a test can compare it with "". The default sampling of 0
// leaves only the rounding tolerance, which suits models whose edge points lie exactly on the
// surfaces. Crossing stays forbidden here; a caller that allows it builds the class itself.
inline std::string check_locations(session_on_model &on, double sampling = 0)
{
    return location_check(on, sampling).run();
}
