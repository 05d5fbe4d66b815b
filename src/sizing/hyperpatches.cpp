// Groups of faces that are meshed as one patch: neighbours with one tag, across curves without a tag. Edges inside such
// a group ask for no sizes; those around it stay as they are.
#include "sizing/dcm.h"
#include "sizing/process.h"

// The first edges on a curve, and how many there are.
struct curve_edges {
    dcm_edge *edges[2] = {nullptr, nullptr};
    int count = 0;
};

static curve_edges edges_on(dcm &model, int curve)
{
    curve_edges on;
    for (const int_pair &use : multimap_items_of_id(model.curves, curve)) {
        if (on.count < 2)
            on.edges[on.count] = &dcm_edge_of(model, use);
        on.count++;
    }
    return on;
}

// Joins the two faces at a curve, when they may be meshed as one.
static int join_at_curve(dcm &model, int curve)
{
    for (const int_pair &use : multimap_items_of_id(model.curves, curve)) {
        int32_t tag = 0;
        TRY(orvel_cad_edge_get_tag(dcm_edge_of(model, use).cad, &tag));
        if (tag != 0)
            return status_ok;
    }
    const curve_edges on = edges_on(model, curve);
    if (on.count != 2 || on.edges[0]->face == on.edges[1]->face)
        return status_ok;
    dcm_edge *const(&edges)[2] = on.edges;
    int32_t tags[2] = {0, 0};
    for (int i = 0; i < 2; i++)
        TRY(orvel_cad_face_get_tag(edges[i]->face->cad, &tags[i]));
    // Faces without a tag belong to no patch.
    if (tags[0] != tags[1] || tags[0] == 0)
        return status_ok;
    const auto periodic = [](const dcm_edge &e) {
        return (e.flags & dcm_edge_periodic) || (e.face->flags & dcm_face_periodic);
    };
    if (periodic(*edges[0]) || periodic(*edges[1])) {
        veldra_message_format(
            *model.run, "Cannot perform optimal patch independent on tag %ld because of mesh matching specifications\n",
            tags[0]);
        return status_ok;
    }
    model.flags |= dcm_hyperpatches;
    for (dcm_edge *edge : edges) {
        edge->flags = (edge->flags & ~dcm_edge_hyperpatch_border) | dcm_edge_inside_hyperpatch;
        edge->face->flags |= dcm_face_hyperpatch;
        edge->face->hyperpatch_tag = tags[0];
        for (dcm_edge &other : edge->face->edges)
            if (!(other.flags & dcm_edge_inside_hyperpatch))
                other.flags |= dcm_edge_hyperpatch_border;
    }
    return status_ok;
}

int dcm_detect_hyperpatches(dcm &model)
{
    for (int curve = 1; curve <= model.curve_count(); curve++)
        TRY(join_at_curve(model, curve));
    if (!(model.flags & dcm_hyperpatches))
        return status_ok;
    for (int curve = 1; curve <= model.curve_count(); curve++) { // seams inside a patch
        const curve_edges on = edges_on(model, curve);
        if (on.count == 2 && on.edges[0]->face == on.edges[1]->face && (on.edges[0]->face->flags & dcm_face_hyperpatch))
            for (dcm_edge *edge : on.edges)
                edge->flags = (edge->flags & ~dcm_edge_hyperpatch_border) | dcm_edge_inside_hyperpatch;
    }
    for (dcm_face &face : model.faces)
        for (dcm_edge &edge : face.edges)
            if (edge.flags & dcm_edge_hyperpatch_border)
                edge.hyperpatch_tag = face.hyperpatch_tag;
    return status_ok;
}
