// In which part of the parameter plane a face lives: the range of its surface, what of it maps to single points, and
// where the surface closes on itself.
#pragma once

#include "kordo/core/kordo_model.h"

// The periods of the surface, 0 in a direction without one.
vec2 kordo_face_periods(const kordo_face &face);

// What a surface tells of its parameters. An end may be infinite, never in a direction with a period.
struct kordo_surface_parameters {
    vec2 period;
    kordo_box<vec2> range;
};

// A surface that turns round a line ends where it meets that line, the apex of a cone, whatever range it declares.
[[nodiscard]] int kordo_face_surface_parameters(const kordo_face &face, kordo_surface_parameters &surface);

// Sets the working range to that of the surface, extended where curves leave it.
[[nodiscard]] int kordo_face_fit_surface_range(kordo_face &face);

// Take the jumps out of curves that end where a surface closes on itself without saying so: at the ends of curves, for
// a surface that is periodic in one direction, and in their first and last segments, for one that is in none.
[[nodiscard]] int kordo_face_fix_hidden_periodicity_ends(kordo_face &face);
[[nodiscard]] int kordo_face_fix_hidden_periodicity_inside(kordo_face &face);

// Sets uv diagonal and size of a face without edges.
[[nodiscard]] int kordo_face_size_from_surface(kordo_face &face);

// Takes the working range back to the curves where these show that the face ends there.
[[nodiscard]] int kordo_face_trim_surface_range(kordo_face &face);

// Finds the sides of the parameter plane that are single points in space: `box_side` and `range_side`.
[[nodiscard]] int kordo_face_find_degenerate_sides(kordo_face &face);

// Takes off the curves what runs along these sides or beyond.
[[nodiscard]] int kordo_face_cut_at_degenerate_sides(kordo_face &face);
