// The line stage of a pass, step by step, and what the first pass adds to the line meshes: periodicities, point counts
// that the caller requires, polygonal sides.
#include "linemesh/line_stage.h"

#include "foundation/text.h"
#include "linemesh/backmaps.h"
#include "linemesh/build.h"
#include "linemesh/crossing_repair.h"
#include "linemesh/discretise.h"
#include "linemesh/face_points.h"
#include "linemesh/statistics.h"
#include "linemesh/thin_strips.h"
#include "sizing/cad_properties.h"
#include "sizing/line_maps.h"
#include "sizing/process.h"

// ---- Periodicities ----

// Whether two curves of a periodicity class run the same way (1) or not (-1); 0 when nobody knows.
static int relative_orientation(const periodic_mesh_classes &classes, int a, int b)
{
    if (a == b)
        return 1;
    const int *orientation = hash_value(classes.edge_pair_orientation, {a, b});
    if (!orientation)
        orientation = hash_value(classes.edge_pair_orientation, {b, a});
    return orientation ? *orientation : 0;
}

int dcm_set_periodicities(dcm &model)
{
    if (!(model.flags & dcm_periodic))
        return status_ok;
    line_mesher &mesher = *model.run->lines;
    const periodic_mesh_classes &classes = *model.periodicity;
    buffer<line_mesh_segment *> twins;
    for (int c = 1; c <= classes.edge_classes.keys.count(); c++) {
        int first = 0;
        twins.clear();
        for (const int curve : multimap_items_of_id(classes.edge_classes, c)) {
            first = first ? first : curve;
            const int orientation = relative_orientation(classes, first, curve);
            const int_pair *item = nullptr;
            if (!orientation || !multimap_get_nth(model.curves, multimap_key_id(model.curves, curve), 1, item))
                return status_error;
            for (line_mesh_segment *twin = mesher.faces[item->a].edges[item->b].first->first_twin; twin;
                 twin = twin->next_twin)
                TRY(twins.append(twin));
            for (const int_pair &at : multimap_items(model.curves, curve))
                mesher.faces[at.a].edges[at.b].first->orientation =
                    orientation * model.faces[at.a].edges[at.b].coorientation;
        }
        line_mesh_link_twins(twins.data, twins.count);
    }
    return line_mesh_build_segment_table(mesher);
}

// ---- Required point counts ----

static void require_points(dcm &model, int face, int edge, int count)
{
    model.run->lines->faces[face].edges[edge].required_points = count;
    model.faces[face].edges[edge].flags |= dcm_edge_required_count;
    model.flags |= dcm_imposed;
}

// Asks the caller. One that refuses a curve leaves it as it is, one that refuses a wire ends the run.
static int dcm_set_edge_required_points(dcm &model)
{
    const auto &required = model.run->params.sizes.edge_count;
    for (int curve = 1; curve <= model.curves.keys.count(); curve++) {
        int32_t count = -1;
        if (!model.run->params.has_answer(required, model.curves.keys.key(curve), &count) || count < 1)
            continue;
        for (const int_pair &item : multimap_items_of_id(model.curves, curve))
            require_points(model, item.a, item.b, count);
    }
    for (int i = 0; i < model.wires.count; i++) {
        int32_t count = -1;
        TRY(model.run->params.ask(required, model.wires[i].id, &count));
        if (count < 1)
            continue;
        model.run->lines->wires[i].required_points = count;
        model.wires[i].flags |= dcm_wire_required_count;
        model.flags |= dcm_imposed;
    }
    return status_ok;
}

// The sides of given elements are single segments, also where other faces end on them.
static void require_fixed_sides(dcm &model)
{
    if (model.fixed_sides.count() == 0)
        return;
    for (int f = 0; f < model.faces.count; f++)
        for (int e = 0; e < model.faces[f].edges.count; e++)
            if (hash_find(model.fixed_sides, model.faces[f].edges[e].id))
                require_points(model, f, e, 2);
    model.fixed_sides = {};
}

// ---- The line meshes of a pass ----

// Writes the line meshes into files, in debug mode.
static int dump_stage(line_mesher &mesher, const char *stage)
{
    if (!mesher.debug)
        return status_ok;
    text_buffer prefix;
    TRY(prefix.append_format("%s/%s", mesher.debug_directory, stage));
    return line_mesh_dump(mesher, prefix.c_str());
}

// Takes crossings out of the boundaries, and leaves full-quadrangle faces with even edges. A repair on a neighbour may
// make an edge odd, and the point that makes it even again may bring it across another one: both take turns then.
static int repair_boundaries(line_mesher &mesher)
{
    constexpr int most_rounds = 5;
    const bool even_counts = line_mesh_full_quads_everywhere(mesher) || line_mesh_full_quads_per_face(mesher);
    if (even_counts)
        TRY(line_mesh_even_segment_counts(mesher));
    for (int round = 0, points = -1; round < most_rounds && points != mesher.vertices.count; round++) {
        TRY(line_mesh_fix_crossings(mesher));
        points = mesher.vertices.count;
        if (even_counts)
            TRY(line_mesh_even_segment_counts(mesher));
    }
    return status_ok;
}

// Where the caller gives the points of an edge, or their number, a boundary that crosses itself has to stay so.
static void report_imposed_crossings(line_mesher &mesher)
{
    for (const line_mesh_face &face : mesher.faces) {
        if (!(face.flags & line_face_crossings) || !face.stuck_edge)
            continue;
        char text[257];
        format_text(text,
                    "Warning : the boundary of the CAD face with id %ld crosses itself, and the points required on the "
                    "CAD edge with id %ld keep it from being repaired: allow more of them\n",
                    cad_known_id(face.source->cad), cad_known_id(face.stuck_edge->source_edge().cad));
        line_mesh_send(mesher, 0, text);
    }
}

int line_mesh_generate(line_mesher &mesher)
{
    if (mesher.pass == 1)
        line_mesh_equalise_abscissae(mesher);
    TRY(line_mesh_discretise_edges(mesher));
    TRY(dump_stage(mesher, "ggg"));
    line_mesh_compute_segment_lengths(mesher);
    if (mesher.optimise_thin_strips)
        TRY(line_mesh_optimise_thin_strips(mesher));
    TRY(dump_stage(mesher, "opt"));
    TRY(line_mesh_refine_near_face_points(mesher));
    TRY(repair_boundaries(mesher));
    if (mesher.pass == 1)
        report_imposed_crossings(mesher);
    TRY(dump_stage(mesher, "test"));
    line_mesh_print_statistics(mesher);

    if (mesher.valid) {
        line_mesh_send_counter(mesher, "shift.count", mesher.shift_count);
        line_mesh_send_counter(mesher, "thin.count", mesher.thin_count);
        for (int i = 0; i < mesher.faces.count; i++)
            if (mesher.faces[i].flags & (line_face_crossings | line_face_pair_crossings))
                line_mesh_send_counter(mesher, "face_with_remaining_intersection", i + 1);
    }
    return status_ok;
}

// ---- The stage ----

static int prepare_first_pass(dcm &model)
{
    veldra_process &run = *model.run;
    TRY(veldra_checked(run, line_mesh_build(*run.lines), "Failure in computing line meshes (%ld)\n"));
    TRY(veldra_checked(run, dcm_set_periodicities(model), "Failure in setting the dcm periodicities (%ld)\n"));
    const bool local = run.params.geometric_mode == size_mode_local || run.params.physical_mode == size_mode_local;
    if (local && run.params.sizes.edge_count)
        TRY(veldra_checked(run, dcm_set_edge_required_points(model),
                           "Failure in setting the edge required number of point (%ld)\n"));
    require_fixed_sides(model);
    return status_ok;
}

// A gradation follows the boundary points of triangle faces from one pass to the next.
static void trace_triangle_faces(dcm &model)
{
    if (!model.run->params.graded())
        return;
    for (dcm_face &face : model.faces) {
        face.flags &= ~dcm_face_traced;
        if (!face.wants_quads())
            face.flags |= dcm_face_traced;
    }
}

int dcm_generate_line_mesh(dcm &model)
{
    veldra_process &run = *model.run;
    line_mesher &mesher = *run.lines;
    TRY(veldra_checked(run, dcm_compute_line_backmaps(model), "Failure in computing line backmaps (%ld)\n"));
    if (run.pass == 1)
        TRY(prepare_first_pass(model));
    TRY(veldra_checked(run, dcm_set_backmaps(model), "Failure in setting dcm backmaps\n"));
    if (run.pass > 1)
        TRY(veldra_checked(run, line_mesh_recompute(mesher), "Failure in computing line meshes (%ld)\n"));
    mesher.threads = run.max_number_of_threads;
    mesher.respect_chordal_error = run.params.force_chordal_error;
    mesher.forced_max_size = model.forced_max_size;
    TRY(veldra_checked(run, line_mesh_generate(mesher), "Failure in generating the lineic mesh\n"));
    TRY(veldra_checked(run, dcm_import_lineic_mesh(model), "Failure in importing the lineic mesh\n"));
    dcm_mark_faces_of_flagged_edges(model);
    trace_triangle_faces(model);
    return veldra_checked(run, dcm_compute_line_maps(model), "Failure in computing line maps (%ld)\n");
}
