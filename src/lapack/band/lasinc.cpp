#include <nuq/service.h>

#include "blas/round_up.hpp"
#include "blas/shared_kernels.hpp"
#include "blas/split.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"

// The reflectors that a few sweeps down a band matrix have left, applied to Q or P. Those at the same level of all these sweeps
// begin one row after the other: their product is a small matrix, by which a strip of Q is multiplied.
namespace nuq {
namespace {

template <class T>
struct sweep_reflectors {
  index_t extent, sweeps;      // rows on which they act; how many sweeps
  index_t first_length, step;  // of the first level's reflectors; of the others, which is also their distance
  const T *a, *tau;
  index_t along, across;  // from a vector's element to the next one, and from sweep to sweep

  index_t levels() const { return step > 1 && extent > first_length ? 1 + quotient_up(extent - first_length, step) : 1; }

  // A level's rows. Reflectors of a single element do nothing.
  range rows_of(index_t level) const {
    const index_t start = start_of(level), count = count_of(level);
    return {start, count <= 0 ? 0 : std::min(length_of(level) - 1 + count, extent - start)};
  }

  // H1 H2 ..., of the order that rows_of tells.
  void multiply_out(index_t level, T* product, index_t ld) const {
    const range rows = rows_of(level);
    for (index_t j = 0; j < rows.length; ++j) {
      std::fill_n(product + j * ld, rows.length, T{});
      product[j * (ld + 1)] = 1;
    }
    const index_t unit = 1;
    for (index_t s = count_of(level) - 1; s >= 0; --s) {
      const T *const head = a + s * across + (rows.start + s) * along, *const v = head + along;
      const T factor = level == 0 ? tau[s] : *head;
      if (factor == T{}) continue;
      const index_t rest = std::min(length_of(level), rows.length - s) - 1;
      for (index_t j = s; j < rows.length; ++j) {
        T* const column = product + s + j * ld;
        const T change = -factor * (*column + xdot(&rest, v, &along, column + 1, &unit));
        *column += change;
        xaxpy(&rest, &change, v, &along, column + 1, &unit);
      }
    }
  }

 private:
  index_t start_of(index_t level) const { return level == 0 ? 0 : first_length + (level - 1) * step; }
  index_t length_of(index_t level) const { return level == 0 ? first_length : step; }
  index_t count_of(index_t level) const { return length_of(level) == 1 ? 0 : std::min(sweeps, extent - 1 - start_of(level)); }
};

template <class T>
void lasinc(const char* job, const index_t* layout, const index_t* nv, const index_t* kg, const index_t* l1, const index_t* lb,
            const T* a, const index_t* lda, const T* tau, const index_t* nx, T* x, const index_t* ldx, const index_t* nslot,
            T* t, const index_t* ldt, T* w, const index_t* ldw) {
  if (std::min({*nv, *kg, *l1, *lb}) <= 0 || *nx <= 0) return;
  const bool is_by_columns = same_letter(job, 'C'), is_on_the_right = is_by_columns == (*layout > 0);
  const sweep_reflectors<T> reflectors{*nv, *kg, *l1, *lb, a, tau, is_by_columns ? 1 : *lda, is_by_columns ? *lda : 1};
  const index_t levels = reflectors.levels(), slots = std::max<index_t>(1, *ldt / *nslot);
  const double operations = 4.0 * static_cast<double>(*nv) * static_cast<double>(*nx) * static_cast<double>(*kg);
  nuq_barrier meeting;
  run_region(paying_threads(nuq_serv_get_max_threads(), operations, 0), [&](int rank, int size) {
    const range share = split::balanced(*nx, size, rank);
    const T one = 1, zero = 0;
    // Deeper levels first: a later sweep's reflector overlaps the next level of the sweep before by one row.
    for_each_block({0, levels}, std::min<index_t>(slots, size), true, [&](range batch) {
      for (index_t i = rank; i < batch.length; i += size) reflectors.multiply_out(batch.start + i, t + i * *nslot, *ldt);
      nuq_barrier_wait(&meeting, rank, size);
      for (index_t i = batch.length - 1; i >= 0; --i) {
        const range rows = reflectors.rows_of(batch.start + i);
        const T* const product = t + i * *nslot;
        if (rows.length == 0 || share.length == 0) continue;
        T* const strip = is_on_the_right ? x + share.start + rows.start * *ldx : x + rows.start + share.start * *ldx;
        T* const result = w + share.start * (is_on_the_right ? 1 : *ldw);
        if (is_on_the_right) {
          xgemm("N", "N", &share.length, &rows.length, &rows.length, &one, strip, ldx, product, ldt, &zero, result, ldw);
          core::xlacpy("A", &share.length, &rows.length, result, ldw, strip, ldx);
        } else {
          xgemm("T", "N", &rows.length, &share.length, &rows.length, &one, product, ldt, strip, ldx, &zero, result, ldw);
          core::xlacpy("A", &rows.length, &share.length, result, ldw, strip, ldx);
        }
      }
      nuq_barrier_wait(&meeting, rank, size);
    });
  });
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT_REAL(lasinc)
