#include "blas/shared_kernels.hpp"
#include "lapack/chol/in_place.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/solve/right_sides.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/work_array.hpp"

// Solution from a packed Cholesky factor. Threads take columns of B. With enough of them, a thread unpacks the factor, panel by
// panel, for level 3 routines; otherwise it solves them side by side on the packed factor.
namespace nuq {
namespace {

using ints = const index_t*;

// Columns from which unpacking pays.
constexpr index_t fewest_for_panels = 6;

// Solves with the factor and its conjugate transpose. A step of either sweep needs one panel, some columns of the factor.
template <class T>
class panel_solver {
 public:
  panel_solver(const char* uplo, index_t n, const T* ap, index_t width, T* work)
      : uplo_(uplo), is_upper_(same_letter(uplo, 'U')), n_(n), ap_(ap), width_(width), work_(work) {}

  void solve(index_t columns, T* b, index_t ldb) const {
    const target x{columns, b, ldb};
    for_each_block({0, n_}, width_, false, [&](range panel) { is_upper_ ? gather(panel, x) : scatter(panel, x); });
    for_each_block({0, n_}, width_, true, [&](range panel) { is_upper_ ? scatter(panel, x) : gather(panel, x); });
  }

 private:
  struct target {
    index_t columns;
    T* b;
    index_t ldb;
  };

  // Takes what the rows already solved, above or below the panel, contribute to it, and solves it with U^H or L^H.
  void gather(range panel, const target& x) const {
    const range solved = is_upper_ ? range{0, panel.start} : range{panel.end(), n_ - panel.end()};
    const window w = unpack(panel);
    const T one = 1, minus_one = -1;
    xgemm("C", "N", &panel.length, &x.columns, &solved.length, &minus_one, w.at(solved.start), &w.ld, x.b + solved.start,
          &x.ldb, &one, x.b + panel.start, &x.ldb);
    xtrsm("L", uplo_, "C", "N", &panel.length, &x.columns, &one, w.at(panel.start), &w.ld, x.b + panel.start, &x.ldb);
  }

  // Solves the panel with U or L and takes its contribution from the rows that are still to be solved.
  void scatter(range panel, const target& x) const {
    const range later = is_upper_ ? range{0, panel.start} : range{panel.end(), n_ - panel.end()};
    const window w = unpack(panel);
    const T one = 1, minus_one = -1;
    xtrsm("L", uplo_, "N", "N", &panel.length, &x.columns, &one, w.at(panel.start), &w.ld, x.b + panel.start, &x.ldb);
    xgemm("N", "N", &later.length, &x.columns, &panel.length, &minus_one, w.at(later.start), &w.ld, x.b + panel.start, &x.ldb,
          &one, x.b + later.start, &x.ldb);
  }

  struct window {
    T* start;
    index_t first, ld;
    T* at(index_t row) const { return start + (row - first); }
  };
  // Some columns of the factor with all rows of the triangle that they have.
  window unpack(range panel) const {
    const index_t first = is_upper_ ? 0 : panel.start, rows = is_upper_ ? panel.end() : n_ - panel.start;
    const index_t row = first + 1, column = panel.start + 1;
    core::ppunpack(uplo_, ap_, &n_, &row, &column, &rows, &panel.length, work_, &n_);
    return {work_, first, n_};
  }

  const char* const uplo_;
  const bool is_upper_;
  const index_t n_;
  const T* const ap_;
  const index_t width_;
  T* const work_;
};

template <class T>
void pptrs(const char* uplo, ints n, ints nrhs, const T* ap, T* b, ints ldb, index_t* info) {
  constexpr routine<T> self("PPTRS");
  if (self.refuses(info, {{1, !is_one_of(uplo, "UL")}, {2, *n < 0}, {3, *nrhs < 0}, {6, *ldb < std::max<index_t>(*n, 1)}}) ||
      *n == 0 || *nrhs == 0) {
    return;
  }
  if (*n <= self.tuning(query::crossover, "  ", *n, *nrhs)) return core::xpptrs(uplo, n, nrhs, ap, b, ldb, info);
  const int threads = solving_threads<T>(*nrhs, static_cast<double>(*n) * *n);
  const index_t width = std::min(self.tuning(query::block, "Memory", *n, *nrhs, threads), *n), length = *n * width;
  const work_array<T> work = *nrhs / threads >= fewest_for_panels ? make_work<T>(threads * length) : nullptr;
  run_region(threads, [&](int rank, int size) {
    const range share = split::balanced(*nrhs, size, rank);
    T* const own = b + share.start * *ldb;
    if (work) {
      panel_solver<T>(uplo, *n, ap, width, work.get() + rank * length).solve(share.length, own, *ldb);
    } else if (share.length > 1) {
      cholesky::in_place_solution<T>(uplo, *n, ap).solve(share.length, own, *ldb);
    } else {
      index_t nothing_new;  // arguments have been tested
      core::xpptrs(uplo, n, &share.length, ap, own, ldb, &nothing_new);
    }
  });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(pptrs, pptrs)
