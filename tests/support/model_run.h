// A meshing run on an analytic model, set up as a compute call does it, but without a session.
#pragma once

#include "sizing/process.h"
#include "support/mesh_check.h"
#include "support/models.h"

#include <atomic>
#include <string>
#include <vector>

struct run_options {
    double size = 0.1;       // wanted everywhere, relative to the model size
    const char *code = "p1"; // elements: "p1", "q1.0", "q1.1"
    int threads = 1;
    double gradation = 0; // 0 is none
    int gradation_iterations = 0;
    int verbose = 0;
};

struct run_message {
    int number = 0;
    int id = 0;       // first integer datum
    double value = 0; // first real datum
    std::string text;
};

struct model_run {
    const cad_model &model;
    orvel_dcad *dcad = nullptr; // what is imposed on its edges; not owned
    veldra_process run;
    std::vector<run_message> messages;
    std::atomic<int> polls = 0;
    std::atomic<int> stop_at_poll = 0; // the interrupt callback asks to stop from this poll on; 0 never
    std::atomic<int> started = 0, stopped = 0;

    model_run(orvel_context *context, const cad_model &cad, const run_options & = {});
    ~model_run();

    int set_up(); // imports the model; once the parameters of `run` are what they should be
    int count(int number) const;

    // The face meshes as one mesh whose elements carry the ids of their faces as tags. The caller deletes it.
    orvel_mesh *mesh();

    std::string check(double relative, double tolerance = 1e-9); // of that mesh, by check_mesh
    mesh_facts measure();                                        // of that mesh, which must be free of faults
};
