/*
 * Panels of columns are reduced by latrd, which leaves their vectors V in the matrix and W in
 * work; a rank-2k update then applies both to the remaining triangle, and hetd3 reduces what is
 * left at the end. Since each panel reuses work for its W, its update has to come before the next
 * panel.
 */
#include "blas/round_up.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/common/workspace.hpp"
#include "lapack/drivers.hpp"
#include "lapack/solve/right_sides.hpp"
#include "lapack/tridiag/columns.hpp"
#include "threading/local_threads.hpp"

// Reduction to tridiagonal form: panels of columns, each followed by one update of the rest, and the last columns one by one.
namespace nuq {
namespace {

// Panels of `nb` columns until `rest` of them are left.
struct panels {
  // With rest equal to n there are no panels, and hetd3 takes the whole matrix.
  index_t nb, rest;
};

template <class T>
panels cut(const routine<T>& self, const char* uplo, index_t n, index_t nb, int threads, index_t lwork) {
  if (nb < 2 || nb >= n) return {1, n};
  const index_t least_rest = std::max(nb, self.tuning(query::crossover, uplo, n, threads));
  if (least_rest >= n) return {nb, n};
  // W needs n elements for each panel column, so a short work array narrows the panel: n = 1000
  // and lwork = 16500 leave nb = 16.
  if (lwork < n * nb) {
    nb = std::max<index_t>(1, lwork / n);
    if (nb < self.tuning(query::smallest_block, uplo, n)) return {nb, n};
  }
  // The panels must cover a multiple of nb: for n = 1000, nb = 32 and least_rest = 300, the 700
  // columns become 704 and rest is 296. It stays positive because least_rest is at least nb.
  return {nb, n - round_up(n - least_rest, nb)};
}

// A := A - V W^H - W V^H for the part of this order that the panel leaves.
template <class T>
void update(const triangle<T>& t, index_t order, index_t nb, const T* w) {
  const T minus_one = -1;
  const real_of<T> one = 1;
  const index_t first = t.corner(order);
  // V lies right behind the remaining triangle for upper, and in the nb columns before it for
  // lower.
  const T* const vectors = &t.at(first, t.is_upper ? order : first - nb);
  T* const rest = &t.at(first, first);
  // Rows of W count from the corner of the panel's own matrix, not of the whole one, so a lower
  // triangle skips nb rows at every panel.
  const T* const w_rows = w + (t.is_upper ? 0 : nb);
  if constexpr (is_complex<T>) {
    driver::her2k(t.uplo(), "N", &order, &nb, &minus_one, vectors, &t.lda, w_rows, &t.n, &one, rest, &t.lda);
  } else {
    driver::syr2k(t.uplo(), "N", &order, &nb, &minus_one, vectors, &t.lda, w_rows, &t.n, &one, rest, &t.lda);
  }
}

template <class T>
void hetrd(const char* uplo, const index_t* n, T* a, const index_t* lda, real_of<T>* d, real_of<T>* e, T* tau, T* work,
           const index_t* lwork, index_t* info) {
  constexpr routine<T> self("SYTRD", "HETRD");
  const int threads = nuq_serv_get_max_threads();
  if (threads <= 1 || *n < self.tuning(query::crossover, uplo, -1)) {
    return core::xhetrd(uplo, n, a, lda, d, e, tau, work, lwork, info);
  }
  const bool is_question = *lwork == -1;
  if (self.refuses(
          info,
          {{1, !is_one_of(uplo, "UL")}, {2, *n < 0}, {4, *lda < std::max<index_t>(1, *n)}, {9, *lwork < 1 && !is_question}})) {
    return;
  }
  const index_t best_nb = self.tuning(query::block, uplo, *n, threads);
  answer_length(work, *n == 0 && !is_question ? 1 : *n * best_nb);
  if (is_question || *n == 0) return;

  const triangle<T> matrix{same_letter(uplo, 'U'), *n, a, *lda};
  const auto [nb, rest] = cut(self, uplo, *n, best_nb, threads, *lwork);
  // The order lands exactly on rest, since cut made the difference a multiple of nb.
  for (index_t order = *n; order > rest; order -= nb) {
    const index_t first = matrix.corner(order), left = order - nb;
    {
      index_t useful = cores_left(threads);
      if (matrix.is_upper && nuq_serv_get_dynamic()) {  // there are answers for upper triangles alone
        useful = std::min(useful, self.tuning(query::thread_cap, uplo, *n, left + 1, threads));
      }
      const local_threads cap(static_cast<int>(useful));
      driver::latrd(uplo, &order, &nb, &matrix.at(first, first), lda, e + first, tau + first, work, n);
      update(matrix, left, nb, work);
    }
    // The update reads the 1 in each v, so e can go back into its place only now. For order 1000
    // and nb 32, reduced runs from 999 down to 968.
    for (index_t reduced = order - 1; reduced >= left; --reduced) {
      const column_step<T> step(matrix, reduced);
      step.v[step.head] = e[step.place];
      d[step.column] = std::real(step.v[step.column]);
    }
  }
  const index_t first = matrix.corner(rest);
  index_t ignored;
  driver::hetd3(uplo, &rest, &matrix.at(first, first), lda, d + first, e + first, tau + first, &ignored);
  // The panels have used work for W, so the length is written once more.
  answer_length(work, *n * best_nb);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(sytrd, hetrd)
