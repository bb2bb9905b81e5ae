// y = A x by all processes, each of which has the whole matrix. One vector: each process multiplies rows with an even share of
// the entries. Several: each multiplies some of the vectors.

#include "direct_solver/exports/processes/structure.hpp"
#include "direct_solver/processes/input_output/pieces.hpp"
#include "direct_solver/solve/classic_products.hpp"
#include "sparse_blas/split.hpp"

namespace nuq::distributed {
namespace {

template <class T, class I>
struct spread_product {
  const group& processes;
  I n, matrix_type;
  const I *starts, *columns;
  const T* values;
  T *x, *y;

  int run(I vectors) const {
    const portions parts(processes.size());
    if (!all_have(processes, static_cast<bool>(parts))) return solver::status::out_of_memory;
    vectors == 1 ? share_rows(parts) : share_vectors(vectors, parts);
    return 0;
  }

 private:
  bool has_triangle() const { return matrix_type % 2 == 0; }
  bool is_hermitian() const { return is_complex<T> && matrix_type != 6; }

  void share_rows(const portions& parts) const {
    const auto rows_of = [&](int p) { return split::rows_by_entries(starts, n, processes.size(), p); };
    const range rows = rows_of(processes.rank());
    processes.broadcast(x, n);
    if (has_triangle()) {
      multiply_triangle(rows);
      processes.sum_at(0, y, n);
      return;
    }
    multiply("N", rows, x, T{0}, y);
    for (int p = 0; p < processes.size(); ++p) parts.set(p, rows_of(p).start, p > 0 ? rows_of(p).length : 0);
    const bool is_root = processes.rank() == 0;
    processes.gather(is_root ? nullptr : y, is_root ? 0 : rows.length, y, parts.counts(), parts.starts());
  }

  // The rows as a general matrix, whatever they are.
  void multiply(const char* operation, range rows, const T* from, T beta, T* to) const {
    const I count = static_cast<I>(rows.length);
    const T one{1};
    const std::int64_t before = starts[rows.start] - starts[0];
    const I* const first = starts + rows.start;
    csrmv<T, I>(operation, &count, &n, &one, "GUNF", values + before, columns + before, first, first + 1, from, &beta, to);
  }

  // `rows` of the triangle, and the columns below the diagonal that these rows stand for.
  void multiply_triangle(range rows) const {
    std::fill_n(y, n, T{});
    if (rows.length == 0) return;
    multiply("N", rows, x, T{0}, y + rows.start);
    multiply(is_hermitian() ? "C" : "T", rows, x + rows.start, T{1}, y);
    for (std::int64_t i = rows.start; i < rows.end(); ++i) y[i] -= values[starts[i] - starts[0]] * x[i];  // counted twice
  }

  // Process 0 already has its vectors, the first ones. Where they can't be shared evenly, it has one less than others.
  void share_vectors(I vectors, const portions& parts) const {
    const bool is_root = processes.rank() == 0;
    const std::int64_t size = processes.size(), even = vectors / size, left = vectors % size, first = even > 0 ? 1 : 0;
    I mine = 0;
    std::int64_t next = 0;
    for (int p = 0; p < size; ++p) {
      const std::int64_t count = even + (p >= first && p < first + left ? 1 : 0);
      parts.set(p, next * n, p > 0 ? count * n : 0);
      if (p == processes.rank()) mine = static_cast<I>(count);
      next += count;
    }
    const std::int64_t moved = is_root ? 0 : std::int64_t{mine} * n;
    processes.scatter(x, parts.counts(), parts.starts(), is_root ? nullptr : x, moved);
    if (mine > 0) {
      const T one{1}, zero{};
      const char* const descriptor = !has_triangle() ? "GUNF" : is_hermitian() ? "HUNF" : "SUNF";
      csrmm<T, I>("N", &n, &mine, &n, &one, descriptor, values, columns, starts, starts + 1, x, &n, &zero, y, &n);
    }
    processes.gather(is_root ? nullptr : y, moved, y, parts.counts(), parts.starts());
  }
};

// Where `calls_others`, the other processes wait for a word outside, and join the product when it is 1.
template <class T, bool calls_others, class I>
void multiply(I* status, I n, I vectors, I matrix_type, const I* starts, const I* columns, const void* values, void* x, void* y,
              std::int32_t communicator) {
  const group processes(communicator);
  *status = solver::status::invalid;
  if (!processes) return;
  if (I product = 1; calls_others && processes.rank() == 0) processes.broadcast(&product, 1);
  const spread_product<T, I> product{
      processes, n, matrix_type, starts, columns, static_cast<const T*>(values), static_cast<T*>(x), static_cast<T*>(y)};
  *status = product.run(vectors);
}

}  // namespace
}  // namespace nuq::distributed

#define NUQ_PRODUCT(name, T, I)                                                                                    \
  void name(I* status, const I* n, const I* vectors, const I* matrix_type, const I*, const void*, const I* starts, \
            const I* columns, const void* values, void* x, void* y, void*, const std::int32_t* communicator) {     \
    constexpr bool calls_others = sizeof(nuq::real_of<T>) + sizeof(I) < 16; /* all builds but the first */         \
    nuq::distributed::multiply<T, calls_others>(status, *n, *vectors, *matrix_type, starts, columns, values, x, y, \
                                                *communicator);                                                    \
  }
#define NUQ_PRODUCTS(prefix, R, I)         \
  NUQ_PRODUCT(prefix##amuxy_czarelo, R, I) \
  NUQ_PRODUCT(prefix##c_amuxy_czarelo, std::complex<R>, I)
NUQ_FOR_EACH_SPREAD_BUILD(NUQ_PRODUCTS)
