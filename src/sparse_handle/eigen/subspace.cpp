#include "sparse_handle/eigen/subspace.hpp"

#include "platform/core/eigen/routines.hpp"
#include "sparse_handle/eigen/solver.hpp"
#include "sparse_handle/eigen/vectors.hpp"

namespace nuq {
namespace {

// One-based rows with the core layer's integers.
template <class T, class I>
struct long_rows {
  const T* values = nullptr;
  work_array<index_t> rows, columns;

  bool take(I n, const T* from_values, const I* from_rows, const I* from_columns) {
    const I entries = from_rows[n] - from_rows[0];
    values = from_values;
    rows = make_work<index_t>(n + 1);
    columns = make_work<index_t>(entries);
    if (!rows || !columns) return false;
    eigen_routines<T, I>::convert_to_long(n + 1, from_rows, rows.get());
    eigen_routines<T, I>::convert_to_long(entries, from_columns, columns.get());
    return true;
  }
};

constexpr int no_eigenvalues = 1415;

}  // namespace

template <class T, class I>
int find_by_subspace(const subspace_request<T, I>& r) {
  using routines = eigen_routines<T, I>;
  if (r.parameters[NUQ_SPARSE_EIG_LIMIT] == 0) r.parameters[NUQ_SPARSE_EIG_LIMIT] = subspace_limit;
  // Factors are made from what is stored, and ones that aren't would be missing there.
  if (r.of_a.type != NUQ_SPARSE_GENERAL && r.of_a.diagonal == NUQ_SPARSE_UNIT) return NUQ_SPARSE_NOT_SUPPORTED;
  // Blocks of vectors need rows of entries.
  handles::own<I> rows_of_a, rows_of_b;
  sparse_matrix_handle<I>*a = r.a, *b = r.b;
  if (a->format != storage_format::csr) {
    if (const int status = handles::to_rows(a, NUQ_SPARSE_AS_IS, rows_of_a)) return status;
    a = rows_of_a.get();
    if (b) {
      if (const int status = handles::to_rows(b, NUQ_SPARSE_AS_IS, rows_of_b)) return status;
      b = rows_of_b.get();
    }
  }
  if (const int status = routines::optimize_subiter(a, r.of_a, 0)) return status;

  index_t words[core::feast_words];
  nuq_feast_feastinit(words);
  if (!b) words[1] = 16;
  words[2] = words[6] = accuracy_of<T>(r.parameters);
  words[3] = r.parameters[NUQ_SPARSE_EIG_LIMIT];

  // The interval may hold a few less than it should.
  I count = 0;
  T lower, upper;
  for (I wanted = r.k; count < r.k; wanted += wanted / 4 + 1) {
    const I error = b ? routines::gvcount(r.which, r.n, a, r.of_a, b, r.factor, wanted, &count, &lower, &upper)
                      : routines::evcount(r.which, r.n, a, r.of_a, wanted, &count, &lower, &upper);
    if (error != 0) return NUQ_SPARSE_INTERNAL;
    if (wanted >= r.n) break;
  }
  const index_t n = r.n;
  index_t m0 = std::min<index_t>(count + count / (b ? 2 : 4), n);
  if (m0 <= 0) {
    nuq_serv_print(0, no_eigenvalues, 0);
    return NUQ_SPARSE_INTERNAL;
  }

  triangle_rows<T, I> triangle;
  if (const int status = triangle.take(a, r.of_a)) return status;
  long_rows<T, I> long_a, long_b;
  if (!long_a.take(r.n, triangle.values.get(), triangle.rows.get(), triangle.columns.get())) return NUQ_SPARSE_NO_MEMORY;
  if (b && !long_b.take(r.n, r.factor.values, r.factor.rows, r.factor.columns)) return NUQ_SPARSE_NO_MEMORY;

  eigenpair_arrays<T> results;
  index_t m = r.k, loops = 0, info = 0;
  for (T accuracy{};;) {
    if (!results.make_room(m0, n)) return NUQ_SPARSE_NO_MEMORY;
    const auto solve = [&](const auto& routine, auto... second) {
      routine("U", &n, long_a.values, long_a.rows.get(), long_a.columns.get(), second..., words, &accuracy, &loops, &lower,
              &upper, &m0, results.values.get(), results.vectors.get(), &m, results.residuals.get(), &info);
    };
    b ? solve(core::scsrgv, long_b.values, static_cast<const index_t*>(long_b.rows.get()),
              static_cast<const index_t*>(long_b.columns.get()))
      : solve(core::scsrev);
    if (info != core::not_enough_room || m0 >= n) break;
    m0 = std::min(2 * m0, n);
  }
  if (info != 0) return NUQ_SPARSE_INTERNAL;

  *r.found = static_cast<I>(results.take_end(r.which, m, r.k, n, r.values, r.vectors, r.residuals));
  return NUQ_SPARSE_SUCCESS;
}

#define NUQ_INSTANTIATE(p, T, w, I) template int find_by_subspace(const subspace_request<T, I>&);
NUQ_EIGEN_EACH_TYPE(NUQ_INSTANTIATE)
#undef NUQ_INSTANTIATE

}  // namespace nuq
