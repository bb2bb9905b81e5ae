/*
 * Runs the sparse kernels of the name table on small matrices and compares their results with
 * those of a dense matrix. A row pairs a name with a check and an untyped kernel pointer;
 * check_all parses the name into a form, and the check packs the stored entries as csr, coo, dia
 * or bsr, casts the pointer to its family's type and calls it. Product checks compare c with
 * product_case, while the checks of solves go through solves, which makes right-hand sides from a
 * known x. Parts of a range are called one after the other, not at the same time.
 */
#include <array>

#include "sparse_blas/kernels/stubs.hpp"
#include "sparse_blas/product_case.hpp"
#include "support/switches.hpp"

// Every kernel whose name has a form, against the dense matrix that is meant. The table of the names gives the cases: each row
// calls the check of its family with its stub.
namespace nuq::test {
namespace {

// Parts of a range as threads get them, the whole first: from 1, inclusive, an empty one among them.
template <class I>
struct part {
  I first, last;
  // Tells csr_mv_range which part may write into the real y when the others fill arrays of their
  // own; upper slices go by first == 1 instead.
  bool is_last;
};
template <class I>
std::vector<std::vector<part<I>>> cuts(index_t total) {
  // The third is rounded up: a total of 7 gives 1 to 3, then 4 to 3 as the empty part, then 4 to
  // 7. A total of 1 leaves the last two parts empty, and with 0 each part is 1 to 0.
  const I all = static_cast<I>(total), third = static_cast<I>((total + 2) / 3);
  return {{{1, all, true}},
          {{1, third, false}, {static_cast<I>(third + 1), third, false}, {static_cast<I>(third + 1), all, true}}};
}

struct shape {
  index_t m, k;
};
// Only a general matrix may be wide or tall; the other kinds get square ones, which triangles,
// symmetric matrices and solves need.
std::vector<shape> shapes(const form& f) {
  if (f.kind == 'g') return {{7, 5}, {4, 9}, {0, 3}, {1, 1}};
  return {{9, 9}, {1, 1}, {0, 0}};
}

template <class T, class I>
struct checks {
  // The compiler can't check this cast. Function must be the kernel's true signature, with the
  // same T and the same width of I, or the call passes its arguments wrongly.
  template <class Function>
  static Function* of(void* kernel) {
    return reinterpret_cast<Function*>(kernel);
  }

  // Rows of a shared y; or outputs of the threads' own, which are added up afterwards: whole ones, the beginning of y that a
  // lower triangle reaches, or its end for an upper one.
  static void csr_mv_range(const form& f, void* kernel) {
    // A shared y works where each part writes only its own rows. In the other cases an entry may
    // also add to a row outside the part, so the parts need separate arrays.
    const bool shared = (f.kind == 'g' || f.kind == 't') && (f.operation == 'n' || f.operation == 's');
    const bool slices = f.kind == 's' && f.operation == 'n' && !f.unit;
    for (const shape s : shapes(f))
      for (const bool gaps : {false, true})
        for (const T beta : betas<T>())
          for (const auto& parts : cuts<I>(s.m)) {
            const matrix<T> stored = some_entries<T>(s.m, s.k, 1);
            const csr<T, I> a(stored, f.base, gaps);
            product_case<T> p(f, stored, 1, 'f', beta);
            const operand<T> before = p.c;
            const I m = static_cast<I>(s.m), length = static_cast<I>(p.c.rows());
            std::vector<std::pair<index_t, std::vector<T>>> apart;
            for (const auto& [first, last, is_last] : parts) {
              // When y isn't shared, one part owns it and applies the real beta, so that y is
              // scaled just once. The owner must be a part whose output spans all of y: the last
              // one for whole arrays and lower triangles, the first one for an upper triangle.
              const bool owner = shared || parts.size() == 1 || (slices && f.upper ? first == 1 : is_last);
              const index_t start = slices && f.upper ? first - 1 : 0;
              // With 9 rows the parts are 1 to 3, 4 to 3 and 4 to 9. For lower slices the first
              // two get 3 elements each and the last owns y; for upper ones the first owns y and
              // the others get 9 - 3 = 6, with x moved on by 3 too.
              const I own_length = owner || !slices ? length : static_cast<I>(f.upper ? s.m - start : last);
              const T alpha = alpha_of<T>(), own_beta = owner ? beta : T{};
              // Beta is zero for these arrays, so the kernel has to overwrite them; if it scaled
              // the old contents, they would spoil the sum.
              std::vector<T> own(own_length, not_a_number<T>());
              of<family::spblas::csr_mv_range<T, I>>(kernel)(&first, &last, &m, &own_length, &alpha, a.values.data(),
                                                             a.columns.data(), a.starts.data(), a.ends(), p.b.data() + start,
                                                             owner ? p.c.data() : own.data(), &own_beta);
              if (!owner) apart.emplace_back(start, own);
              if (shared) p.check(last, 1, before);
            }
            // start puts a slice back in its place: element 0 of the upper slice of 6 goes to row
            // 3 of y, counted from 0.
            for (const auto& [start, own] : apart)
              for (std::size_t i = 0; i < own.size(); ++i) p.c(start + i, 0) += own[i];
            EXPECT_EQ(p.c, p.expected);
          }
  }
  static void csr_mv(const form& f, void* kernel) {
    for (const shape s : shapes(f))
      for (const T beta : betas<T>()) {
        const matrix<T> stored = some_entries<T>(s.m, s.k, 1);
        const csr<T, I> a(stored, f.base, true);
        product_case<T> p(f, stored, 1, 'f', beta);
        const T alpha = alpha_of<T>();
        const I m = static_cast<I>(s.m), k = static_cast<I>(s.k);
        of<family::spblas::csr_mv<T, I>>(kernel)(&m, &k, &alpha, a.values.data(), a.columns.data(), a.starts.data(), a.ends(),
                                                 p.b.data(), p.c.data(), &beta);
        EXPECT_EQ(p.c, p.expected);
      }
  }

  // Calls product(p, n, beta) for each case of a product with a matrix.
  template <class Body>
  static void matrix_products(const form& f, char layout, const Body& body) {
    for (const shape s : shapes(f))
      for (const I n : {15, 3, 0})
        for (const T beta : betas<T>()) {
          const matrix<T> stored = some_entries<T>(s.m, s.k, 2);
          product_case<T> p(f, stored, n, layout, beta);
          // The body may run the product several times if it puts c back in between; what its last
          // run leaves is compared here.
          body(stored, p, n, beta);
          EXPECT_EQ(p.c, p.expected);
        }
  }
  static void csr_mm_range(const form& f, void* kernel) {
    // Only an untransposed general matrix with operands by rows is split by rows of c, the others
    // by columns. For m = 7 and n = 15 that means rows 1 to 3, none and 4 to 7, or columns 1 to 5,
    // none and 6 to 15.
    const bool of_rows = f.kind == 'g' && f.layout == 'c' && (f.operation == 'n' || f.operation == 's');
    matrix_products(f, f.layout, [&](const matrix<T>& stored, product_case<T>& p, I n, T beta) {
      const csr<T, I> a(stored, f.base, true);
      const operand<T> before = p.c;
      const T alpha = alpha_of<T>();
      const I m = static_cast<I>(*stored.rows()), k = static_cast<I>(*stored.columns());
      const I ldb = static_cast<I>(p.b.ld()), ldc = static_cast<I>(p.c.ld());
      for (const auto& parts : cuts<I>(of_rows ? m : n)) {
        // Without this the second way of cutting would apply beta to a finished result.
        p.c = before;
        for (const auto& [first, last, is_last] : parts) {
          of<family::spblas::csr_mm_range<T, I>>(kernel)(&first, &last, &m, &n, &k, &alpha, a.values.data(), a.columns.data(),
                                                         a.starts.data(), a.ends(), p.b.data(), &ldb, p.c.data(), &ldc, &beta);
          // The row count comes from c rather than m, because the result of a transposed matrix
          // has as many rows as the matrix has columns.
          p.check(of_rows ? last : p.c.rows(), of_rows ? n : last, before);
        }
      }
    });
  }
  static void csr_mm(const form& f, void* kernel) {
    matrix_products(f, f.layout, [&](const matrix<T>& stored, product_case<T>& p, I n, T beta) {
      const csr<T, I> a(stored, f.base);
      const T alpha = alpha_of<T>();
      const I m = static_cast<I>(*stored.rows()), k = static_cast<I>(*stored.columns());
      const I ldb = static_cast<I>(p.b.ld()), ldc = static_cast<I>(p.c.ld());
      of<family::spblas::csr_mm<T, I>>(kernel)(&m, &n, &k, &alpha, a.values.data(), a.columns.data(), a.starts.data(), a.ends(),
                                               p.b.data(), &ldb, p.c.data(), &ldc, &beta);
    });
  }

  static void coo_mv_range(const form& f, void* kernel) {
    for (const shape s : shapes(f)) {
      const matrix<T> stored = some_entries<T>(s.m, s.k, 3);
      const coo<T, I> a(stored, f.base);
      // The range counts entries, not rows, so two parts may add to the same element of y. That is
      // why y is compared only after the last part, and why each way of cutting starts with a new
      // product_case. Beta is 1 there because the kernel takes none and adds to y.
      for (const auto& parts : cuts<I>(a.count)) {
        product_case<T> p(f, stored, 1, 'f', T{1});
        const I m = static_cast<I>(s.m), k = static_cast<I>(s.k);
        const T alpha = alpha_of<T>();
        for (const auto& [first, last, is_last] : parts)
          of<family::spblas::coo_mv_range<T, I>>(kernel)(&first, &last, &m, &k, &alpha, a.values.data(), a.rows.data(),
                                                         a.columns.data(), &a.count, p.b.data(), p.c.data());
        EXPECT_EQ(p.c, p.expected);
      }
    }
  }
  static void coo_mv(const form& f, void* kernel) {
    for (const shape s : shapes(f)) {
      const matrix<T> stored = some_entries<T>(s.m, s.k, 3);
      const coo<T, I> a(stored, f.base);
      product_case<T> p(f, stored, 1, 'f', T{1});
      const I m = static_cast<I>(s.m), k = static_cast<I>(s.k);
      const T alpha = alpha_of<T>();
      of<family::spblas::coo_mv<T, I>>(kernel)(&m, &k, &alpha, a.values.data(), a.rows.data(), a.columns.data(), &a.count,
                                               p.b.data(), p.c.data());
      EXPECT_EQ(p.c, p.expected);
    }
  }
  static void coo_mm_range(const form& f, void* kernel) {
    matrix_products(f, f.layout, [&](const matrix<T>& stored, product_case<T>& p, I n, T beta) {
      const coo<T, I> a(stored, f.base);
      const operand<T> before = p.c;
      const T alpha = alpha_of<T>();
      const I m = static_cast<I>(*stored.rows()), k = static_cast<I>(*stored.columns());
      const I ldb = static_cast<I>(p.b.ld()), ldc = static_cast<I>(p.c.ld());
      for (const auto& parts : cuts<I>(n)) {
        p.c = before;
        for (const auto& [first, last, is_last] : parts) {
          of<family::spblas::coo_mm_range<T, I>>(kernel)(&first, &last, &m, &k, &alpha, a.values.data(), a.rows.data(),
                                                         a.columns.data(), &a.count, p.b.data(), &ldb, p.c.data(), &ldc, &beta);
          p.check(m, last, before);
        }
      }
    });
  }
  // Its operands stand by columns, whatever its name says; matcopy brings the result into c.
  static void coo_mm_buffered(const form& f, void* kernel) {
    matrix_products(f, 'f', [&](const matrix<T>& stored, product_case<T>& p, I n, T beta) {
      const coo<T, I> a(stored, f.base);
      const T alpha = alpha_of<T>();
      // One call covers columns 1 to n. The work arrays have room for the longer of m and k in
      // each column, and most is also the leading dimension by which copy_back reads work1.
      const I one = 1, m = static_cast<I>(*stored.rows()), k = static_cast<I>(*stored.columns()), most = std::max(m, k);
      const I ldb = static_cast<I>(p.b.ld()), ldc = static_cast<I>(p.c.ld());
      // work1 starts as not a number, so an element that the kernel adds to without setting it
      // first shows up in c.
      std::vector<T> work1(most * n, not_a_number<T>()), work2(most * n);
      of<family::spblas::coo_mm_buffered<T, I>>(kernel)(&one, &n, &m, &k, &alpha, a.values.data(), a.rows.data(),
                                                        a.columns.data(), &a.count, p.b.data(), &ldb, p.c.data(), &ldc,
                                                        work1.data(), work2.data());
      // The kernel isn't given beta; it comes in only here, so c isn't final before this call.
      copy_back(&m, &n, p.c.data(), &ldc, work1.data(), &most, &beta);
    });
  }
  static void copy_back(const I* m, const I* n, T* c, const I* ldc, const T* work, const I* ldwork, const T* beta) {
#define K(name, type, family_name)                              \
  if constexpr (std::is_same_v<T, type>) {                      \
    if constexpr (sizeof(I) == 8)                               \
      nuq_spblas_##name(m, n, c, ldc, work, ldwork, beta);      \
    else                                                        \
      nuq_spblas_lp64_##name(m, n, c, ldc, work, ldwork, beta); \
  }
    NUQ_SDCZ(, matcopy, copy_buffered)
#undef K
  }

  static void dia_mv_range(const form& f, void* kernel) {
    for (const shape s : shapes(f)) {
      const matrix<T> stored = some_entries<T>(s.m, s.k, 3);
      const dia<T, I> a(stored);
      product_case<T> p(f, stored, 1, 'f', T{1});
      const operand<T> before = p.c;
      // These are the lengths of y and x, not the shape of the stored matrix, which differ when it
      // is transposed.
      const I m = static_cast<I>(p.c.rows()), k = static_cast<I>(p.b.rows());
      const T alpha = alpha_of<T>();
      for (const auto& parts : cuts<I>(m)) {
        p.c = before;
        for (const auto& [first, last, is_last] : parts) {
          of<family::spblas::dia_mv_range<T, I>>(kernel)(&first, &last, &m, &k, &alpha, a.values.data(), &a.ld,
                                                         a.distances.data(), &a.count, p.b.data(), p.c.data());
          p.check(last, 1, before);
        }
      }
    }
  }
  static void dia_mm_range(const form& f, void* kernel) {
    for (const shape s : shapes(f)) {
      const matrix<T> stored = some_entries<T>(s.m, s.k, 3);
      const dia<T, I> a(stored);
      product_case<T> p(f, stored, 5, f.layout, T{1});
      const operand<T> before = p.c;
      const I m = static_cast<I>(p.c.rows()), k = static_cast<I>(p.b.rows());
      const I ldb = static_cast<I>(p.b.ld()), ldc = static_cast<I>(p.c.ld());
      // The kernel takes this argument, but the result must not depend on it: used in the product,
      // it would turn c into not a number.
      const T alpha = alpha_of<T>(), applied_before = not_a_number<T>();
      for (const auto& parts : cuts<I>(5)) {
        p.c = before;
        for (const auto& [first, last, is_last] : parts) {
          of<family::spblas::dia_mm_range<T, I>>(kernel)(&first, &last, &m, &k, &alpha, a.values.data(), &a.ld,
                                                         a.distances.data(), &a.count, p.b.data(), &ldb, &applied_before,
                                                         p.c.data(), &ldc);
          p.check(m, last, before);
        }
      }
    }
  }

  static void bsr_mv_range(const form& f, void* kernel) {
    // Multiples of 6 can be divided into blocks of 2 and of 3 without a remainder.
    for (const shape s : {shape{6, 12}, shape{12, 6}, shape{0, 6}})
      for (const index_t block : {2, 3})
        for (const T beta : betas<T>()) {
          const matrix<T> stored = some_entries<T>(s.m, s.k, 3);
          const bsr<T, I> a(stored, block, f.base);
          product_case<T> p(f, stored, 1, 'f', beta);
          const operand<T> before = p.c;
          const I m = static_cast<I>(s.m / block), lb = static_cast<I>(block);
          const T alpha = alpha_of<T>();
          for (const auto& parts : cuts<I>(m)) {
            p.c = before;
            for (const auto& [first, last, is_last] : parts) {
              of<family::spblas::bsr_mv_range<T, I>>(kernel)(&first, &last, &m, &lb, &alpha, a.values.data(), a.columns.data(),
                                                             a.starts.data(), a.ends(), p.b.data(), &beta, p.c.data());
              // The range counts rows of blocks, the check rows of y. 12 rows in blocks of 3 are 4
              // block rows, cut into 1 to 2, none and 3 to 4, so the first part finishes 2 * 3 = 6
              // rows.
              p.check(last * block, 1, before);
            }
          }
        }
  }
  // All parts add to one y, an upper triangle's from its first row on.
  static void bsr_symv_range(const form& f, void* kernel) {
    for (const index_t block : {2, 3}) {
      const matrix<T> stored = some_entries<T>(12, 12, 3);
      const bsr<T, I> a(stored, block, f.base);
      const I m = static_cast<I>(12 / block), lb = static_cast<I>(block);
      const T alpha = alpha_of<T>();
      for (const auto& parts : cuts<I>(m)) {
        product_case<T> p(f, stored, 1, 'f', T{1});
        for (const auto& [first, last, is_last] : parts) {
          // For an upper triangle x and y are passed from the part's first block row on: with
          // blocks of 2, the part that starts at block row 3 gets both moved on by (3 - 1) * 2 = 4
          // elements.
          const index_t start = f.upper ? (first - 1) * block : 0;
          of<family::spblas::bsr_symv_range<T, I>>(kernel)(&first, &last, &m, &lb, &alpha, a.values.data(), a.columns.data(),
                                                           a.starts.data(), a.ends(), p.b.data() + start, p.c.data() + start);
        }
        EXPECT_EQ(p.c, p.expected);
      }
    }
  }

  // c = A * x on entry, x on return; call(stored, c, first, last, n, alpha) solves some columns. Only solves with a diagonal
  // CSR matrix multiply by alpha.
  template <class Call>
  static void solves(const form& f, index_t n, bool uses_alpha, const Call& call) {
    for (const shape s : shapes(f)) {
      const matrix<T> stored = some_entries<T>(s.m, s.k, 4);
      const operand<T> x(s.m, n, f.layout, 7);
      operand<T> before = x, solved = x;
      // Computes 1 * A * x + 0 * before with the dense matrix, so the solution is known without
      // solving anything.
      add_product(T{1}, meant(f, stored), x, T{}, before);
      const T alpha = alpha_of<T>();
      if (uses_alpha)
        for (index_t i = 0; i < s.m; ++i)
          for (index_t j = 0; j < n; ++j) solved(i, j) *= alpha;
      for (const auto& parts : cuts<I>(n)) {
        // With a single column the further parts would solve it again, on top of its own solution.
        if (n == 1 && parts.size() > 1) continue;
        // partly follows c: finished columns hold the solution, the others must still be the
        // untouched right-hand side. 11 columns are cut into 1 to 4, none and 5 to 11.
        operand<T> c = before, partly = before;
        for (const auto& [first, last, is_last] : parts) {
          call(stored, c, first, last, alpha);
          for (index_t i = 0; i < s.m; ++i)
            for (index_t j = first - 1; j < last; ++j) partly(i, j) = solved(i, j);
          EXPECT_EQ(c, partly);
        }
      }
    }
  }
  static void csr_sm_range(const form& f, void* kernel) {
    // In the second run the arrays have the base that the name does not stand for, and the kernel
    // learns of it through its last argument. For a name with base 1 the indices then start from
    // 0, and x must be the same.
    for (const I other_base : {0, 1})
      solves(f, 11, f.kind == 'd', [&](const matrix<T>& stored, operand<T>& c, I first, I last, T alpha) {
        const csr<T, I> a(stored, other_base ? 1 - f.base : f.base, true);
        const I m = static_cast<I>(c.rows()), n = 11, ldc = static_cast<I>(c.ld());
        of<family::spblas::csr_sm_range<T, I>>(kernel)(&first, &last, &m, &n, &alpha, a.values.data(), a.columns.data(),
                                                       a.starts.data(), a.ends(), c.data(), &ldc, &other_base);
      });
  }
  static void csr_sv(const form& f, void* kernel) {
    // The kernel takes no leading dimension, so the vector has to be contiguous, as a column is
    // when c stands by columns.
    form by_columns = f;
    by_columns.layout = 'f';
    solves(by_columns, 1, f.kind == 'd', [&](const matrix<T>& stored, operand<T>& c, I, I, T alpha) {
      const csr<T, I> a(stored, f.base);
      const I m = static_cast<I>(c.rows());
      of<family::spblas::csr_sv<T, I>>(kernel)(&m, &alpha, a.values.data(), a.columns.data(), a.starts.data(), a.ends(),
                                               c.data());
    });
  }
  static void coo_sm_range(const form& f, void* kernel) {
    solves(f, 11, false, [&](const matrix<T>& stored, operand<T>& c, I first, I last, T alpha) {
      const coo<T, I> a(stored, f.base);
      const I m = static_cast<I>(c.rows()), ldc = static_cast<I>(c.ld());
      const operand<T> before = c;
      // The kernel solves in place, so each run has to start from the right-hand side again. What
      // the last run leaves is compared in solves.
      with_each_allocation_failing([&] {
        c = before;
        of<family::spblas::coo_sm_range<T, I>>(kernel)(&first, &last, &m, &m, &alpha, a.values.data(), a.rows.data(),
                                                       a.columns.data(), &a.count, c.data(), &ldc);
      });
    });
  }
  static void coo_sv(const form& f, void* kernel) {
    form by_columns = f;
    by_columns.layout = 'f';
    solves(by_columns, 1, false, [&](const matrix<T>& stored, operand<T>& c, I, I, T alpha) {
      const coo<T, I> a(stored, f.base);
      const I m = static_cast<I>(c.rows());
      const operand<T> x = c;
      of<family::spblas::coo_sv<T, I>>(kernel)(&m, &m, &alpha, a.values.data(), a.rows.data(), a.columns.data(), &a.count,
                                               x.data(), c.data());
    });
  }
  // The words that the locating kernel leaves belong to the solves.
  static std::array<I, 5> located(const dia<T, I>& a) {
    // Left unset for the kernel to fill. The solves pass on the first four words; these go with
    // the distances of this matrix, so each call locates them for the dia that it passes.
    std::array<I, 5> found;
    if constexpr (sizeof(I) == 8)
      nuq_spblas_find_diag_par_ln(a.distances.data(), &a.count, &found[0], &found[1], &found[2], &found[3], &found[4]);
    else
      nuq_spblas_lp64_find_diag_par_ln(a.distances.data(), &a.count, &found[0], &found[1], &found[2], &found[3], &found[4]);
    return found;
  }
  static void dia_sm_range(const form& f, void* kernel) {
    solves(f, 11, false, [&](const matrix<T>& stored, operand<T>& c, I first, I last, T) {
      const dia<T, I> a(stored);
      const I m = static_cast<I>(c.rows()), ldc = static_cast<I>(c.ld());
      const auto found = located(a);
      of<family::spblas::dia_sm_range<T, I>>(kernel)(&first, &last, &m, a.values.data(), &a.ld, a.distances.data(), &a.count,
                                                     c.data(), &ldc, &found[0], &found[1], &found[2], &found[3]);
    });
  }
  static void dia_sv(const form& f, void* kernel) {
    solves(f, 1, false, [&](const matrix<T>& stored, operand<T>& c, I, I, T) {
      const dia<T, I> a(stored);
      const I m = static_cast<I>(c.rows());
      const auto found = located(a);
      of<family::spblas::dia_sv<T, I>>(kernel)(&m, a.values.data(), &a.ld, a.distances.data(), c.data(), &found[0], &found[1],
                                               &found[2], &found[3]);
    });
  }
  static void dia_diagonal_sm(const form& f, void* kernel) {
    solves(f, 1, false, [&](const matrix<T>& stored, operand<T>& c, I, I last, T) {
      const dia<T, I> a(stored);
      const I m = static_cast<I>(c.rows()), ldc = static_cast<I>(c.ld());
      // last serves as the number of columns. It is 1, since solves uses only the whole part when
      // n is 1.
      of<family::spblas::dia_diagonal_sm<T, I>>(kernel)(&m, &last, a.values.data(), &a.ld, a.distances.data(), &a.count,
                                                        c.data(), &ldc);
    });
  }
  static void dia_diagonal_sv(const form& f, void* kernel) {
    solves(f, 1, false, [&](const matrix<T>& stored, operand<T>& c, I, I, T) {
      const dia<T, I> a(stored);
      const I m = static_cast<I>(c.rows());
      of<family::spblas::dia_diagonal_sv<T, I>>(kernel)(&m, a.values.data(), &a.ld, a.distances.data(), &a.count, c.data());
    });
  }
};

struct named {
  const char* name;
  void (*check)(const form&, void*);
  void* kernel;
};

void check_all(const std::vector<named>& kernels) {
  // An empty or truncated table would otherwise pass without testing anything.
  EXPECT_GT(kernels.size(), 200u);
  for (const named& each : kernels) {
    SCOPED_TRACE(each.name);
    each.check(parse(each.name), each.kernel);
    if (testing::Test::HasFailure()) return;  // the others would say the same a thousand times
  }
}

// Adds _par to the stem before K makes a string and a symbol of it. K is looked up where the table
// is expanded, so each test's own definition counts.
#define K_RANGE(stem, type, family) K(stem##_par, type, family)
// Expands to nothing, so a row given this way adds no kernel.
#define K_DRIVER(stem, type, family)

TEST(ClassicSparseKernels, AgreeWithTheMatrixThatIsMeant) {
// Makes one named from a row: the name as a string without its prefix, the check and the kernel's
// address. The index width in checks must match the prefix, because the cast to void* hides a
// mismatch.
#define K(name, type, family) {#name, checks<type, std::int64_t>::family, reinterpret_cast<void*>(nuq_spblas_##name)},
  check_all({
#include "sparse_blas/kernels/grammar.def"
  });
#undef K
}

TEST(ClassicSparseKernels, AgreeWithNarrowIndices) {
// The width and the lp64 prefix have to change together.
#define K(name, type, family) {#name, checks<type, std::int32_t>::family, reinterpret_cast<void*>(nuq_spblas_lp64_##name)},
  check_all({
#include "sparse_blas/kernels/grammar.def"
  });
#undef K
}

}  // namespace
}  // namespace nuq::test
