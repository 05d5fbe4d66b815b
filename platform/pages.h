// Memory in whole pages.
//
// The first touch of a page costs more than all that is written there afterwards. So while somebody keeps pages, those
// given back become spares for the next blocks; the last one to end gives back to the system what no block shares.
#pragma once

#include <cstddef>

void pages_begin_keeping();
void pages_end_keeping();
bool pages_are_kept();

// Whether a block belongs on pages, or on the heap.
bool pages_suit(size_t bytes);

// As many pages as the bytes need, with anything in them. Null when there is no room.
char *pages_take(size_t bytes);
void pages_give_back(char *at, size_t bytes);

// Null when there is no room; then everything is as it was.
char *pages_resize(char *at, size_t bytes, size_t wanted);

// Gives the spares back to the system, for somebody who found no room. False when there are none.
bool pages_drop_spares();
