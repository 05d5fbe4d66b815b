// A conversion on a context of its own, whose messages are kept.
#pragma once

#include "mesh2cad/import/import.h"
#include "support/context_owner.h"
#include "support/input_mesh.h"

#include <string>

struct conversion {
    context_owner owner;
    mesh2cad_settings settings;
    std::vector<int> codes;         // of the messages that have one
    std::vector<std::string> texts; // of all
    owned<mesh2cad_context> made;

    conversion()
    {
        settings.context = owner.context;
        settings.message_sink = this;
        settings.message = [](int code, const char *text, const int *, int, void *sink) {
            conversion &c = *static_cast<conversion *>(sink);
            c.texts.emplace_back(text);
            if (code)
                c.codes.push_back(code);
            return 0;
        };
    }

    int import(orvel_mesh *mesh)
    {
        made = mesh2cad_new(mesh, settings);
        return made ? mesh2cad_import_mesh(*made) : status_no_memory;
    }
    int import(const input_mesh &mesh) { return import(mesh.make(owner.context)); }

    mesh2cad_context &operator*() { return *made; }
    mesh2cad_context *operator->() { return made.get(); }
    bool is_feature(int a, int b) const { return hash_find(made->feature_edges, {a, b}) > 0; }
    bool is_cut(int a, int b) const { return hash_find(made->cut_edges, {a, b}) > 0; }
};
