#pragma once

#include "blas/scalar.hpp"

// What the Poisson library and the kernels of its transforms agree on. A section of integers says which transform and how long;
// the handle's word points to the plan that the commit has made, which serves all sections of one axis.
namespace nuq::poisson {

enum class trig_kind : index_t {
  sine,       // places 1 to n - 1
  cosine,     // places 0 to n, the ends halved in both directions
  staggered,  // places 0 to n - 1: cosines of points and modes half a place apart, the first point halved
  periods,    // whole periods in the grid itself, described by a `period_section`
};
struct trig_section {
  trig_kind kind;
  index_t length;
  // The buffer has a group of lines, the same element of all of them side by side.
  index_t is_group;
};

// Points 0 to n - 1 of each line become the cosine and sine parts of frequency k in places 2k and 2k + 1. The highest frequency
// has no sine part and stands in place 1, where frequency 0 has none.
struct period_section {
  trig_kind kind;
  index_t length;
  index_t step, distance;  // from point to point, from line to line
  index_t lines;
};

// Lines in a group: as many as a vector has elements.
template <class R>
inline constexpr index_t group_of_lines = 64 / sizeof(R);

}  // namespace nuq::poisson
