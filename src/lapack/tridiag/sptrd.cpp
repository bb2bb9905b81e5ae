/*
 * A packed symmetric or Hermitian triangle is unpacked into a square array, reduced there, and
 * packed back into ap with its reflectors, while d, e and tau are filled by the reduction
 * directly. One thread, a small order or failed allocation leads to the core routine, which works
 * on ap itself. That way out stays open because ap is not written before both arrays exist.
 */
#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

// Packed triangles are reduced in a full copy: there all threads work at the speed of products, which takes far less time than
// the copies.
namespace nuq {
namespace {

constexpr index_t columns_at_once = 32;

// copy(first, columns) on threads, with both counted as LAPACK does.
template <class Copy>
void copy_columns(int threads, index_t n, const Copy& copy) {
  run_parts(threads, quotient_up(n, columns_at_once), [&](index_t part) {
    // For n = 100 the parts start at columns 0, 32, 64 and 96, and the last one is clipped to 4
    // columns.
    const range columns = clipped(part * columns_at_once, columns_at_once, n);
    copy(columns.start + 1, columns.length);
  });
}

template <class T>
void hptrd(const char* uplo, const index_t* n, T* ap, real_of<T>* d, real_of<T>* e, T* tau, index_t* info) {
  constexpr routine<T> self("SPTRD", "HPTRD");
  const bool is_upper = same_letter(uplo, 'U');
  if (self.refuses(info, {{1, !is_upper && !same_letter(uplo, 'L')}, {2, *n < 0}}) || *n == 0) return;
  const auto on_one_thread = [&] { core::xhptrd(uplo, n, ap, d, e, tau, info); };
  const double order = static_cast<double>(*n);
  const int threads = paying_threads(nuq_serv_get_max_threads(), order * order * order, 0);
  if (threads <= 1 || *n < self.tuning(query::crossover, uplo, *n)) return on_one_thread();

  const index_t question = -1, one = 1;
  T answer{};
  // With lwork = -1 only the best length comes back in answer. The matrix is not touched, so ap
  // can stand in for the full array that does not exist yet.
  driver::hetrd(uplo, n, ap, n, d, e, tau, &answer, &question, info);
  const index_t lwork = static_cast<index_t>(std::real(answer));
  const work_array<T> full = make_work<T>(*n * *n), work = make_work<T>(lwork);
  if (!full || !work) return on_one_thread();
  // Each part fills whole columns of its own, so the threads share no element of the target.
  copy_columns(threads, *n, [&](index_t first, index_t columns) {
    core::ppunpack(uplo, ap, n, &one, &first, n, &columns, &full[(first - 1) * *n], n);
  });
  driver::hetrd(uplo, n, full.get(), n, d, e, tau, work.get(), &lwork, info);
  copy_columns(threads, *n, [&](index_t first, index_t columns) {
    core::pppack(uplo, ap, n, &one, &first, n, &columns, &full[(first - 1) * *n], n);
  });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(sptrd, hptrd)
