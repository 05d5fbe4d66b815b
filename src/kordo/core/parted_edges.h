// Uses of one edge that stayed apart.
#pragma once

#include "kordo/core/kordo_model.h"

// How far from an edge, as long as that, something may lie that belongs to it. What lies farther has a wrong id, which
// is told before the model is built.
inline double kordo_edge_reach(double length, double model_size)
{
    constexpr double on_edge = 0.3, least = 0.01, most = 0.05; // the latter of the model
    return std::clamp(on_edge * length, least * model_size, most * model_size);
}

// Tells where edges with one id lie too far apart to connect their faces.
[[nodiscard]] int kordo_report_parted_edges(kordo_model &model);
