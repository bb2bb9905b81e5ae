#pragma once

#include <nuq/export.h>

#include "direct_solver/exports/refinement/exports.hpp"
#include "platform/core/solver/records.hpp"

namespace nuq::solver {

// A system whose matrix several processes hold, each with some rows that follow each other. Process 0 has the vectors, one
// behind the other, and the factor of the whole matrix.
template <class I>
struct held_rows {
  std::int64_t communicator = -1;  // -1: this process alone
  I order = 0, vectors = 1;
  matrix_kind kind = matrix_kind::real_positive;
  I* parameters = nullptr;  // of process 0 count

  I first = 0, count = 0;    // the rows here, from 0
  const I* start = nullptr;  // count + 1, whatever they count from
  const I* columns = nullptr;
  const void* values = nullptr;
  bool has_triangle = false;  // the upper one, each row with its diagonal entry first

  void* const* handle = nullptr;  // the rest is process 0's
  I factor_number = 1;
  const void* b = nullptr;
  void* x = nullptr;
};

}  // namespace nuq::solver

extern "C" {
/* Corrects x. All processes call it and get the same status; entry 6 of the parameters gets the number of corrections. */
#define NUQ_DECLARE(prefix, R, I)                                                              \
  NUQ_VISIBLE std::int32_t prefix##pds_refinement_real(const nuq::solver::held_rows<I>* rows); \
  NUQ_VISIBLE std::int32_t prefix##pds_refinement_cmplx(const nuq::solver::held_rows<I>* rows);
NUQ_FOR_EACH_REFINEMENT_BUILD(NUQ_DECLARE)
#undef NUQ_DECLARE
}
