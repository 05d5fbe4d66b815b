// What the best combination found, made true: faces are associated by their edges, curves are cut at points that only
// the other side had, and the pairs enter their classes. Nothing is entered before everything else has succeeded.
#include "kordo/periodicity/classes.h"
#include "kordo/periodicity/cuts.h"
#include "kordo/periodicity/recovery.h"
#include "kordo/periodicity/transformations.h"

using answer = kordo_recovery_answer;

static kordo_edges_bis_record &record_of(const kordo_periodicity_recovery &recovery, const kordo_piece &piece)
{
    return *recovery.sides[piece.side].edges_bis[piece.record];
}

// Marks the points that the combination uses; false when it leaves out the end of a curve.
static bool mark_used_points(kordo_periodicity_recovery &recovery)
{
    for (const kordo_piece_match &match : recovery.best_history)
        for (const kordo_piece &piece : match.pieces)
            for (const int position : piece.positions)
                record_of(recovery, piece).handled[position] = 1;
    for (const kordo_recovery_side &side : recovery.sides)
        for (const kordo_edges_bis_record *record : side.edges_bis)
            if (!record->handled[0] || !record->handled.back())
                return false;
    return true;
}

// ---- Faces ----

namespace
{

// Which face of the other side belongs to a face, from either side.
struct face_association {
    int_map partners[2];

    int make(int count)
    {
        TRY(hash_resize(partners[0], std::max(count, 1), count));
        return hash_resize(partners[1], std::max(count, 1), count);
    }
    int count() const { return partners[0].count(); }
    int partner(int side, int face) const
    {
        int found = 0;
        int_map_get(partners[side], face, found);
        return found;
    }
    // The first pair that is found for a face stays.
    int add(int a, int b)
    {
        TRY(hash_stored(hash_insert(partners[0], a, b)));
        return hash_stored(hash_insert(partners[1], b, a));
    }
};

} // namespace

// The only face of a set that has no partner, 0 for none or several; -1 when a partner is not in the other set.
static int missing_face(const face_association &known, int side, const int_set &faces, const int_set &others)
{
    int missing = 0, count = 0;
    for (int i = 1; i <= faces.count(); i++) {
        const int face = faces.key(i), partner = known.partner(side, face);
        if (partner != 0 && !hash_find(others, partner))
            return -1;
        if (partner == 0) {
            missing = face;
            count++;
        }
    }
    return count == 1 ? missing : 0;
}

// Two edges correspond, and so do their faces: when but one face at each has no partner yet, these two are a pair. 1
// with the pair, 0 when that can't be told, -1 when the faces at the edges contradict what is known.
static int kordo_periodicity_face_pairs_from_points(const face_association &known, const int_set &faces,
                                                    const int_set &others, int_pair &pair)
{
    pair = {missing_face(known, 0, faces, others), missing_face(known, 1, others, faces)};
    return pair.a < 0 || pair.b < 0 ? -1 : pair.a > 0 && pair.b > 0 ? 1 : 0;
}

template <class key> static int count_up(hash_table<key, int> &counts, const key &of)
{
    const int entry = hash_insert(counts, of, 0);
    TRY(hash_stored(entry));
    counts.value(entry)++;
    return status_ok;
}

// Associates every face with the one that lies at the images of all its edges, where there is but one.
static int associate_by_edges(const kordo_periodicity_recovery &recovery, face_association &known)
{
    const int pieces = std::max(recovery.best_history.count, 1);
    int_map edges;           // of each face
    ordered_pair_map shared; // of these, how many have the other face at their images
    int_map partners;        // 0 where there are several
    TRY(hash_resize(edges, pieces, pieces));
    TRY(hash_resize(shared, 2 * pieces, 2 * pieces));
    TRY(hash_resize(partners, pieces, pieces));
    for (const kordo_piece_match &match : recovery.best_history) {
        const int_set &faces = record_of(recovery, match.pieces[0]).face_ids,
                      &others = record_of(recovery, match.pieces[1]).face_ids;
        for (int i = 1; i <= faces.count(); i++) {
            TRY(count_up(edges, faces.key(i)));
            for (int k = 1; k <= others.count(); k++)
                TRY(count_up(shared, {faces.key(i), others.key(k)}));
        }
    }
    for (int i = 1; i <= shared.count(); i++) {
        const auto [face, other] = shared.key(i);
        if (shared.value(i) == edges.value(hash_find(edges, face)))
            TRY(hash_stored(hash_set(partners, face, hash_find(partners, face) ? 0 : other)));
    }
    for (int i = 1; i <= partners.count(); i++)
        if (partners.value(i))
            TRY(known.add(partners.key(i), partners.value(i)));
    return status_ok;
}

// Those that share their edges with others follow from their neighbours. False when some can't be associated.
static int associate_faces(const kordo_recovery_job &job, face_association &known, bool &complete)
{
    const kordo_periodicity_recovery &recovery = job.recovery();
    const int wanted = std::min(recovery.sides[0].face_ids.count(), recovery.sides[1].face_ids.count());
    complete = false;
    TRY(known.make(wanted));
    kordo_trace(job.model, 100, "passe 1\n");
    TRY(associate_by_edges(recovery, known));
    for (int before = -1, pass = 2; before < known.count(); pass++) {
        before = known.count();
        if (before < wanted)
            kordo_trace(job.model, 100, "passe %ld\n", pass);
        for (const kordo_piece_match &match : recovery.best_history) {
            int_pair pair;
            const int found =
                kordo_periodicity_face_pairs_from_points(known, record_of(recovery, match.pieces[0]).face_ids,
                                                         record_of(recovery, match.pieces[1]).face_ids, pair);
            if (found < 0)
                return status_ok;
            if (found > 0)
                TRY(known.add(pair.a, pair.b));
        }
    }
    complete = known.count() == wanted;
    return status_ok;
}

// ---- Cuts ----

// Whether an edge belongs to another record than the one for which it is cut.
static bool is_known_elsewhere(const kordo_periodicity_recovery &recovery, int edge, const kordo_edges_bis_record &own)
{
    for (const kordo_recovery_side &side : recovery.sides)
        if (const int record = kordo_edges_bis_find(side, edge); record >= 0 && side.edges_bis[record] != &own)
            return true;
    return false;
}

static int cut_record(const kordo_recovery_job &job, const kordo_edges_bis_record &record, answer &result)
{
    const kordo_periodicity_recovery &recovery = job.recovery();
    const int edge = kordo_curve_xyz_edge(*record.curve).id;
    buffer<int> cut_edges;
    for (int i = 1; i + 1 < record.points.count && result != answer::refused; i++) {
        if (!record.handled[i])
            continue;
        const vec3 p = recovery.trial_points[record.points[i] - 1].xyz;
        const int piece = kordo_periodic_piece(job.model, edge, p);
        const kordo_curve &curve = *kordo_periodic_curve(job.model, piece);
        if (!kordo_curve_can_split_at(curve, kordo_nearest_place(curve, p))) {
            if (result == answer::search_again)
                continue; // it was cut there for another edge
            kordo_trace(job.model, 5, "Can't split curve %ld\n", curve.xyz_edge_id);
            result = answer::refused; // the other side has two points where this one has room for one
            break;
        }
        bool done = false;
        cut_edges.clear();
        TRY(kordo_cut_periodic_edges(job.model, piece, p, cut_edges, done));
        if (!done)
            result = answer::refused;
        else if (std::any_of(cut_edges.begin(), cut_edges.end(),
                             [&](int cut) { return is_known_elsewhere(recovery, cut, record); }))
            result = answer::search_again;
    }
    return status_ok;
}

static int cut_records(const kordo_recovery_job &job, answer &result)
{
    for (const kordo_recovery_side &side : job.recovery().sides)
        for (const kordo_edges_bis_record *record : side.edges_bis)
            TRY(cut_record(job, *record, result));
    return status_ok;
}

// ---- Pairs ----

namespace
{

// Two points inside a piece, by which its stretch is found again when its curve has been cut.
struct piece_marks {
    vec3 first, second;
    bool is_point = false;
};

struct marked_match {
    piece_marks marks[2];
};

// A piece as an edge of its own.
struct found_edge {
    int id = 0;
    int direction = 1; // of its curve along the piece
};

} // namespace

static int mark_piece(const kordo_periodicity_recovery &recovery, const kordo_piece &piece, buffer<vec3> &points,
                      piece_marks &marks)
{
    double whole = 0, passed = 0;
    TRY(kordo_piece_points(recovery, piece, points));
    for (int i = 1; i < points.count; i++)
        whole += length(points[i] - points[i - 1]);
    marks = {points[0], points[0], !(whole > 0)};
    for (int i = 1; i < points.count; i++) {
        const vec3 step = points[i] - points[i - 1];
        const double size = length(step);
        const auto mark = [&](double part, vec3 &at) {
            if (const double rest = part * whole - passed; rest >= 0 && rest < size)
                at = points[i - 1] + rest / size * step;
        };
        mark(1.0 / 3, marks.first);
        mark(2.0 / 3, marks.second);
        passed += size;
    }
    return status_ok;
}

static int mark_pieces(const kordo_periodicity_recovery &recovery, buffer<marked_match> &marked)
{
    buffer<vec3> points;
    TRY(marked.resize(recovery.best_history.count));
    for (int i = 0; i < marked.count; i++)
        for (int side = 0; side < 2; side++)
            TRY(mark_piece(recovery, recovery.best_history[i].pieces[side], points, marked[i].marks[side]));
    return status_ok;
}

static found_edge find_edge(const kordo_recovery_job &job, const kordo_piece &piece, const piece_marks &marks)
{
    const kordo_edges_bis_record &record = record_of(job.recovery(), piece);
    const auto [low, high] = std::minmax(piece.positions[0], piece.positions[1]);
    found_edge found{record.curve->xyz_edge_id, piece.positions[0] < piece.positions[1] ? 1 : -1};
    if (!marks.is_point) {
        const int whole = kordo_curve_xyz_edge(*record.curve).id;
        const kordo_curve &curve =
            *kordo_periodic_curve(job.model, kordo_periodic_piece(job.model, whole, marks.first));
        const kordo_place a = kordo_nearest_place(curve, marks.first), b = kordo_nearest_place(curve, marks.second);
        found = {curve.xyz_edge_id, a.segment < b.segment || (a.segment == b.segment && a.t <= b.t) ? 1 : -1};
    }
    kordo_trace(job.model, 100, "debug : add machin : (%ld, %ld, %ld) -> %ld\n", record.number, low, high, found.id);
    return found;
}

// Whether two poles run the same way round, 1 or -1. All their points are one: only what lies beside them tells.
static int compare_poles(const kordo_recovery_job &job, const kordo_curve *const (&poles)[2], int &direction)
{
    vec3 beside[2][2], image;
    for (int side = 0; side < 2; side++)
        for (int k = 0; k < 2; k++) {
            const kordo_curve &pole = *poles[side];
            const kordo_box<vec2> &box = pole.face->uv_box;
            const vec2 start = kordo_curve_end(pole, kordo_first_end).uv;
            const vec2 way = kordo_curve_end(pole, kordo_last_end).uv - start;
            const int across = std::fabs(way.x) > std::fabs(way.y) ? 1 : 0;
            vec2 uv = start + (k + 1) / 3.0 * way;
            uv[across] = 0.5 * (uv[across] + 0.5 * (box.low[across] + box.high[across]));
            TRY(surface_point(pole.face->cad_face, uv, beside[side][k]));
        }
    TRY(kordo_point_map_apply(job.spec.forward, beside[0][0], image));
    direction = length(image - beside[1][0]) <= length(image - beside[1][1]) ? 1 : -1;
    return status_ok;
}

static int link_edges(const kordo_recovery_job &job, const kordo_piece_match &match, const marked_match &marked,
                      const face_association &faces)
{
    const found_edge a = find_edge(job, match.pieces[0], marked.marks[0]);
    const found_edge b = find_edge(job, match.pieces[1], marked.marks[1]);
    const kordo_curve *const curves[2] = {record_of(job.recovery(), match.pieces[0]).curve,
                                          record_of(job.recovery(), match.pieces[1]).curve};
    int direction = a.direction * b.direction;
    if (curves[0]->flags & curves[1]->flags & kordo_curve_degenerated)
        TRY(compare_poles(job, curves, direction));
    const auto link = [&](int face, int partner) {
        return kordo_edge_class_add_pair(job.model, a.id, face, b.id, partner, job.spec.forward, direction, true);
    };
    if (!job.of_faces)
        return link(0, 0);
    const int_set &at_edge = record_of(job.recovery(), match.pieces[0]).face_ids;
    for (int i = 1; i <= at_edge.count(); i++) {
        const int partner = faces.partner(0, at_edge.key(i));
        if (partner == 0) {
            kordo_trace(job.model, 5, "not linked face\n");
            return status_error;
        }
        TRY(link(at_edge.key(i), partner));
    }
    return status_ok;
}

// Faces come last: the mesher can't do with a pair of them that lacks a pair of edges.
static int kordo_periodicity_link_faces(const kordo_recovery_job &job, const buffer<marked_match> &marked,
                                        const face_association &faces)
{
    const buffer<kordo_piece_match> &history = job.recovery().best_history;
    for (int i = 0; i < history.count; i++)
        TRY(link_edges(job, history[i], marked[i], faces));
    for (int i = 1; i <= faces.count(); i++)
        TRY(kordo_face_class_add_pair(job.model, faces.partners[0].key(i), faces.partners[0].value(i),
                                      job.spec.forward));
    return status_ok;
}

// ---- The history ----

int kordo_periodicity_read_history(const kordo_recovery_job &job, answer &result)
{
    kordo_periodicity_recovery &recovery = job.recovery();
    kordo_trace(job.model, 100, "Read history phase 1 : write used_point\n");
    result = answer::refused;
    if (!mark_used_points(recovery))
        return status_ok;

    face_association faces;
    if (job.of_faces) {
        bool complete = false;
        kordo_trace(job.model, 100, "Read history phase 2 : find face associations\n");
        TRY(associate_faces(job, faces, complete));
        if (!complete) {
            kordo_trace(job.model, 5, "Unable to recover the face association. Keep meshing without periodicity\n");
            return status_ok;
        }
    }

    buffer<marked_match> marked;
    TRY(mark_pieces(recovery, marked));
    kordo_trace(job.model, 100, "Read history phase 2 : try to split edges\n");
    result = answer::matched;
    TRY(cut_records(job, result));
    if (result != answer::matched)
        return status_ok;
    const int status = kordo_periodicity_link_faces(job, marked, faces);
    if (status != status_ok)
        kordo_trace(job.model, 0, "Periodicity failure, cannot stock the periodicity information\n");
    return status;
}
