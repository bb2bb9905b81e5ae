#include "blas/batch/plan.hpp"
#include "blas/drivers.hpp"
#include "blas/exports.hpp"
#include "blas/gemm/operands.hpp"
#include "blas/kernels.hpp"
#include "blas/threads.hpp"

// Many independent products in one call. Small ones run whole on one thread each; large ones are cut, or left one after the
// other to the driver that spreads a single product over all threads.
namespace nuq::batch {
namespace {

// One matrix for each problem of the batch: addresses in an array, or equal steps from the first matrix.
template <class T>
class matrices {
 public:
  matrices() = default;
  explicit matrices(T* const* addresses) : addresses_(addresses) {}
  matrices(T* first, index_t step) : first_(first), step_(step) {}
  T* operator[](index_t problem) const { return addresses_ ? addresses_[problem] : first_ + problem * step_; }

 private:
  T* const* addresses_ = nullptr;
  T* first_ = nullptr;
  index_t step_ = 0;
};

template <class T>
struct gemm_group {
  index_t problems;
  const char* transa;
  const char* transb;
  index_t m, n, k;
  const T* alpha;
  matrices<const T> a;
  index_t lda;
  matrices<const T> b;
  index_t ldb;
  const T* beta;
  matrices<T> c;
  index_t ldc;

  template <class Gemm>
  void multiply(const Gemm& gemm, index_t problem) const {
    gemm(transa, transb, &m, &n, &k, alpha, a[problem], &lda, b[problem], &ldb, beta, c[problem], &ldc);
  }
  // Only these rows and columns of C.
  template <class Gemm>
  void multiply_part(const Gemm& gemm, index_t problem, range rows, range columns) const {
    gemm(transa, transb, &rows.length, &columns.length, &k, alpha, element_of(transa, a[problem], lda, rows.start, 0), &lda,
         element_of(transb, b[problem], ldb, 0, columns.start), &ldb, beta, c[problem] + rows.start + columns.start * ldc,
         &ldc);
  }

  // op(A) times a column that is stored as one.
  bool is_vector() const { return n == 1 && same_letter(transb, 'N') && k != 0; }
  template <class Gemv>
  void multiply_vector(const Gemv& gemv, index_t problem, range rows) const {
    const index_t one = 1;
    const bool stored = same_letter(transa, 'N');
    gemv(transa, stored ? &rows.length : &k, stored ? &k : &rows.length, alpha,
         element_of(transa, a[problem], lda, rows.start, 0), &lda, b[problem], &one, beta, c[problem] + rows.start, &one);
  }

  double cost() const { return static_cast<double>(m) * static_cast<double>(n) * static_cast<double>(k); }

  // For pieces, the longer side of C is cut.
  bool is_cut_by_rows() const { return m > n; }
  index_t pieces(int threads) const {
    const index_t side = std::max(m, n), longest = is_cut_by_rows() ? 1920 : 256;
    if (side <= 0) return 1;
    index_t block = std::max<index_t>(quotient_up(side * problems, threads), 32);
    while (block > longest) block /= 2;
    block = std::min(block, side);
    return block >= 64 ? quotient_up(side, block) : side / block;
  }
};

template <class T>
struct gemm_groups {
  index_t count;
  integers sizes;
  const char* transa;
  const char* transb;
  integers m, n, k;
  const T* alpha;
  matrices<const T> a;
  integers lda;
  matrices<const T> b;
  integers ldb;
  const T* beta;
  matrices<T> c;
  integers ldc;

  gemm_group<T> operator[](index_t g) const {
    return {std::max<index_t>(sizes[g], 0),
            transa + g,
            transb + g,
            m[g],
            n[g],
            k[g],
            alpha + g,
            a,
            lda[g],
            b,
            ldb[g],
            beta + g,
            c,
            ldc[g]};
  }
};

template <class T>
int threads_for(const gemm_groups<T>& batch) {
  double work = 0, bytes = 0;
  for (index_t g = 0; g < batch.count; ++g) {
    const gemm_group<T> group = batch[g];
    const double problems = static_cast<double>(group.problems);
    work += problems * product_work<T>(group.m, group.n, group.k);
    bytes += problems * static_cast<double>((group.m + group.n) * group.k * index_t{sizeof(T)});
  }
  return std::max(blas_threads(work, bytes), 1);
}

template <class T>
bool are_vectors(const gemm_groups<T>& batch) {
  for (index_t g = 0; g < batch.count; ++g)
    if (!batch[g].is_vector()) return false;
  return true;
}

constexpr auto rows_of = [](const auto& group) { return std::max<index_t>(group.m, 0); };

template <class T>
void multiply_vectors(const gemm_groups<T>& batch) {
  if (is_single_problem(batch)) return batch[0].multiply_vector(driver::gemv, 0, {0, batch[0].m});
  const int threads = threads_for(batch);
  const auto multiply = [](const gemm_group<T>& group, index_t problem, range rows) {
    group.multiply_vector(xgemv, problem, rows);
  };
  if (threads == 1 || batch.count == 1)
    return share_problems(batch, threads, [&](const auto& group, index_t problem) { multiply(group, problem, {0, group.m}); });
  const numbering rows(batch, rows_of);
  rows.share_chunks(threads, rows.long_chunk(), multiply);
}

struct batch_cost {
  double largest = 0;  // of a problem
  index_t largest_problems = 0;
  double total = 0;

  template <class T>
  explicit batch_cost(const gemm_groups<T>& batch) {
    for (index_t g = 0; g < batch.count; ++g) {
      const gemm_group<T> group = batch[g];
      total += static_cast<double>(group.problems) * group.cost();
      if (group.cost() <= largest) continue;
      largest = group.cost();
      largest_problems = group.problems;
    }
  }

  // One problem would keep its thread busy while the others wait.
  bool is_in_one_problem(int threads) const { return largest_problems > 0 && largest * threads > total; }
  // The largest problems can be dealt out evenly, and the others make up a twentieth of all work at least.
  bool divides_without_cuts(int threads) const {
    return largest_problems % threads == 0 && 0.95 * total > largest * static_cast<double>(largest_problems);
  }
};

template <class T, class Kernel>
void multiply_in_pieces(const gemm_groups<T>& batch, int threads, const Kernel& kernel) {
  constexpr index_t line = 64 / sizeof(T);
  const numbering pieces(batch, [&](const gemm_group<T>& group) { return group.pieces(threads); });
  pieces.share_chunks(threads, 1, [&](const gemm_group<T>& group, index_t problem, range piece) {
    range rows{0, group.m}, columns{0, group.n};
    range& cut = group.is_cut_by_rows() ? rows : columns;
    cut = split::rounded_up(cut.length, group.pieces(threads), piece.start, line);
    group.multiply_part(kernel, problem, rows, columns);
  });
}

// `kernel` stays on its thread, `driver` takes as many as it likes.
template <class T, class Kernel, class Driver>
void multiply(const gemm_groups<T>& batch, const Kernel& kernel, const Driver& driver) {
  if (batch.count < 1) return;
  const gemm_group<T> first = batch[0];
  if (is_single_problem(batch)) return first.multiply(driver, 0);

  const int threads = threads_for(batch);
  const auto multiply_whole = [&] {
    share_problems(batch, threads, [&](const auto& group, index_t problem) { group.multiply(kernel, problem); });
  };
  if (threads == 1) return multiply_whole();
  const batch_cost cost(batch);
  if (batch.count == 1) {
    if (first.problems >= threads) return multiply_whole();
    if (first.m > 31 * threads && first.n == first.m && first.k == first.m) {
      for (index_t problem = 0; problem < first.problems; ++problem) first.multiply(driver, problem);
      return;
    }
  } else {
    const numbering rows(batch, rows_of);
    const index_t chunk = rows.long_chunk();
    if (rows.chunks(chunk) >= threads && !cost.is_in_one_problem(threads)) {
      return rows.share_chunks(threads, chunk, [&](const auto& group, index_t problem, range part) {
        group.multiply_part(kernel, problem, part, {0, group.n});
      });
    }
  }
  if (cost.divides_without_cuts(threads)) return multiply_whole();
  multiply_in_pieces(batch, threads, kernel);
}

template <class T>
gemm_groups<T> groups_of(const char* transa_array, const char* transb_array, const void* m_array, const void* n_array,
                         const void* k_array, const T* alpha_array, const T* const* a_array, const void* lda_array,
                         const T* const* b_array, const void* ldb_array, const T* beta_array, T* const* c_array,
                         const void* ldc_array, const void* group_count, const void* group_size_array, int narrow) {
  const auto array = [&](const void* values) { return integers(values, narrow != 0); };
  return {array(group_count)[0],
          array(group_size_array),
          transa_array,
          transb_array,
          array(m_array),
          array(n_array),
          array(k_array),
          alpha_array,
          matrices<const T>(a_array),
          array(lda_array),
          matrices<const T>(b_array),
          array(ldb_array),
          beta_array,
          matrices<T>(c_array),
          array(ldc_array)};
}

template <class T>
void gemm_batch(auto... arguments) {
  const gemm_groups<T> batch = groups_of(arguments...);
  if (are_vectors(batch)) return multiply_vectors(batch);
  multiply(batch, xgemm, driver::gemm);
}

template <class T>
void gemm3m_batch(auto... arguments) {
  multiply(groups_of(arguments...), xgemm3m, driver::gemm3m);
}

template <class T>
void gemm_batch_strided(const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k,
                        const T* alpha, const T* a, const index_t* lda, const index_t* stridea, const T* b, const index_t* ldb,
                        const index_t* strideb, const T* beta, T* c, const index_t* ldc, const index_t* stridec,
                        const index_t* batch_size) {
  const auto array = [](const index_t* value) { return integers(value, false); };
  const gemm_groups<T> batch{1,         array(batch_size), transa,     transb,        array(m),   array(n), array(k),
                             alpha,     {a, *stridea},     array(lda), {b, *strideb}, array(ldb), beta,     {c, *stridec},
                             array(ldc)};
  if (are_vectors(batch)) return multiply_vectors(batch);
  multiply(batch, xgemm, driver::gemm);
}

}  // namespace
}  // namespace nuq::batch

NUQ_EXPORT_SDCZ(, gemm_batch, batch::gemm_batch)
NUQ_EXPORT_SDCZ(, gemm_batch_strided, batch::gemm_batch_strided)
NUQ_EXPORT_CZ(, gemm3m_batch, batch::gemm3m_batch)
