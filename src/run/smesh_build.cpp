// Assembles the result mesh in three steps, and gives it the tags of the model.

#include "run/smesh_build.h"

#include "run/run.h"
#include "run/smesh_assembly.h"

// Every tag of the model is declared, so that a composite one made later cannot take its number.
static int make_tag_system(assembly &a)
{
    orvel_tag_system *given = nullptr;
    TRY(orvel_cad_get_tag_system(a.model.cad, &given));
    a.mesh.tags = given ? orvel_tag_system_clone(given) : orvel_tag_system_new(a.tags.count() + 11);
    if (!a.mesh.tags)
        return status_no_memory;
    a.mesh.owns_tags = true;
    for (int id = 1; !given && id <= a.tags.count(); id++)
        TRY(orvel_tag_system_add_base_tag(a.mesh.tags, a.tags.key(id)));
    return status_ok;
}

int smesh_build(dcm &model, smesh &mesh, model_use use)
{
    assembly a(model, mesh);
    a.is_last_use = use == model_use::last;
    a.threads = pass_thread_count(model);
    const int tags = 13 * model.faces.count + 11;
    TRY(hash_resize(a.tags, tags, tags));
    for (const auto step : {smesh_assemble_vertices, smesh_assemble_edges, smesh_assemble_elements}) {
        TRY(smesh_check_interrupt(mesh));
        TRY(step(a));
    }
    return make_tag_system(a);
}
