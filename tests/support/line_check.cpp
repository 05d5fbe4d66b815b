/*
 * Walks the segment chains of all face edges and wires, collects every broken rule as a line of
 * text, and prepares size fields for tests that cut the edges anew. A check sets the place it is
 * at, follows each chain from its first segment, and from every segment looks at its pair and its
 * twins. Faces own tables of segments and pairs that wires lack, so those rules apply to face
 * edges alone. The size fields are running counts of segments along the length, stored on the edge
 * itself.
 */
#include "support/line_check.h"

#include <set>
#include <sstream>

namespace
{

// Collects faults instead of stopping at the first. The caller sets `where` before each check, as
// every line of text starts with it.
struct checker {
    const line_mesher &mesher;
    std::ostringstream faults;
    std::string where;

    void expect(bool holds, const char *what)
    {
        if (!holds)
            faults << where << ": " << what << '\n';
    }

    // The chain of an edge runs from end to end of its curve without a gap.
    void check_edge(const line_mesh_edge &edge, std::set<const line_mesh_segment *> &seen)
    {
        // The tolerance grows with the edge, and the comparisons include equality, so an edge of
        // length zero passes when its numbers agree exactly.
        const double length = edge.length(), close = 1e-9 * length;
        int count = 0;
        const line_mesh_segment *previous = nullptr;
        for (const line_mesh_segment *s = edge.first; s; previous = s, s = s->next, count++) {
            // The set is shared by all edges of a face, so it finds a segment in two chains as
            // well as a chain that bites its tail. The walk must end here, as such a loop has no
            // last segment.
            if (!seen.insert(s).second) {
                expect(false, "segment met twice");
                return;
            }
            const line_mesh_vertex &a = line_segment_vertex(*s, 0), &b = line_segment_vertex(*s, 1);
            expect(s->edge == &edge, "segment of another edge");
            expect(!(s->flags & line_segment_removed), "removed segment in the chain");
            expect(!((a.flags | b.flags) & line_vertex_removed), "removed vertex in the chain");
            expect(s->previous == previous, "back link");
            expect(!previous || previous->vertices[1] == s->vertices[0], "gap between neighbours");
            expect(previous || std::abs(a.abscissa) <= close, "start is not the edge's");
            expect(s->next || std::abs(b.abscissa - length) <= close, "end is not the edge's");
            expect(std::abs(b.abscissa - a.abscissa - s->length) <= close, "length");
            // Supports are the indices of lengths along the curve, and a segment spans at least
            // one interval between them.
            expect(s->first_support >= 0 && s->first_support < s->last_support &&
                       s->last_support < edge.support_length.count,
                   "support range");
            expect(edge.support_length[s->first_support] <= a.abscissa + close &&
                       edge.support_length[s->last_support] >= b.abscissa - close,
                   "support range does not cover the segment");
            // Neighbours may share the one interval in which they meet. With supports at 0, 1, 2
            // and 3, a segment from 0 to 1.5 has the range 0 to 2, and the next may start at 1 but
            // not at 0.
            expect(!previous || previous->last_support - 1 <= s->first_support, "support ranges overlap");
            if (edge.face) {
                expect(s->index < edge.face->segments.count && edge.face->segments[s->index] == s, "index");
                expect(a.face_point >= 1 && a.face_point <= edge.face->point_counter, "face point number");
                check_pair(*s);
            }
            check_twins(*s);
        }
        // A chain of n segments has n + 1 points, with both ends counted.
        expect(count + 1 == edge.point_count, "point count");
    }

    void check_pair(const line_mesh_segment &s)
    {
        // Number 0 means that the segment has no pair.
        if (!s.pair)
            return;
        const line_mesh_pair &pair = s.edge->face->pairs[s.pair];
        expect(pair.first == &s || pair.second == &s, "pair without the segment");
        // A pair is two neighbours in chain order, or one segment that fills both places.
        expect(pair.first == pair.second || pair.first->next == pair.second, "pair of strangers");
    }

    // Twins are one chain and one group, and cover the same stretch of the curve between the same points.
    void check_twins(const line_mesh_segment &s)
    {
        int count = 0;
        bool found = false;
        // The bound ends the walk on a circular chain. With a twin count of 2 it stops after three
        // steps, and the count of 3 is then reported.
        for (const line_mesh_segment *t = s.first_twin; t && count <= s.twin_count; t = t->next_twin, count++) {
            found |= t == &s;
            expect(t->first_twin == s.first_twin && t->twin_count == s.twin_count, "twins of different chains");
            expect(t->group == s.group, "twins of different groups");
            expect(!(t->flags & line_segment_removed), "removed twin");
            // Twins of opposite orientation are compared end to start, with shares counted from
            // the other side: a start at 0.25 fits an end at 0.75, as 1 - 0.75 = 0.25.
            const bool same = t->orientation == s.orientation;
            const double length = s.edge->length(), other_length = t->edge->length();
            for (int end = 0; end < 2; end++) {
                const line_mesh_vertex &mine = line_segment_vertex(s, end);
                const line_mesh_vertex &other = line_segment_vertex(*t, same ? end : 1 - end);
                const double share = other_length > 0 ? other.abscissa / other_length : 0;
                if (length > 0 && other_length > 0)
                    expect(std::abs(mine.abscissa / length - (same ? share : 1 - share)) < 1e-9,
                           "twins cover different stretches");
                // Point numbers and places in space are compared only when both edges come from
                // the same source curve.
                if (t->edge->source->id == s.edge->source->id) {
                    expect(mine.point == other.point, "twins between different points");
                    expect(::length(mine.xyz - other.xyz) <= 1e-3 * mesher.model->size, "twins apart in space");
                }
            }
        }
        // The segment must be in its own chain, so one without partners has itself as first twin
        // and a count of 1.
        expect(found && count == s.twin_count, "twin count");
        // Groups count from 1 and the table from 0; the entry may be any segment of the group.
        if (s.edge->face)
            expect(s.group >= 1 && s.group <= mesher.groups.count && mesher.groups[s.group - 1]->group == s.group,
                   "group table");
    }
};

} // namespace

std::string check_line_meshes(const line_mesher &mesher)
{
    checker c{mesher, {}, {}};
    for (int f = 0; f < mesher.faces.count; f++) {
        const line_mesh_face &face = mesher.faces[f];
        std::set<const line_mesh_segment *> seen;
        for (int e = 0; e < face.edges.count; e++) {
            c.where = "face " + std::to_string(f) + " edge " + std::to_string(e);
            c.check_edge(face.edges[e], seen);
        }
        c.where = "face " + std::to_string(f);
        // The other way round from the walk: what the table lists must be reached by a chain,
        // unless it is marked as removed.
        for (const line_mesh_segment *segment : face.segments)
            c.expect((segment->flags & line_segment_removed) || seen.count(segment), "segment in no chain");
    }
    for (int w = 0; w < mesher.wires.count; w++) {
        std::set<const line_mesh_segment *> seen;
        c.where = "wire " + std::to_string(w);
        c.check_edge(mesher.wires[w], seen);
    }
    return c.faults.str();
}

// Integrates 1 / size along the edge by the trapezoidal rule, which gives the number of segments
// up to each sample. A length of 2 with size 0.5 everywhere ends at a count of 4.
static void set_backmap(line_mesh_edge &edge, const std::function<double(const line_mesh_edge &, double)> &size)
{
    constexpr int samples = 1000;
    double count = 0, last = 1 / size(edge, 0);
    // The scale is applied here, so sizes and stored abscissae are in scaled units, unlike the
    // abscissae of the vertices.
    const double length = edge.length() * edge.scale;
    for (int i = 0; i <= samples; i++) {
        const double share = i / static_cast<double>(samples), density = 1 / size(edge, share);
        if (i > 0)
            count += 0.5 * (last + density) * length / samples;
        last = density;
        if (edge.backmap_counts.resize(samples + 1) || edge.backmap_abscissae.resize(samples + 1))
            return;
        edge.backmap_abscissae[i] = share * length;
        edge.backmap_counts[i] = count;
    }
}

void set_backmaps(line_mesher &mesher, const std::function<double(const line_mesh_edge &, double)> &size)
{
    for (line_mesh_face &face : mesher.faces) {
        for (line_mesh_edge &edge : face.edges) {
            edge.flags |= line_edge_rediscretise;
            // Every edge is marked, but among twins only the one whose first segment leads the
            // twin chain gets a size field. Each face edge needs at least one segment, as `first`
            // is read untested.
            if (edge.first->first_twin == edge.first)
                set_backmap(edge, size);
        }
    }
    for (line_mesh_wire &wire : mesher.wires) {
        wire.flags |= line_edge_rediscretise;
        set_backmap(wire, size);
    }
}

void set_backmaps(line_mesher &mesher, double size)
{
    set_backmaps(mesher, [size](const line_mesh_edge &, double) { return size; });
}

int segment_count(const line_mesh_edge &edge)
{
    int count = 0;
    for (const line_mesh_segment *segment = edge.first; segment; segment = segment->next)
        count++;
    return count;
}
