#pragma once

#include <nuq/export.h>

#include "direct_solver/disk/ooc_record.hpp"

// Panels on disk; panels.def has the names. Arguments come by address, and integers have the build's width except positions and
// counts of numbers, which always have 64 bits. Our own solver uses `panel_store` itself.
//
// The error word keeps its first error: several calls share it.
namespace nuq::solver::entry {

using std::int64_t;

// `count` of the `height` rows of each column: the last ones.
template <class I>
I read_panel(panel_store<I>** store, const I* kind, const I* panel, const int64_t* count, const int64_t* height,
             const int64_t* columns, void* to, const I* unused, I* error);
template <class I>
I write_panel(panel_store<I>** store, const I* kind, const I* panel, const int64_t* count, const void* from, const I* unused,
              I* error);
// first to last, to the place in the buffer that a look-up gave for them.
template <class I>
I read_panels(panel_store<I>** store, const I* kind, const I* count, const I* first, const I* last, const void* starts,
              const I* first_column, void* to, const I* order, const I* unused, I* error);

template <class I>
void set_branch(panel_store<I>** store, const I* kind, const I* count, const I* nodes, const I* pairs, const I* first_column,
                const int64_t* starts, const I* unused, I* error);
// `count` below 0 asks how many panels fit, else it is the number wanted. Answers 0 where that works.
template <class I>
I plan_window(panel_store<I>** store, const I* kind, const I* first, const I* first_column, const void* starts, I* last,
              const char* direction, int64_t* place, int64_t* scratch, I* count, const I* order, I* error, int length);
// Answers 1 if the numbers from `place` on are in the buffer. The place changes from one in the file to one in the buffer.
template <class I>
I find_panel(panel_store<I>** store, const I* kind, const I* panel, const int64_t* count, int64_t* place, int64_t* height,
             const I* unused, I* error);

// For solves, whose windows take the whole buffer.
template <class I>
void begin_sweeps(panel_store<I>** store, const I* kind, const I* count, const I* unused, I* error);
// Answers 0 if `count` panels must be read first, from this one on in the direction "F" or "B".
template <class I>
I find_or_plan(panel_store<I>** store, const I* kind, const I* panel, const I* first_column, const void* starts,
               const I* panels, const char* direction, int64_t* read_place, int64_t* place, I* count, const I* order, I* error,
               int length);

// Null for an unknown code.
template <class I>
const void* find_array(const I* code, kept_arrays** arrays);
template <class I>
void* allocate(const int64_t* bytes);
template <class I>
void release(void** block);
template <class I>
void copy_positions(const I* count, const int64_t* from, int64_t* to);
template <class I>
void read_clock(double* seconds);

}  // namespace nuq::solver::entry

extern "C" {
#define K(name, function, I) NUQ_VISIBLE decltype(nuq::solver::entry::function<I>) name;
#include "direct_solver/exports/disk/panels.def"
#undef K
}
