// The incidence maps are cheaper to build again than to keep.
#include "postprocess/mesh_backup.h"

#include "postprocess/element_grid.h"
#include "run/smesh_setup.h"

int smesh_keep(const smesh &mesh, smesh_backup &backup)
{
    TRY(backup.vertices.copy_from(mesh.vertices));
    TRY(backup.sizes.copy_from(mesh.sizes));
    TRY(backup.edges.copy_from(mesh.edges));
    TRY(backup.elements.copy_from(mesh.elements));
    TRY(backup.element_nodes.copy_from(mesh.element_nodes));
    TRY(backup.element_normals.copy_from(mesh.element_normals));
    TRY(backup.vertex_supports.copy_from(mesh.vertex_supports));
    TRY(backup.edge_supports.copy_from(mesh.edge_supports));
    TRY(backup.element_supports.copy_from(mesh.element_supports));
    return backup.lists.copy_from(mesh.lists);
}

int smesh_exchange(smesh &mesh, smesh_backup &backup)
{
    backup.vertices.swap(mesh.vertices);
    backup.sizes.swap(mesh.sizes);
    backup.edges.swap(mesh.edges);
    backup.elements.swap(mesh.elements);
    backup.element_nodes.swap(mesh.element_nodes);
    backup.element_normals.swap(mesh.element_normals);
    backup.vertex_supports.swap(mesh.vertex_supports);
    backup.edge_supports.swap(mesh.edge_supports);
    backup.element_supports.swap(mesh.element_supports);
    backup.lists.swap(mesh.lists);
    mesh.changes++;
    const bool has_grid = static_cast<bool>(mesh.element_grid);
    mesh.element_grid.reset();
    for (smesh_face_info *face : mesh.faces)
        face->grid.reset();
    TRY(smesh_build_incidence_maps(mesh));
    if (mesh.state_flags & smesh_state_periodic_maps)
        TRY(smesh_build_periodic_maps(mesh));
    return has_grid ? smesh_make_element_grid(mesh) : status_ok;
}
