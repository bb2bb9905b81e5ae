#pragma once

#include "platform/core/solver/analysis/matrix_pattern.hpp"

// Finds out everything about a factor that doesn't depend on the matrix's values, and writes it into an empty record. Answers
// with a status; after a failure the record is only good for release.
extern "C" {
NUQ_VISIBLE int nuq_core_analyse(nuq::solver::solver_record<std::int64_t>* record,
                                 const nuq::solver::matrix_pattern<std::int64_t>* matrix,
                                 const nuq::solver::analysis_settings* settings);
NUQ_VISIBLE int nuq_core_analyse_lp64(nuq::solver::solver_record<std::int32_t>* record,
                                      const nuq::solver::matrix_pattern<std::int32_t>* matrix,
                                      const nuq::solver::analysis_settings* settings);
}

namespace nuq::solver {

template <class I>
int analyse(solver_record<I>& record, const matrix_pattern<I>& matrix, const analysis_settings& settings) {
  if constexpr (sizeof(I) == 8) {
    return nuq_core_analyse(&record, &matrix, &settings);
  } else {
    return nuq_core_analyse_lp64(&record, &matrix, &settings);
  }
}

}  // namespace nuq::solver
