// A run on one of the analytic models, as far as the line mesher needs it, checked at every step.
#pragma once

#include "linemesh/build.h"
#include "linemesh/discretise.h"
#include "linemesh/segment.h"
#include "sizing/process.h"
#include "support/line_check.h"
#include "support/models.h"

#include <gtest/gtest.h>

struct line_fixture {
    orvel_context *context = orvel_context_new();
    cad_model_ptr model;
    orvel_dcad *dcad = nullptr; // or one of the test's own, before the import
    veldra_process run;
    line_mesher mesher;
    std::string messages; // sent so far

    explicit line_fixture(cad_model_ptr (*make)(orvel_context *, const model_options &),
                          const model_options &options = {})
        : model(make(context, options))
    {
        reset();
    }
    explicit line_fixture(const std::function<cad_model_ptr(orvel_context *)> &make) : model(make(context)) { reset(); }
    line_fixture(const line_fixture &) = delete;
    ~line_fixture()
    {
        run.model = nullptr;
        model.reset();
        orvel_context_delete(context);
    }

    // Back to before the build.
    void reset()
    {
        mesher = {};
        mesher.model = run.model.get();
        mesher.context = context;
        mesher.element_code = "p1";
        mesher.message_data = &messages;
        mesher.message = [](orvel_message *message, void *data) {
            const char *text = nullptr;
            orvel_message_get_text(message, &text);
            static_cast<std::string *>(data)->append(text);
            return 0;
        };
    }

    // Reads the CAD, as it is then.
    void import()
    {
        run.context = context;
        run.set_listener(mesher);
        run.model = owned<dcm>::make();
        run.model->run = &run;
        run.model->cad = model->cad;
        run.model->dcad = dcad;
        mesher.model = run.model.get();
        ASSERT_EQ(dcm_import_cad(*run.model), 0) << model->name;
    }

    void expect_consistent() const { EXPECT_EQ(check_line_meshes(mesher), "") << model->name; }

    void build()
    {
        if (!run.model)
            import();
        ASSERT_EQ(line_mesh_build(mesher), 0) << model->name;
        expect_consistent();
        line_mesh_equalise_abscissae(mesher);
        expect_consistent();
    }

    template <class size> void discretise(const size &wanted)
    {
        set_backmaps(mesher, wanted);
        ASSERT_EQ(line_mesh_discretise_edges(mesher), 0) << model->name;
        expect_consistent();
    }

    // The first edge on a curve, in face order.
    line_mesh_edge &edge(int id)
    {
        for (line_mesh_face &face : mesher.faces)
            for (line_mesh_edge &e : face.edges)
                if (e.source->id == id)
                    return e;
        ADD_FAILURE() << "no edge " << id;
        return mesher.faces[0].edges[0];
    }
};
