/* Loops over index ranges on several threads, and two things made of them: sorting, and numbering points along a curve
   that fills space.

   A kit holds the threads. With one thread none is started, and everything runs on the caller's. One loop at a time per
   kit. Statuses are those of orvel_core.h. */
#ifndef PLOOP_H
#define PLOOP_H

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif
#ifdef __GNUC__
#pragma GCC visibility push(default)
#endif

typedef struct ploop ploop;

/* Works on the indices from `first` to `last`, both included. Two calls with the same `thread`, from 0, never overlap:
   it may number private buffers. */
typedef void (*ploop_range_fn)(int32_t first, int32_t last, int32_t thread, void *argument);

/* Below 0 when a comes before b, above 0 when it comes after. */
typedef int (*ploop_compare_fn)(const void *a, const void *b);

/* Null for less than one thread, and when the threads cannot be started. */
ploop *ploop_new(int32_t thread_count);
void ploop_delete(ploop *kit);

/* The indices from 1 to `count`, which may be 0, as something to loop over: a number from 1, or 0 on failure. It goes
   with the kit. */
int32_t ploop_type_new(ploop *kit, int32_t count);
int ploop_type_delete(ploop *kit, int32_t type);

/* Calls the procedure for ranges that cover the indices of a type exactly once, and returns when all are done. */
int ploop_launch(ploop *kit, int32_t type, ploop_range_fn procedure, void *argument);

/* Numbers points along a Hilbert curve in the box (xmin, ymin, zmin, xmax, ymax, zmax): those with close numbers lie
   close together. Both arrays count from 1: point k lies at coordinates[3k] to coordinates[3k + 2] and gets the rank
   new_number[k]. Points outside the box count as on its border. The ranks don't depend on the threads. */
int ploop_hilbert_renumber(ploop *kit, const double box[6], int32_t count, const double *coordinates,
                           int32_t *new_number);

/* Sorts in place, as qsort does. */
int ploop_sort(ploop *kit, void *items, int64_t count, size_t item_size, ploop_compare_fn compare);

#ifdef __GNUC__
#pragma GCC visibility pop
#endif
#ifdef __cplusplus
}
#endif

#endif
