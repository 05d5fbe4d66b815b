// The classes of faces and edges as the mesher knows them: pairs of faces, edges and points in the new CAD.
#include "kordo/core/output_build.h"
#include "kordo/core/output_cad.h"
#include "kordo/periodicity/periodicity.h"

static int write_faces(const kordo_model &model, orvel_cad *cad)
{
    const multimap &classes = model.periodicity->faces_of_class;
    if (classes.keys.count() > 0)
        kordo_trace(model, 100, "Transcripting periodic faces informations\n");
    for (int c = 1; c <= classes.keys.count(); c++)
        for (auto a = multimap_items_of_id(classes, c); a.entry; ++a)
            for (auto b = a; ++b, b.entry;) {
                TRY(orvel_cad_add_face_periodicity(cad, *b, *a));
                kordo_trace(model, 20, "\nfaces : %ld ----> %ld", *b, *a);
            }
    return status_ok;
}

namespace
{

// A member of a class as the new CAD has it.
struct output_member {
    int edge = 0, face = 0, direction = 0;
    int vertices[2] = {0, 0}; // in the direction of the curve whose id the edge has
    bool is_point = false;
};

} // namespace

static output_member member_in_output(const kordo_model &model, const int_triple &member)
{
    output_member found{output_edge_id(model, member.a), member.b, member.c};
    const kordo_curve *curve = kordo_leading_curve(model, found.edge);
    found.is_point = !curve;
    if (!curve)
        curve = model.edge_curve_refs[found.edge].curve;
    const bool against = !found.is_point && output_coorientation(model, *curve) < 0;
    for (int end = 0; end < 2; end++)
        found.vertices[end] = output_vertex_id(model, curve->xyz_vertex_ids[against ? 1 - end : end]);
    return found;
}

static int write_pair(const kordo_model &model, orvel_cad *cad, const output_member &a, const output_member &b)
{
    const int same_way = a.direction * b.direction;
    const auto write_points = [&](int end, const char *text) {
        const int vertex = a.vertices[end], image = b.vertices[same_way > 0 ? end : 1 - end];
        TRY(orvel_cad_add_point_periodicity(cad, a.edge, vertex, b.edge, image));
        kordo_trace(model, 100, text, vertex, a.edge, image, b.edge);
        return status_ok;
    };
    if (!a.is_point && !b.is_point) {
        TRY(orvel_cad_add_edge_periodicity(cad, a.face, a.edge, b.face, b.edge, same_way));
        kordo_trace(model, 100, "\ncourbes : (%ld, %ld) --->(%ld, %ld)", a.face, a.edge, b.face, b.edge);
        TRY(write_points(kordo_first_end, "\npoints  : (%ld, %ld) ->(%ld, %ld)\n"));
    }
    return write_points(kordo_last_end, "          (%ld, %ld) ->(%ld, %ld)\n");
}

static int write_edges(const kordo_model &model, orvel_cad *cad)
{
    const int_triple_multimap &classes = model.periodicity->edge_class_members;
    buffer<output_member> members;
    if (classes.keys.count() > 0)
        kordo_trace(model, 100, "\nTranscripting periodic edges informations\n");
    for (int c = 1; c <= classes.keys.count(); c++) {
        members.clear();
        for (const int_triple &member : multimap_items_of_id(classes, c))
            TRY(members.append(member_in_output(model, member)));
        for (int i = 0; i < members.count; i++)
            for (int j = i + 1; j < members.count; j++)
                TRY(write_pair(model, cad, members[i], members[j]));
    }
    return status_ok;
}

int kordo_periodicity_write_back(kordo_model &model, orvel_cad *cad)
{
    TRY(write_faces(model, cad));
    return write_edges(model, cad);
}
