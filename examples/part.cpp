// Meshes a part from a CAD file: how a program hands over the solid of a CAD kernel, here of OpenCASCADE, which reads
// STEP, IGES and BREP. Any option of the mesher may follow the file: part bracket.step global_physical_size=2
// The mesh of bracket.step is written to bracket.mesh.
#include "orvel_veldra.h"

#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_Curve.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_Surface.hxx>
#include <IGESControl_Reader.hxx>
#include <STEPControl_Reader.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <deque>
#include <filesystem>
#include <string>

// ---- What the mesher asks while it works ----

static void put(double *out, const gp_XYZ &v)
{
    if (out) // else not wanted
        v.Coord(out[0], out[1], out[2]);
}

// The point of a surface at uv, and its derivatives.
static int evaluate_surface(const double uv[2], double xyz[3], double du[3], double dv[3], double duu[3], double duv[3],
                            double dvv[3], void *data)
{
    try {
        const auto *surface = static_cast<const Geom_Surface *>(data);
        gp_Pnt point;
        gp_Vec u, v, uu, vv, cross;
        if (duu || duv || dvv)
            surface->D2(uv[0], uv[1], point, u, v, uu, vv, cross);
        else
            surface->D1(uv[0], uv[1], point, u, v);
        put(xyz, point.XYZ());
        put(du, u.XYZ());
        put(dv, v.XYZ());
        put(duu, uu.XYZ());
        put(duv, cross.XYZ());
        put(dvv, vv.XYZ());
        return 0;
    } catch (const Standard_Failure &) {
        return 1; // the mesher goes on without the point where it can
    }
}

// An edge as its face sees it: a curve in the parameter plane, and the curve in space that its neighbour shares.
struct edge_curves {
    Handle(Geom2d_Curve) in_plane;
    Handle(Geom_Curve) in_space; // none where a surface comes down to a point
};

static int evaluate_in_plane(double t, double uv[2], double duv[2], double dduv[2], void *data)
{
    try {
        gp_Pnt2d point;
        gp_Vec2d first, second;
        static_cast<const edge_curves *>(data)->in_plane->D2(t, point, first, second);
        if (uv)
            point.Coord(uv[0], uv[1]);
        if (duv)
            first.Coord(duv[0], duv[1]);
        if (dduv)
            second.Coord(dduv[0], dduv[1]);
        return 0;
    } catch (const Standard_Failure &) {
        return 1;
    }
}

static int evaluate_in_space(double t, double xyz[3], void *data)
{
    try {
        put(xyz, static_cast<const edge_curves *>(data)->in_space->Value(t).XYZ());
        return 0;
    } catch (const Standard_Failure &) {
        return 1;
    }
}

static int say(orvel_message *message, void *)
{
    const char *text = "";
    orvel_message_get_text(message, &text);
    std::fputs(text, stderr);
    return 0;
}

// ---- The model ----

struct part {
    TopTools_IndexedMapOfShape vertices, edges, faces; // the place of each is its id
    std::deque<Handle(Geom_Surface)> surfaces;         // deques, since the model points at what they hold
    std::deque<edge_curves> curves;
};

static void add_edge(part &p, orvel_cad_face *out, const TopoDS_Face &face, const TopoDS_Edge &edge)
{
    double first, last, first_in_space, last_in_space;
    const Handle(Geom2d_Curve) in_plane = BRep_Tool::CurveOnSurface(edge, face, first, last);
    if (in_plane.IsNull())
        return;
    p.curves.push_back({in_plane, BRep_Tool::Curve(edge, first_in_space, last_in_space)});
    edge_curves &curves = p.curves.back();

    // Both faces at an edge name it by one id: so the mesher knows that they are neighbours.
    const int id = p.edges.FindIndex(edge);
    orvel_cad_edge *added = orvel_cad_edge_new(out, id, first, last, evaluate_in_plane, &curves);
    orvel_cad_edge_set_tag(added, id);
    orvel_cad_edge_set_orientation(added, edge.Orientation() == TopAbs_REVERSED ? -1 : 1);
    if (!curves.in_space.IsNull())
        orvel_cad_edge_set_curve3d(added, evaluate_in_space, &curves);
    if (BRep_Tool::Degenerated(edge))
        orvel_cad_edge_set_degenerated(added, 1);
    if (edge.Orientation() == TopAbs_INTERNAL)
        orvel_cad_edge_set_property(added, 1); // inside the face, not on its border
    TopoDS_Vertex ends[2];
    TopExp::Vertices(edge, ends[0], ends[1]);
    if (!ends[0].IsNull() && !ends[1].IsNull())
        orvel_cad_edge_set_extremities(added, p.vertices.FindIndex(ends[0]), p.vertices.FindIndex(ends[1]));
}

static void add_face(part &p, orvel_cad *cad, int id)
{
    const TopoDS_Face face = TopoDS::Face(p.faces(id));
    Handle(Geom_Surface) surface = BRep_Tool::Surface(face);
    if (surface.IsNull())
        return; // the file gives triangles only
    if (const auto trimmed = Handle(Geom_RectangularTrimmedSurface)::DownCast(surface); !trimmed.IsNull())
        surface = trimmed->BasisSurface(); // the edges say where the face ends
    p.surfaces.push_back(surface);

    orvel_cad_face *out = orvel_cad_face_new(cad, id, evaluate_surface, surface.get());
    orvel_cad_face_set_tag(out, id);
    orvel_cad_face_set_orientation(out, face.Orientation() == TopAbs_REVERSED ? -1 : 1);
    const bool u_closes = surface->IsUPeriodic(), v_closes = surface->IsVPeriodic();
    if (u_closes || v_closes)
        orvel_cad_face_set_surface_periodicity(out, u_closes, v_closes, u_closes ? surface->UPeriod() : 0,
                                               v_closes ? surface->VPeriod() : 0);
    // Seen from the front of its surface the edges of a face run as they are drawn there.
    for (TopExp_Explorer e(face.Oriented(TopAbs_FORWARD), TopAbs_EDGE); e.More(); e.Next())
        add_edge(p, out, TopoDS::Face(face.Oriented(TopAbs_FORWARD)), TopoDS::Edge(e.Current()));
}

// Whether some edge bounds one face only. So do all edges of most IGES files, whose faces don't know their neighbours.
static bool has_free_edges(const TopoDS_Shape &shape)
{
    TopTools_IndexedDataMapOfShapeListOfShape faces_at;
    TopExp::MapShapesAndAncestors(shape, TopAbs_EDGE, TopAbs_FACE, faces_at);
    for (int i = 1; i <= faces_at.Extent(); i++)
        if (faces_at(i).Extent() == 1 && !BRep_Tool::Degenerated(TopoDS::Edge(faces_at.FindKey(i))))
            return true;
    return false;
}

static TopoDS_Shape read(const std::filesystem::path &file)
{
    std::string kind = file.extension().string();
    std::transform(kind.begin(), kind.end(), kind.begin(), [](unsigned char c) { return std::tolower(c); });
    TopoDS_Shape shape;
    if (kind == ".brep") {
        BRep_Builder builder;
        BRepTools::Read(shape, file.c_str(), builder);
        return shape;
    }
    STEPControl_Reader step;
    IGESControl_Reader iges;
    XSControl_Reader &reader = kind == ".igs" || kind == ".iges" ? static_cast<XSControl_Reader &>(iges) : step;
    if (reader.ReadFile(file.c_str()) != IFSelect_RetDone)
        return shape;
    reader.TransferRoots();
    return reader.OneShape();
}

// ---- The mesh ----

static int set_option(orvel_veldra_session *session, const std::string &option)
{
    const size_t equals = option.find('=');
    if (equals != std::string::npos &&
        orvel_veldra_set_param(session, option.substr(0, equals).c_str(), option.substr(equals + 1).c_str()) == 0)
        return 0;
    std::fprintf(stderr, "Not an option with its value: %s\n", option.c_str());
    return -1;
}

int main(int argc, char **argv)
{
    if (argc < 2) {
        std::fprintf(stderr, "Usage: %s FILE [option=value ...]\n", argv[0]);
        return 2;
    }
    const std::filesystem::path file = argv[1];
    const TopoDS_Shape shape = read(file);
    part p;
    if (!shape.IsNull()) {
        TopExp::MapShapes(shape, TopAbs_VERTEX, p.vertices);
        TopExp::MapShapes(shape, TopAbs_EDGE, p.edges);
        TopExp::MapShapes(shape, TopAbs_FACE, p.faces);
    }
    if (p.faces.IsEmpty()) {
        std::fprintf(stderr, shape.IsNull() ? "Cannot read %s\n" : "%s has no faces\n", argv[1]);
        return 1;
    }

    orvel_context *context = orvel_context_new();
    orvel_context_set_message_callback(context, say, nullptr);
    orvel_context_set_banner(context, 0);
    orvel_cad *cad = orvel_cad_new(context);
    orvel_cad_set_thread_safety(cad, 1); // its surfaces may be asked on several threads at once
    for (int id = 1; id <= p.faces.Extent(); id++)
        add_face(p, cad, id);

    orvel_veldra_session *session = orvel_veldra_session_new(context);
    int status = orvel_veldra_set_cad(session, cad);
    for (const char *option : {"physical_size_mode=global", "global_physical_size=0.03r"})
        set_option(session, option);
    if (has_free_edges(shape))
        set_option(session, "process_3d_topology=yes"); // the mesher finds out which faces are neighbours
    for (int i = 2; i < argc; i++)
        status |= set_option(session, argv[i]);

    orvel_mesh *mesh = nullptr;
    int32_t triangles = 0, quadrangles = 0;
    bool written = false;
    if (status == 0 && orvel_veldra_compute_mesh(session) >= 0 && orvel_veldra_get_mesh(session, &mesh) == 0) {
        const std::string name = file.stem().string() + ".mesh";
        orvel_mesh_get_triangle_count(mesh, &triangles);
        orvel_mesh_get_quadrangle_count(mesh, &quadrangles);
        written = orvel_mesh_write_mesh(mesh, name.c_str()) == 0;
        if (written)
            std::printf("%s: %d faces, %d triangles, %d quadrangles\n", name.c_str(), p.faces.Extent(), triangles,
                        quadrangles);
        else
            std::fprintf(stderr, "Cannot write %s\n", name.c_str());
    }
    orvel_veldra_session_delete(session);
    orvel_cad_delete(cad);
    orvel_context_delete(context);
    return written && triangles + quadrangles > 0 ? 0 : 1;
}
