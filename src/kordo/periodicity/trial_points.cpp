// Trial points: the ends of the curves of both sides, and where their images fall on the other side. An image at an end
// is that end; one inside a curve is a new point, at which that curve may be cut.
#include "kordo/periodicity/recovery.h"
#include "kordo/periodicity/transformations.h"

// ---- Ends ----

static int add_end(const kordo_recovery_job &job, int side, const kordo_edges_bis_record &record, int end, int &number)
{
    kordo_periodicity_recovery &recovery = job.recovery();
    int_map &known = recovery.sides[side].vertex_points;
    const kordo_curve &curve = *record.curve;
    const int vertex = kordo_curve_vertex(curve, end).id;
    if (int_map_get(known, vertex, number))
        return status_ok;
    const curve_sample &sample = kordo_curve_end(curve, end);
    kordo_trial_point point;
    point.kind = kordo_trial_curve_end;
    point.vertex = vertex;
    point.curve = record.curve;
    point.segment = end == kordo_first_end ? curve.first_sample : curve.last_sample;
    point.uv = sample.uv;
    point.xyz = sample.xyz;
    point.side = side;
    number = recovery.trial_points.count + 1;
    TRY(recovery.trial_points.append(point));
    return hash_stored(hash_set(known, vertex, number));
}

static int kordo_trial_points_add_side(const kordo_recovery_job &job, int side)
{
    kordo_recovery_side &at = job.recovery().sides[side];
    const int ends = 2 * at.edges_bis.count() + 1;
    TRY(hash_resize(at.vertex_points, ends, ends));
    for (kordo_edges_bis_record *record : at.edges_bis)
        for (const int end : {kordo_first_end, kordo_last_end}) {
            int number = 0;
            TRY(add_end(job, side, *record, end, number));
            TRY(record->points.append(number));
        }
    return status_ok;
}

// Puts a point inside a curve into the list of its record, which runs along the curve.
static int kordo_edges_bis_insert_point(const buffer<kordo_trial_point> &points, kordo_edges_bis_record &record,
                                        int number)
{
    const kordo_trial_point &point = points[number - 1];
    const auto is_behind = [&](int other) {
        const kordo_trial_point &p = points[other - 1];
        return p.segment > point.segment || (p.segment == point.segment && p.t >= point.t);
    };
    int_vector &list = record.points;
    TRY(list.append(list.back()));
    int place = list.count - 2;
    while (place > 1 && is_behind(list[place - 1])) {
        list[place] = list[place - 1];
        place--;
    }
    list[place] = number;
    return status_ok;
}

// ---- The grids in which images are sought ----

static int kordo_trial_points_grid_build(const kordo_recovery_job &job, int side)
{
    constexpr double margins[2] = {0.2, 0.1}; // of the diagonal; flat sides get some depth
    kordo_periodicity_recovery &recovery = job.recovery();
    kordo_recovery_side &at = recovery.sides[side];
    const vec3 extents = job.spec.boxes[side].extents(), widening = margins[side] * length(extents) * vec3{1, 1, 1};
    const vec3 low = job.spec.boxes[side].low - widening, high = job.spec.boxes[side].high + widening;
    int items = 2 * at.edges_bis.count();
    for (const kordo_edges_bis_record *record : at.edges_bis)
        items += record->curve->last_sample - record->curve->first_sample;
    if (items == 0)
        return status_ok;
    at.grid = grid3d_new(low, high, items, items);
    if (!at.grid)
        return status_no_memory;
    TRY(at.segments.reserve(items));
    for (int r = 0; r < at.edges_bis.count(); r++) {
        const kordo_curve &curve = *at.edges_bis[r]->curve;
        for (int i = curve.first_sample; i < curve.last_sample; i++) {
            kordo_box<vec3> box;
            box.add(curve.samples[i].xyz);
            box.add(curve.samples[i + 1].xyz);
            TRY(at.segments.append({r, i}));
            TRY(grid3d_insert_box(*at.grid, box.low, box.high, at.segments.count));
        }
    }
    for (int i = 0; i < recovery.trial_points.count; i++)
        if (const kordo_trial_point &point = recovery.trial_points[i]; point.side == side)
            TRY(grid3d_insert_box(*at.grid, point.xyz, point.xyz, -(i + 1)));
    return status_ok;
}

static int kordo_trial_point_distance_cb(const vec3 &p, int item, double &distance, void *data)
{
    const auto &recovery = *static_cast<const kordo_periodicity_recovery *>(data);
    distance = item < 0 ? length(recovery.trial_points[-item - 1].xyz - p) : INFINITY;
    return status_ok;
}

static int kordo_edges_bis_distance_cb(const vec3 &p, int item, double &distance, void *data)
{
    const auto &side = *static_cast<const kordo_recovery_side *>(data);
    distance = INFINITY;
    if (item > 0) {
        const int_pair &segment = side.segments[item - 1];
        const buffer<curve_sample> &samples = side.edges_bis[segment.a]->curve->samples;
        double t = 0;
        distance = std::sqrt(point_segment_dist2(p, samples[segment.b].xyz, samples[segment.b + 1].xyz, t));
    }
    return status_ok;
}

// What lies nearest to the image of a point on the other side.
struct nearest_items {
    int point = 0; // number, 0 for none
    double to_point = INFINITY;
    int record = -1;
    double to_curve = INFINITY; // not to its chords
};

// Finds the nearest end and the nearest curve.
static int kordo_nearest_trial_point(kordo_periodicity_recovery &recovery, int side, const vec3 &image,
                                     nearest_items &nearest)
{
    kordo_recovery_side &at = recovery.sides[side];
    int found = 0, item = 0;
    if (!at.grid)
        return status_ok;
    TRY(grid3d_find_nearest(*at.grid, image, -1, found, item, nearest.to_point, kordo_trial_point_distance_cb,
                            &recovery));
    nearest.point = found ? -item : 0;
    TRY(grid3d_find_nearest(*at.grid, image, -1, found, item, nearest.to_curve, kordo_edges_bis_distance_cb, &at));
    if (found) {
        const int_pair &segment = at.segments[item - 1];
        const kordo_curve &curve = *at.edges_bis[segment.a]->curve;
        nearest.record = segment.a;
        nearest.to_curve -= polyline_arc_height([&curve](int k) { return curve.samples[k].xyz; }, curve.first_sample,
                                                curve.last_sample, segment.b, image);
    }
    return status_ok;
}

// ---- Images ----

bool kordo_curve_can_split_at(const kordo_curve &curve, const kordo_place &at)
{
    const double nearest_cut = curve.face->model->process->options.periodic_split_tolerance.absolute;
    if (curve.first_sample == curve.last_sample)
        return false;
    if (length(at.xyz - kordo_curve_end(curve, kordo_first_end).xyz) > nearest_cut &&
        length(at.xyz - kordo_curve_end(curve, kordo_last_end).xyz) > nearest_cut)
        return true;
    const double before = kordo_curve_xyz_polyline_length(curve, curve.first_sample, 0, at.segment, at.t);
    return before >= nearest_cut && curve.xyz_length - before >= nearest_cut;
}

static void add_image(kordo_trial_point &point, int number)
{
    point.images[point.image_count++] = number;
}

// Makes a point where an image falls inside a curve, when that can be cut there.
static int add_point_inside(const kordo_recovery_job &job, int number, int side, const nearest_items &nearest,
                            const vec3 &image)
{
    kordo_periodicity_recovery &recovery = job.recovery();
    kordo_edges_bis_record &record = *recovery.sides[side].edges_bis[nearest.record];
    kordo_curve &curve = *record.curve;
    const kordo_place at = kordo_nearest_place(curve, image);
    if (!kordo_curve_can_split_at(curve, at))
        return status_ok;
    if (!kordo_edge_faces(job.model, kordo_curve_xyz_edge(curve), image)) {
        kordo_trace(job.model, 100, "Can't split curve %ld : associate the point with the nearest pid\n",
                    curve.xyz_edge_id);
        return status_ok;
    }
    const curve_sample sample = kordo_sample_between(curve.samples[at.segment], curve.samples[at.segment + 1], at.t);
    kordo_trial_point point;
    point.kind = kordo_trial_inside_curve;
    point.curve = &curve;
    point.segment = at.segment;
    point.t = at.t;
    point.uv = sample.uv;
    point.xyz = nearest.to_curve <= job.tolerance() ? image : sample.xyz;
    point.side = side;
    add_image(point, number);
    TRY(recovery.trial_points.append(point));
    add_image(recovery.trial_points[number - 1], recovery.trial_points.count);
    return kordo_edges_bis_insert_point(recovery.trial_points, record, recovery.trial_points.count);
}

// Gives an end the images that fit and, without any, the nearest one: the distances of whole curves decide later.
static int add_images(const kordo_recovery_job &job, int number, int side, const nearest_items &nearest,
                      const vec3 &image, bool &fits)
{
    buffer<kordo_trial_point> &points = job.recovery().trial_points; // it grows
    const double split_tolerance = job.model.process->options.periodic_split_tolerance.absolute;
    const bool point_fits = nearest.to_point <= job.tolerance(), curve_fits = nearest.to_curve <= job.tolerance();
    fits = point_fits || curve_fits;
    if (point_fits)
        add_image(points[number - 1], nearest.point);
    if (points[number - 1].curve->flags & kordo_curve_point_curve) {
        fits = true;
        return status_ok;
    }
    kordo_trace(job.model, 100, "computing projection of f(%ld)\n", number);
    if (nearest.record >= 0 && (curve_fits || (!point_fits && nearest.to_curve < nearest.to_point)))
        TRY(add_point_inside(job, number, side, nearest, image));
    if (points[number - 1].image_count == 0 && nearest.point && (!curve_fits || nearest.to_point <= split_tolerance)) {
        add_image(points[number - 1], nearest.point);
        fits = false;
    }
    return status_ok;
}

static int find_images(const kordo_recovery_job &job, int number)
{
    kordo_periodicity_recovery &recovery = job.recovery();
    const kordo_trial_point &from = recovery.trial_points[number - 1];
    const int other = 1 - from.side;
    vec3 image;
    nearest_items nearest;
    bool fits = false;
    TRY(kordo_point_map_apply(from.side == 0 ? job.spec.forward : job.spec.inverse, from.xyz, image));
    kordo_trace(job.model, 100, "computing nearest pid to f(%ld)\n", number);
    TRY(kordo_nearest_trial_point(recovery, other, image, nearest));
    TRY(add_images(job, number, other, nearest, image, fits));
    kordo_trace(job.model, 100, "computing pure image of f(%ld)\n", number);
    if (recovery.trial_points[number - 1].image_count == 0) {
        kordo_trace(job.model, 20, "point %ld has no images\n", number);
        return status_error;
    }
    if (!fits) {
        kordo_trace(job.model, 0, "Warning : non respect of the periodic tolerance for point %ld\n", number);
        job.state().tolerance_conflict_count++;
    }
    return status_ok;
}

int kordo_trial_points_build(const kordo_recovery_job &job)
{
    kordo_periodicity_recovery &recovery = job.recovery();
    kordo_trace(job.model, 100, "field one extremities\n");
    TRY(kordo_trial_points_add_side(job, 0));
    recovery.first_side_end_count = recovery.trial_points.count;
    kordo_trace(job.model, 100, "field two extremities\n");
    TRY(kordo_trial_points_add_side(job, 1));
    recovery.end_count = recovery.trial_points.count;
    kordo_trace(job.model, 100, "computing the possible images\n");
    for (int side = 0; side < 2; side++)
        TRY(kordo_trial_points_grid_build(job, side));
    for (int number = 1; number <= recovery.end_count; number++)
        TRY(find_images(job, number));
    for (const kordo_recovery_side &side : recovery.sides)
        for (kordo_edges_bis_record *record : side.edges_bis)
            TRY(record->handled.resize(record->points.count));
    return status_ok;
}
