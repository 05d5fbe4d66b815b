// Pairs the boundary points of two faces that correspond to each other under a periodicity. The CAD tells which curves
// correspond; where that leaves a choice, the pairing tries one candidate after the other and steps back when two edges
// do not meet as their partners do.

#include "run/periodic_mesh.h"

#include "sizing/process.h"

namespace
{

// The local points of a face along each of its edges, from 0.
struct edge_chains {
    buffer<int> starts; // of the edges, then the end of the last one
    buffer<int> points;

    int length(int edge) const { return starts[edge + 1] - starts[edge]; }
    int point(int edge, int position) const { return points[starts[edge] + position]; }
};

// The pairing of two boundaries as far as it got. A curve that bounds a face on two sides, such as the seam of a
// cylinder, leaves a choice, which may turn out wrong at a later edge.
struct boundary_pairing {
    const dcm_face &target, &source;
    edge_chains target_chains, source_chains;
    buffer<int> candidates; // edges of the source for every edge of the target in turn
    buffer<int> starts;     // of the candidates of every edge
    buffer<int> order;      // in which the edges of the target are paired
    buffer<char> taken;     // edges of the source
    buffer<int> source_of;  // per point of the target its point of the source + 1, 0 is none
    buffer<int> target_of;  // and the other way
    buffer<int> paired;     // points of the target, in the order of their pairing

    boundary_pairing(const dcm_face &to, const dcm_face &from) : target(to), source(from) {}
    int candidate_count(int edge) const { return starts[edge + 1] - starts[edge]; }
};

// An edge of the target with the candidate that it has, and the points paired before.
struct pairing_step {
    int candidate = 0;
    int paired = 0;
};

} // namespace

static int read_chains(const dcm_face &face, edge_chains &chains)
{
    int next = 0; // the point that was numbered next
    for (const dcm_edge &edge : face.edges) {
        TRY(chains.starts.append(chains.points.count));
        const int last = edge.discretization.points.count - 1;
        for (int j = 0; j <= last; j++) {
            int point = next;
            if (j == 0 || j == last) {
                const int local = face.vertex_at(edge, j == 0 ? 0 : 1);
                if (!local)
                    return status_error;
                point = local - 1;
            }
            next += point == next;
            TRY(chains.points.append(point));
        }
    }
    TRY(chains.starts.append(chains.points.count));
    return next == face.mesh->boundary_point_count ? status_ok : status_error;
}

int periodic_mesh_partner_curve(const dcm_face &target, const dcm_face &source, int curve)
{
    orvel_cad *cad = target.model->cad;
    int32_t count = 0;
    if (orvel_cad_get_edge_id_periodicity_count(cad, curve, &count) != status_ok)
        return 0;
    for (int i = 1; i <= count; i++) {
        int32_t face = 0, partner_face = 0, partner = 0, orientation = 0;
        if (orvel_cad_get_edge_id_periodicity(cad, curve, i, &face, &partner_face, &partner, &orientation) ==
                status_ok &&
            face == target.id && partner_face == source.id)
            return partner;
    }
    return 0;
}

static int find_candidates(boundary_pairing &p)
{
    const dcm &model = *p.target.model;
    for (const dcm_edge &edge : p.target.edges) {
        TRY(p.starts.append(p.candidates.count));
        for (const int_pair &use :
             multimap_items(model.curves, periodic_mesh_partner_curve(p.target, p.source, edge.id)))
            if (use.a == p.source.index)
                TRY(p.candidates.append(use.b));
        if (p.starts.back() == p.candidates.count)
            return status_error;
    }
    return p.starts.append(p.candidates.count);
}

// Edges without a choice come first, then those that hang on edges before them, so that a wrong choice shows at once.
static int order_edges(boundary_pairing &p)
{
    buffer<char> reached; // points of the target
    buffer<int> waiting;
    TRY(reached.resize(p.target.mesh->boundary_point_count));
    const auto ends = [&](int edge) {
        const edge_chains &chains = p.target_chains;
        return int_pair{chains.point(edge, 0), chains.point(edge, chains.length(edge) - 1)};
    };
    const auto take = [&](int edge) {
        reached[ends(edge).a] = reached[ends(edge).b] = 1;
        return p.order.append(edge);
    };
    for (int edge = 0; edge < p.target.edges.count; edge++)
        TRY(p.candidate_count(edge) == 1 ? take(edge) : waiting.append(edge));
    while (!waiting.empty()) {
        int kept = 0;
        for (const int edge : waiting)
            if (reached[ends(edge).a] || reached[ends(edge).b])
                TRY(take(edge));
            else
                waiting[kept++] = edge;
        if (kept == waiting.count)
            TRY(take(waiting[--kept]));
        waiting.count = kept;
    }
    return status_ok;
}

static void unpair(boundary_pairing &p, int count)
{
    for (; p.paired.count > count; p.paired.count--) {
        int &source = p.source_of[p.paired.back()];
        p.target_of[source - 1] = 0;
        source = 0;
    }
}

// Pairs the points of two edges; false, and nothing changes, when one of them has another partner already.
static bool pair_edges(boundary_pairing &p, int target, int source)
{
    const int count = p.target_chains.length(target), before = p.paired.count;
    if (p.source_chains.length(source) != count)
        return false;
    const bool same_way = p.target.edges[target].direction == p.source.edges[source].direction;
    for (int j = 0; j < count; j++) {
        const int a = p.target_chains.point(target, j);
        const int b = p.source_chains.point(source, same_way ? j : count - 1 - j);
        if (p.source_of[a] == b + 1)
            continue;
        if (p.source_of[a] || p.target_of[b]) {
            unpair(p, before);
            return false;
        }
        p.source_of[a] = b + 1;
        p.target_of[b] = a + 1;
        p.paired.data[p.paired.count++] = a; // there is room for all of them
    }
    return true;
}

static int pair_boundaries(boundary_pairing &p)
{
    buffer<pairing_step> steps;
    TRY(steps.resize(p.order.count));
    int candidate = 0;
    for (int k = 0; k < p.order.count;) {
        const int edge = p.order[k], count = p.candidate_count(edge), before = p.paired.count;
        const int *candidates = p.candidates.data + p.starts[edge];
        while (candidate < count && (p.taken[candidates[candidate]] || !pair_edges(p, edge, candidates[candidate])))
            candidate++;
        if (candidate < count) {
            p.taken[candidates[candidate]] = 1;
            steps[k++] = {candidate, before};
            candidate = 0;
            continue;
        }
        if (k == 0)
            return status_error;
        const pairing_step &last = steps[--k];
        unpair(p, last.paired);
        p.taken[p.candidates[p.starts[p.order[k]] + last.candidate]] = 0;
        candidate = last.candidate + 1;
    }
    return status_ok;
}

int periodic_mesh_link_boundary_points(const dcm_face &target, const dcm_face &source, int_map &point_link)
{
    const int count = target.mesh->boundary_point_count;
    if (source.mesh->boundary_point_count != count || source.edges.count != target.edges.count)
        return status_error;
    boundary_pairing p(target, source);
    TRY(read_chains(target, p.target_chains));
    TRY(read_chains(source, p.source_chains));
    TRY(find_candidates(p));
    TRY(order_edges(p));
    TRY(p.taken.resize(source.edges.count));
    TRY(p.source_of.resize(count));
    TRY(p.target_of.resize(count));
    TRY(p.paired.reserve_exact(count));
    TRY(pair_boundaries(p));
    for (int k = 0; k < count; k++) {
        if (!p.target_of[k])
            return status_error;
        TRY(hash_stored(hash_set(point_link, k, p.target_of[k] - 1)));
    }
    return status_ok;
}
