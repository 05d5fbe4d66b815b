#include "kordo/periodicity/side_boxes.h"

#include "kordo/periodicity/periodicity.h"

// Adds a curve to the box of its side. Where it turns back between two samples, they fall short of it by much more than
// a periodicity may, and each side in its own way: there the parabola through three of them counts.
static void add_curve(const kordo_curve &curve, kordo_box<vec3> &box)
{
    constexpr double smooth = 0.8; // cosine
    const auto xyz = [&curve](int i) -> const vec3 & { return curve.samples[i].xyz; };
    for (int i = curve.first_sample; i <= curve.last_sample; i++)
        box.add(xyz(i));
    for (int i = curve.first_sample + 1; i < curve.last_sample; i++) {
        const vec3 back = xyz(i - 1) - xyz(i), on = xyz(i + 1) - xyz(i);
        const double s = length(back), t = length(on);
        if (!(dot(back, on) < -smooth * s * t))
            continue;
        vec3 top = xyz(i);
        for (int k = 0; k < 3; k++) {
            // x = slope r + bend r^2 at the length r from sample i
            const double slope = (on[k] * s / t - back[k] * t / s) / (s + t);
            const double bend = (on[k] / t + back[k] / s) / (s + t), r = -slope / (2 * bend);
            if (r > -s && r < t)
                top[k] += slope * r / 2;
        }
        box.add(top);
    }
}

static int find_translation(const kordo_model &model, const kordo_periodicity_spec &spec, vec3 &shift)
{
    constexpr double alike = 0.01; // of the diagonal
    const kordo_box<vec3> &from = spec.boxes[0], &to = spec.boxes[1];
    if (!from.empty() && !to.empty()) {
        const vec3 high = to.high - from.high, low = to.low - from.low;
        const double diagonal = length(to.extents());
        if (diagonal > 0 && length(high - low) <= alike * diagonal) {
            shift = (high + low) / 2;
            return status_ok;
        }
    }
    kordo_trace(model, 20, "Wrong periodic specification : cannot find any translation\n");
    return status_error;
}

int kordo_face_spec_translation(const kordo_model &model, kordo_periodicity_spec &spec, vec3 *shift)
{
    for (int side = 0; side < 2; side++) {
        spec.boxes[side].clear();
        for (int i = 1; i <= spec.ids[side].count(); i++) {
            const kordo_face *face = kordo_periodicity_face_by_id(model, spec.ids[side].key(i));
            if (!face)
                return status_error;
            spec.boxes[side].add(face->xyz_box.low);
            spec.boxes[side].add(face->xyz_box.high);
            for (const kordo_curve *curve : face->curves)
                add_curve(*curve, spec.boxes[side]);
        }
    }
    return shift ? find_translation(model, spec, *shift) : status_ok;
}

int kordo_edge_spec_translation(const kordo_model &model, kordo_periodicity_spec &spec, vec3 *shift)
{
    for (kordo_box<vec3> &box : spec.boxes)
        box.clear();
    for (const kordo_face *face : model.faces) {
        if (!kordo_face_is_present(face))
            continue;
        for (const kordo_curve *curve : face->curves) {
            int32_t id = 0;
            if (!curve->cad_edge)
                continue;
            TRY(orvel_cad_edge_get_id(curve->cad_edge, &id));
            for (int side = 0; side < 2; side++)
                if (hash_find(spec.ids[side], id))
                    add_curve(*curve, spec.boxes[side]);
        }
    }
    return shift ? find_translation(model, spec, *shift) : status_ok;
}
