// When is the other diagonal of two triangles better? A rule on qualities, turns of normals and distances to the
// surface, as numbers alone.
#pragma once

// Triangles 1 and 2 are the old ones, 3 and 4 the new ones.
struct swap_turns {
    double c13 = 1, c14 = 1, c23 = 1, c24 = 1; // cosines between the normals of an old and a new triangle
    double c12 = 1, c34 = 1;                   // and of each pair

    bool keep_above(double cosine) const // the new triangles face where the old ones did
    {
        return c13 >= cosine && c14 >= cosine && c23 >= cosine && c24 >= cosine;
    }
    bool has_fold() const;
};

// The distance of the middle of each diagonal from the surface, and how the triangles lie to it there.
struct swap_measures {
    double old_distance2 = 0, new_distance2 = 0;
    double old_length2 = 0, new_length2 = 0; // of the diagonals
    double s1 = 1, s2 = 1, s3 = 1, s4 = 1;   // cosines between each triangle and the surface
    double epsilon = 0;                      // distances so near are the same
};

struct swap_rule {
    double quality_factor = 1;   // of the new worst quality over the old one
    double deviation_factor = 0; // of the old distance over the new one, 0 doesn't look
    double least_quality = 0;    // in anisotropic meshes: between qualities above it distances decide; else 0
    bool anisotropic = false;
};

// The least ratio of the new worst quality to the old one with which a swap may still be accepted, whatever the surface
// says. It saves most evaluations.
double swap_least_gain(const swap_rule &rule, const swap_turns &turns);

// Without measures `measures` is null.
bool swap_is_accepted(const swap_rule &rule, double old_quality, double new_quality, const swap_turns &turns,
                      const swap_measures *measures);
