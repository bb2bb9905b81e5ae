#pragma once

#include <algorithm>

#include "platform/kernels/fft/plans.hpp"

// Transforms of any number of lines, wherever their elements stand.
namespace nuq::fft {

// Element i of line l has its real part at at[i * step + l * line] and its imaginary part `im` further. So one form serves
// complex arrays (im = 1) and real ones whose elements go in pairs. What is read isn't written.
template <class R>
struct place {
  R* at;
  index_t step, im, line;
};
template <class R>
place<R> complex_place(void* data, index_t step, index_t line) {
  return {static_cast<R*>(data), 2 * step, 1, 2 * line};
}
// With the parts exchanged on the way in and out, a forward transform is a backward one.
template <class R>
place<R> exchanged(place<R> p) {
  return {p.at + p.im, p.step, -p.im, p.line};
}

// Whether each line goes by itself: few ones, those whose elements follow each other, and long ones unless their elements lie
// further apart than the lines.
template <class R>
bool go_alone(const line_plan<R>& plan, const place<R>& from, index_t lines) {
  constexpr index_t shortest_in_sequence = 256;
  if (!plan.has_matrix()) {
    constexpr index_t short_columns = 60;  // four of them take less time side by side, as they stand in memory
    return lines <= (from.line == 2 && plan.length < short_columns ? std::min(width<R> / 4, 3) : width<R> / 4);
  }
  if (plan.length > longest_in_group<R>) return !plan.have_room_as_columns() || from.line >= from.step || lines < width<R> / 4;
  const bool in_sequence = from.step == 2 && plan.is_matrix();
  return (in_sequence && plan.length >= shortest_in_sequence) || lines < width<R> / 2;
}

// `work` has plan.work_bytes() from a multiple of 64 on. Both places may be the same.
template <class R>
void transform_lines(const line_plan<R>& plan, place<R> from, place<R> to, index_t lines, bool backward, R scale, void* work);

// A group of lines in vectors, of whose passes some are done. Each buffer has plan.buffer() elements; returns the one with the
// result.
template <class R>
cvec<R>* transform_vectors(const line_plan<R>& plan, int done, cvec<R>* x, cvec<R>* y);

// A long line as a matrix of m rows and k columns: element j1 + k·j2 stands in column j1, frequency k2 + m·k1 in row k2. First
// the columns, as many from `first` on as a vector holds: each group of as many rows gets their elements `distance` further.
template <class R>
void transform_columns(const line_plan<R>& plan, const place<R>& from, index_t first, cvec<R>* to, index_t distance,
                       cvec<R>* work);
// Then a group of rows, whose elements follow each other.
template <class R>
void transform_rows(const line_plan<R>& plan, cvec<R>* rows, const place<R>& to, index_t first, R scale, cvec<R>* work);

// The frequencies 0 to length/2 of real lines. Those between the ends stand at `at` like complex elements, frequency 1 first;
// the ends are real, and where `end_im` isn't 0 a zero follows them at that distance, as their imaginary part.
template <class R>
struct half_spectrum {
  R* zero;
  R* last;  // only for even lengths
  index_t end_im;
  place<R> at;
};

// Real element i of line l stands at at[i * step + l * line]. The plan is that of half the length if this is even.
template <class R>
struct real_place {
  R* at;
  index_t step, line;
};
template <class R>
void real_forward(const line_plan<R>& plan, index_t length, real_place<R> from, const half_spectrum<R>& to, index_t lines,
                  R scale, void* work);
// `from_other_threads`: these have just written the lines, which are transformed in place.
template <class R>
void real_backward(const line_plan<R>& plan, index_t length, const half_spectrum<R>& from, real_place<R> to, index_t lines,
                   R scale, void* work, bool from_other_threads = false);

}  // namespace nuq::fft
