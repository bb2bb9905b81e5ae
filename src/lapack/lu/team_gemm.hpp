#pragma once

#include "blas/shared_kernels.hpp"
#include "lapack/sched/panel_teams.hpp"

// C = alpha A B + beta C by all members of a team, who call this together and find C complete when it returns.
namespace nuq {

enum class product_split { none, rows, columns, depth };

namespace detail {

// Each member multiplies a part of A's columns and B's rows. The partial results are added in the members' order.
template <class T>
bool gemm_in_depth(const team_member& team, index_t m, index_t n, index_t k, T alpha, const T* a, index_t lda, const T* b,
                   index_t ldb, T beta, T* c, index_t ldc) {
  const work_array<T> own = team.leads() ? make_work<T>(team.size * m * n) : nullptr;
  T* const partial = team.from_leader(own.get());
  if (!partial) return false;
  const range depth = team.share_of(k), columns = team.share_of(n);
  const index_t step = 1;
  const T one = 1, zero = 0;
  xgemm("N", "N", &m, &n, &depth.length, &alpha, a + depth.start * lda, &lda, b + depth.start, &ldb, &zero,
        partial + team.rank * m * n, &m);
  team.meet();
  for (index_t j = columns.start; j < columns.end(); ++j) {
    xscal(&m, &beta, c + j * ldc, &step);
    for (int member = 0; member < team.size; ++member) {
      xaxpy(&m, &one, partial + (member * n + j) * m, &step, c + j * ldc, &step);
    }
  }
  team.meet();
  return true;
}

}  // namespace detail

template <class T>
void team_gemm(const team_member& team, product_split split, index_t m, index_t n, index_t k, T alpha, const T* a, index_t lda,
               const T* b, index_t ldb, T beta, T* c, index_t ldc) {
  if (team.size > 1 && split == product_split::depth &&
      detail::gemm_in_depth(team, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc)) {
    return;
  }
  range rows{0, m}, columns{0, n};
  if (split == product_split::rows) {
    rows = team.share_of(m);
  } else if (split == product_split::columns) {
    columns = team.share_of(n);
  } else if (!team.leads()) {
    rows.length = 0;
  }
  if (rows.length > 0 && columns.length > 0) {
    xgemm("N", "N", &rows.length, &columns.length, &k, &alpha, a + rows.start, &lda, b + columns.start * ldb, &ldb, &beta,
          c + rows.start + columns.start * ldc, &ldc);
  }
  team.meet();
}

}  // namespace nuq
