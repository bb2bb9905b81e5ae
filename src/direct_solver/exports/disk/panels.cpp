/*
 * Carries out callers' requests for panels on disk by passing each to one panel_stream of their
 * store, which `kind` selects. A caller looks a panel up first; if it isn't in the buffer, a plan
 * says how many panels fit and where, and read_panels() then fetches them. Failures go to the
 * caller's error word, while results mostly tell counts or whether something was found. Small
 * helpers for memory, positions and the clock complete the set.
 */
#include "direct_solver/exports/disk/panels.hpp"

#include "threading/exported_function.hpp"

#include <algorithm>

namespace nuq::solver::entry {
namespace {

// `kind` must be a value of panel_data: it is cast without a check.
template <class I>
panel_stream<I>& stream(panel_store<I>** store, const I* kind) {
  return (**store)[static_cast<panel_data>(*kind)];
}

// An error from an earlier call stays, so a caller may make several calls and look once. The word
// must be 0 before the first of them.
template <class I>
void keep_first(I* error, int status) {
  if (*error == 0) *error = static_cast<I>(status);
}

}  // namespace

// The result is the number asked for, also when the read failed; only the error word tells.
template <class I>
I read_panel(panel_store<I>** store, const I* kind, const I* panel, const int64_t* count, const int64_t* height,
             const int64_t* columns, void* to, const I*, I* error) {
  keep_first(error, stream(store, kind).read_rows(*panel, *count, *height, *columns, to));
  return static_cast<I>(*count * *columns);
}

template <class I>
I write_panel(panel_store<I>** store, const I* kind, const I* panel, const int64_t* count, const void* from, const I*,
              I* error) {
  keep_first(error, stream(store, kind).write(*panel, *count, from));
  return static_cast<I>(*count);
}

template <class I>
I read_panels(panel_store<I>** store, const I* kind, const I*, const I* first, const I* last, const void*, const I*, void* to,
              const I*, const I*, I* error) {
  // An empty range touches neither the stream nor the error word.
  if (*last < *first) return 0;
  keep_first(error, stream(store, kind).read_window(*first, *last, to));
  return *last - *first + 1;
}

template <class I>
void set_branch(panel_store<I>** store, const I* kind, const I* count, const I* nodes, const I* pairs, const I*, const int64_t*,
                const I*, I* error) {
  if (!stream(store, kind).hold_nodes(static_cast<int>(*count), nodes, pairs)) keep_first(error, transfer::no_window);
}

// With first 3, last 9 and count -1, where 4 panels fit, count becomes 4 and last 6, and the
// answer is 0. Had the caller wanted 5, count would stay 5, last would become 7, and the answer
// would be 1.
template <class I>
I plan_window(panel_store<I>** store, const I* kind, const I* first, const I*, const void*, I* last, const char*,
              int64_t* place, int64_t*, I* count, const I*, I* error, int) {
  const panel_stream<I>& data = stream(store, kind);
  keep_first(error, data.error());
  // An empty range counts as 0 panels without asking the stream.
  const I fitting = *last < *first ? 0 : data.count_that_fit(*first, *last);
  const bool asks = *count < 0, fits = asks || *count <= fitting;
  if (asks) *count = fitting;
  *place = data.window_place();
  *last = *first + *count - 1;
  return fits ? 0 : 1;
}

template <class I>
I find_panel(panel_store<I>** store, const I* kind, const I* panel, const int64_t*, int64_t* place, int64_t* height, const I*,
             I* error) {
  const panel_stream<I>& data = stream(store, kind);
  keep_first(error, data.error());
  const position found = data.place(*panel);
  // 0 means that the panel isn't in the buffer; the caller's place and height then stay as they
  // were. Otherwise the place moves by the panel's shift: if it starts at 1000 in the file and at
  // 200 in the buffer, 1004 becomes 204.
  if (found == 0) return 0;
  *place += found - data.start()(*panel);
  *height = data.start().height(*panel);
  return 1;
}

template <class I>
void begin_sweeps(panel_store<I>** store, const I* kind, const I*, const I*, I* error) {
  panel_stream<I>& data = stream(store, kind);
  data.forget();
  keep_first(error, data.error());
}

// Going backward from panel 7 with 3 panels fitting, panels 5 to 7 are to be read to `read_place`,
// so panel 7 will stand behind 5 and 6, and `place` is moved on by their length. Going forward,
// the panel itself comes first and both places are equal.
template <class I>
I find_or_plan(panel_store<I>** store, const I* kind, const I* panel, const I*, const void*, const I* panels,
               const char* direction, int64_t* read_place, int64_t* place, I* count, const I*, I* error, int) {
  const panel_stream<I>& data = stream(store, kind);
  *place = data.place(*panel);
  if (*place != 0) return 1;
  // The range ends at panel 1 or at the last panel; any letter but B means forward.
  const bool backward = *direction == 'B';
  *count = data.count_that_fit(*panel, backward ? 1 : *panels);
  // If nothing fits, the max below makes the shift 0 instead of using the start of the panel after
  // this one.
  if (*count == 0) keep_first(error, transfer::no_window);
  *read_place = data.window_place();
  *place = *read_place + (backward ? data.start()(*panel) - data.start()(*panel - std::max<I>(*count, 1) + 1) : 0);
  return 0;
}

template <class I>
const void* find_array(const I* code, kept_arrays** arrays) {
  return kept_arrays::has(*code) ? (**arrays)[*code] : nullptr;
}

// The unused type parameter lets K name all functions alike, as function<I>.
template <class>
void* allocate(const int64_t* bytes) {
  // A negative size is refused before the cast, which would make it a huge unsigned one.
  return *bytes < 0 ? nullptr : nuq_serv_allocate(static_cast<std::size_t>(*bytes), 128);
}
template <class>
void release(void** block) {
  nuq_serv_deallocate(*block);
  *block = nullptr;
}
template <class I>
void copy_positions(const I* count, const int64_t* from, int64_t* to) {
  std::copy_n(from, *count, to);
}
template <class>
void read_clock(double* seconds) {
  *seconds = nuq_serv_dsecnd();
}

}  // namespace nuq::solver::entry

#define K(name, function, I) NUQ_EXPORT_AS(name, nuq::solver::entry::function<I>)
#include "direct_solver/exports/disk/panels.def"
#undef K
