// Places for small blocks, on the pages that a run keeps.
#pragma once

#include <cstddef>

struct slab;

constexpr size_t slab_most_bytes = 8192; // of a place

// Room for that many bytes, with anything in it, at a multiple of 16. Null when there are no pages.
void *slab_take(size_t bytes, slab *&home);
void slab_give_back(slab &home, void *place);

// Gives back the pages of slabs that hold nothing.
void slabs_trim();
