#pragma once

#include "blas/scalar.hpp"

// What the Poisson library and the kernels of its transforms agree on. A section of integers says which transform and how long;
// the handle's word points to the plan that the commit has made, which serves all sections of one axis.
namespace nuq::poisson {

enum class trig_kind : index_t {
  sine,       // places 1 to n - 1
  cosine,     // places 0 to n, the ends halved in both directions
  staggered,  // places 0 to n - 1: cosines of points and modes half a place apart, the first point halved
};
struct trig_section {
  trig_kind kind;
  index_t length;
};

}  // namespace nuq::poisson
