// Subspace iteration with a filter that the caller applies. Each filter leaves little but the eigenvectors of the interval; the
// operator projected on what is left tells them apart. What the iteration is about to do follows from the last request.

#include <numeric>

#include "lapack/drivers.hpp"
#include "platform/core/eigen/routines.hpp"
#include "sparse_handle/eigen/vectors.hpp"

namespace nuq::core {
namespace {

// Finds the eigenpairs of a symmetric operator in an interval without seeing the operator, one
// step per call. Random vectors go out to be filtered, come back to be made orthonormal, go out
// again to be multiplied by the operator, and are then projected and judged, which ends the run or
// asks for another filter. The object is built anew in each call, so the caller must leave the
// blocks, `parameters`, the loop count and the last request untouched between calls, apart from
// what was requested.
enum request : index_t { finished = 0, apply_filter = -100, multiply_vectors = 30 };
enum word { digits = 2, most_loops = 3, first_vector = 23, vector_count = 24, is_absolute = 30 };
constexpr index_t no_memory = -2, not_converged = 2, failed = -3;

// Blocks stand row by row: m0 rows of n elements for routines that count by columns.
template <class T>
struct filtered_subspace {
  index_t n, m0;
  // `work` changes its role: input of the filter, then the operator's products, and at the end the
  // resulting vectors.
  T *work, *second_work, *projected;
  index_t* parameters;
  T lower, upper, size;
  T *values, *vectors, *residuals;
  index_t found = 0, info = 0;

  index_t ask_for_filter() {
    parameters[first_vector] = 1;
    parameters[vector_count] = m0;
    return apply_filter;
  }

  index_t start() {
    random_numbers{{4, 3, 2, 1}}.fill(3, n * m0, work);
    return ask_for_filter();
  }

  // The rows of Q from an LQ factorisation replace the filtered vectors and span the same space.
  // Needs m0 <= n, or unglq refuses.
  index_t orthonormalise() {
    const auto tau = make_work<T>(m0);
    // Hides the member `size`, which bounds the eigenvalues; this one only receives the workspace
    // length.
    T size;
    index_t query = -1;
    driver::gelqf(&m0, &n, vectors, &m0, tau.get(), &size, &query, &info);
    // The query speaks for gelqf alone; the floor of 64 per row also serves unglq.
    const index_t lwork = std::max(static_cast<index_t>(size), 64 * m0);
    const auto scratch = make_work<T>(lwork);
    if (!tau || !scratch) return fail(no_memory);
    driver::gelqf(&m0, &n, vectors, &m0, tau.get(), scratch.get(), &lwork, &info);
    if (info == 0) driver::unglq(&m0, &n, &m0, vectors, &m0, tau.get(), scratch.get(), &lwork, &info);
    if (info != 0) return fail(failed);
    parameters[first_vector] = 1;
    parameters[vector_count] = m0;
    return multiply_vectors;
  }

  // `work` has the products. Both blocks are turned to the eigenvectors of the projected operator, those of the interval first.
  index_t project(index_t loop) {
    const auto order = make_work<index_t>(m0);
    const auto all = make_work<T>(m0), turned = make_work<T>(m0 * m0);
    if (!order || !all || !turned) return fail(no_memory);
    const T one{1}, zero{};
    driver::gemm("N", "T", &m0, &m0, &n, &one, vectors, &m0, work, &m0, &zero, projected, &m0);
    if (!diagonalise(all.get())) return fail(info);

    const auto is_inside = [&](index_t i) { return all[i] >= lower && all[i] <= upper; };
    std::iota(order.get(), order.get() + m0, index_t{0});
    // Partitioning may shuffle the indices, but steqr left the values ascending, so sorting
    // indices sorts values. With values 1, 2, 3, 5 and the interval 1.5 to 4, indices 1 and 2 come
    // first and `found` is 2.
    const index_t* const others = std::partition(order.get(), order.get() + m0, is_inside);
    found = others - order.get();
    std::sort(order.get(), order.get() + found);
    for (index_t i = 0; i < m0; ++i) {
      values[i] = all[order[i]];
      std::copy_n(projected + order[i] * m0, m0, turned.get() + i * m0);
    }
    // Turning the products along with the vectors keeps work = M vectors, so the residuals need no
    // further multiplication.
    for (T* const block : {vectors, work}) {
      driver::gemm("T", "N", &m0, &n, &m0, &one, turned.get(), &m0, block, &m0, &zero, second_work, &m0);
      std::copy_n(second_work, n * m0, block);
    }
    return judge(loop);
  }

 private:
  // Ends the iteration with any code, also with 0 for success.
  index_t fail(index_t code) {
    info = code;
    return finished;
  }

  bool diagonalise(T* all) {
    const auto off_diagonal = make_work<T>(m0), tau = make_work<T>(m0);
    const index_t lwork = 64 * m0;
    const auto scratch = make_work<T>(lwork);
    if (!off_diagonal || !tau || !scratch) return info = no_memory, false;
    driver::hetrd("U", &m0, projected, &m0, all, off_diagonal.get(), tau.get(), scratch.get(), &lwork, &info);
    if (info == 0) orgtr("U", &m0, projected, &m0, tau.get(), scratch.get(), &lwork, &info);
    if (info == 0) steqr("V", &m0, all, off_diagonal.get(), projected, &m0, scratch.get(), &info);
    if (info != 0) info = failed;
    return info == 0;
  }

  // An empty interval leaves `worst` at 0 and so counts as converged.
  index_t judge(index_t loop) {
    double worst = 0;
    for (index_t j = 0; j < found; ++j) {
      double largest = 0;
      for (index_t i = 0; i < n; ++i)
        largest = std::max(largest, std::abs(static_cast<double>(work[i * m0 + j] - values[j] * vectors[i * m0 + j])));
      const double value = std::abs(static_cast<double>(values[j]));
      const bool divides = parameters[is_absolute] == 0 && value > std::numeric_limits<T>::min();
      residuals[j] = static_cast<T>(divides ? largest / value : largest);
      // Against a value near 0 no residual is small.
      const double rounding = 100 * static_cast<double>(std::numeric_limits<T>::epsilon() * size);
      // For doubles with `size` 1 the bound is about 2.2e-14: a residual of 1e-15 at the value
      // 1e-14 is reported as 0.1 but doesn't prolong the iteration.
      if (largest > rounding) worst = std::max(worst, static_cast<double>(residuals[j]));
    }
    // Must follow the residuals, which read the products, and precede every return: the next
    // filter and the final caller both read `work`.
    std::copy_n(vectors, n * m0, work);
    // A full block may hide further eigenvalues, unless it already spans the whole space.
    if (found == m0 && m0 < n) return fail(not_enough_room);
    // Eight digits, for example, ask for residuals below 1e-7.
    if (worst < std::pow(10, 1 - static_cast<double>(parameters[digits]))) return fail(0);
    if (loop >= parameters[most_loops]) return fail(not_converged);
    return ask_for_filter();
  }
};

// Any request other than the two known ones starts afresh, and `loops` counts projections.
template <class T>
index_t next_request(filtered_subspace<T>& space, index_t last, index_t& loops) {
  if (last == apply_filter) return space.orthonormalise();
  if (last == multiply_vectors) return space.project(++loops);
  loops = 0;
  return space.start();
}

}  // namespace
}  // namespace nuq::core

#define NUQ_FILTERED(p, T)                                                                           \
  extern "C" void nuq_feast_##p##feast_srci_pfilter(NUQ_FEAST_ARGS_srci_pfilter(T)) {                \
    nuq::core::filtered_subspace<T> space{*n,     *m0,    work,  second_work, projected, parameters, \
                                          *lower, *upper, *size, values,      vectors,   residuals}; \
    *request = nuq::core::next_request(space, *request, *loops);                                     \
    *m = space.found;                                                                                \
    *info = space.info;                                                                              \
  }
NUQ_FILTERED(s, float)
NUQ_FILTERED(d, double)
