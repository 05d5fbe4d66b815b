// Periodicities that the caller declares: read, enforced on the model, written to the new CAD.
#pragma once

#include "kordo/periodicity/state.h"

// Makes the maps of the state, those of the recovery too when mode is 1; frees them.
[[nodiscard]] int kordo_periodicity_maps_new(kordo_model &model, int mode);
void kordo_periodicity_maps_delete(kordo_model &model);

// The face with an id of the CAD, or null.
kordo_face *kordo_periodicity_face_by_id(const kordo_model &model, int cad_id);

// Reads the declarations and checks them. One that can't be kept stays there as invalid, to be reported.
[[nodiscard]] int kordo_read_input_periodicity(kordo_model &model);

// Groups the faces that are images of one another.
[[nodiscard]] int kordo_build_periodicity_classes(kordo_model &model);

// Cut and join the curves of both sides until they correspond.
[[nodiscard]] int kordo_enforce_edge_periodicities(kordo_model &model);
[[nodiscard]] int kordo_enforce_face_periodicities(kordo_model &model);

// Tells the caller what became of his periodicities.
void kordo_periodicity_report(const kordo_model &model);

// Declares the periodicities in the new CAD.
[[nodiscard]] int kordo_periodicity_write_back(kordo_model &model, orvel_cad *cad);
