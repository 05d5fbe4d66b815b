// Periodic seams: the two images of a seam vertex must not end up joined by one element edge, so points are put
// between.
#pragma once

struct mesh2d_frontal_context;

// Inserts the seam points and keeps the edges between the images. After the colours and the point grid are made.
[[nodiscard]] int mesh2d_periodic_seams(mesh2d_frontal_context &context);
