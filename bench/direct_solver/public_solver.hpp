#pragma once

#include <nuq/direct_solver.h>

#include "direct_solver/references.hpp"

namespace nuq::bench {

// Our solver as its callers see it. It refines no solution, since the references don't either.
class public_solver {
 public:
  explicit public_solver(const real_matrix& a) : matrix(a.one_based()) {}
  ~public_solver() { run(NUQ_PDS_RELEASE); }
  public_solver(const public_solver&) = delete;
  public_solver& operator=(const public_solver&) = delete;

  // `changes` lists the rows with new values; null: all may have some.
  void run(std::int32_t phase, std::int32_t columns = 0, double* b = nullptr, double* x = nullptr,
           std::int32_t* changes = nullptr) {
    const std::int32_t one = 1, silent = 0;
    std::int32_t error, parameters[64] = {1};
    parameters[NUQ_PDS_CHANGED_ROWS] = changes != nullptr;
    parameters[NUQ_PDS_OUT_OF_CORE] = is_on_disk;
    parameters[NUQ_PDS_SCHUR_COMPLEMENT] = !chosen.empty();
    if (!chosen.empty()) changes = chosen.data();
    nuq_pds_lp64_zarelo(handle_, &one, &one, &matrix.kind, &phase, &matrix.n, matrix.values.data(), matrix.row_start.data(),
                        matrix.columns.data(), changes, &columns, parameters, &silent, b, x, &error);
    if (error != NUQ_PDS_DONE) std::fprintf(stderr, "phase %d failed with %d\n", phase, error);
  }

  real_matrix matrix;
  bool is_on_disk = false;
  std::vector<std::int32_t> chosen;  // 1 marks rows whose Schur complement a factorisation writes to x

 private:
  void* handle_[64] = {};
};

}  // namespace nuq::bench
