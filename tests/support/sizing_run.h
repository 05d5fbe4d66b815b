// A run on an analytic model, set up as far as the size field needs it.
#pragma once

#include "sizing/dcm.h"
#include "sizing/process.h"
#include "sizing/size_rules.h"
#include "support/models.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

struct sizing_run {
    orvel_context *context = orvel_context_new();
    cad_model_ptr cad;
    veldra_process run;
    std::vector<std::string> messages;

    explicit sizing_run(cad_model_ptr (*make)(orvel_context *, const model_options &),
                        const model_options &options = {})
        : cad(make(context, options))
    {
        run.context = context;
        run.message = [](orvel_message *message, void *data) {
            const char *text = nullptr;
            (void)orvel_message_get_text(message, &text);
            static_cast<sizing_run *>(data)->messages.emplace_back(text);
            return 0;
        };
        run.message_data = this;
        run.refined_ridges_angle = 45;
        format_text(run.element_code, "p1");
        run.model = owned<dcm>::make();
        run.model->run = &run;
        run.model->cad = cad->cad;
        params().min_size_relative = 1e-5;
        params().max_size_relative = 1;
        params().physical_size_relative = 0.01;
        params().surface_angle = params().curve_angle = 8;
        params().geometric_mode = size_mode_global;
    }
    ~sizing_run()
    {
        run.model = nullptr;
        cad.reset();
        orvel_context_delete(context);
    }

    veldra_params &params() { return run.params; }
    dcm &model() { return *run.model; }

    // To be called once the parameters are as the test wants them.
    int import()
    {
        TRY(dcm_import_cad(model()));
        return size_resolve_params(run);
    }
};
