// A session that meshes one of the analytic models, through the exported functions alone.
#pragma once

#include "orvel_veldra.h"
#include "support/mesh_check.h"

#include <gtest/gtest.h>

#include <mutex>

// What the function of a size map tells; the values are the types of orvel_sizemap_new.
enum class sizemap {
    at_points = 1,
    on_edges = 2,
    on_faces = 3,
    by_curvature_on_faces = 5,
    in_space = 7,
    metric_in_space = 9,
    point_counts = 10,
    on_face_tags = 13,
    layers = 15,
    on_edge_tags = 16,
};

struct session_on_model {
    orvel_context *context = orvel_context_new();
    cad_model_ptr model;
    orvel_veldra_session *session = nullptr;
    std::string said; // every message but the progress

    using maker = cad_model_ptr (*)(orvel_context *, const model_options &);
    explicit session_on_model(maker make, const model_options &options = {}) : model(make(context, options))
    {
        orvel_context_set_banner(context, 0);
        orvel_context_set_message_callback(context, listen, this);
        session = orvel_veldra_session_new(context);
        orvel_veldra_set_cad(session, model->cad);
    }
    session_on_model(const session_on_model &) = delete;
    ~session_on_model()
    {
        orvel_veldra_session_delete(session);
        model.reset();
        orvel_context_delete(context);
    }

    void set(const char *option, const char *value)
    {
        EXPECT_EQ(orvel_veldra_set_param(session, option, value), 0) << option;
    }
    // A size map of the model, from a function of the form that its type asks for.
    template <class function> orvel_sizemap *new_sizemap(sizemap type, function answer, void *data = nullptr)
    {
        return orvel_sizemap_new(model->cad, static_cast<int32_t>(type), reinterpret_cast<orvel_any_fn>(+answer), data);
    }
    template <class function> void set_sizes(sizemap type, function answer, void *data = nullptr)
    {
        EXPECT_EQ(orvel_veldra_set_sizemap(session, new_sizemap(type, answer, data)), 0);
    }
    int compute() { return orvel_veldra_compute_mesh(session); }
    orvel_mesh *mesh()
    {
        orvel_mesh *mesh = nullptr;
        orvel_veldra_get_mesh(session, &mesh);
        return mesh;
    }
    int vertex_count()
    {
        int32_t count = 0;
        return mesh() && orvel_mesh_get_vertex_count(mesh(), &count) == 0 ? count : -1;
    }

  private:
    static int listen(orvel_message *message, void *data)
    {
        constexpr int32_t progress = 3009001;
        int32_t number = 0;
        const char *text = nullptr;
        orvel_message_get_number(message, &number);
        orvel_message_get_text(message, &text);
        auto &session = *static_cast<session_on_model *>(data);
        const std::lock_guard guard(session.listening); // several threads may speak at once
        if (number != progress)
            session.said += text;
        return 0;
    }

    std::mutex listening;
};
