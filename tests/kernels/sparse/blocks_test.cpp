/*
 * Checks sparse kernels for block, skyline and scalar arguments against products of dense
 * matrices. Kernels are looked up by name at run time, for each pair of value and index type. A
 * dense matrix of some entries is stored in the sparse format, and a form describes which matrix
 * the flags of a call mean. Products are compared with add_product; solvers get such a product and
 * must return the operand it was made from.
 */
#include <dlfcn.h>

#include <string>

#include "sparse_blas/kernels/families.hpp"
#include "sparse_blas/reference.hpp"

// The kernels of blocks, skylines and vectors whose names have no form: flags stand for the letters of the others.
namespace nuq::test {
namespace {

template <class T, class I>
struct types {
  using value = T;
  using index = I;
};
using all_pairs = testing::Types<types<float, std::int64_t>, types<double, std::int64_t>, types<cfloat, std::int64_t>,
                                 types<cdouble, std::int64_t>, types<float, std::int32_t>, types<cdouble, std::int32_t>>;

// The lookup takes the width of the index from the pair: 64-bit indices use the plain prefix,
// 32-bit ones the lp64 names.
template <class Pair>
class SparseBlocks : public testing::Test {
 protected:
  using T = typename Pair::value;
  using I = typename Pair::index;

  template <template <class, class> class family_name>
  static auto* kernel(const std::string& before, const std::string& behind) {
    // The type letter goes between the two parts: "cspblas_" and "bsrmmgen" with 64-bit indices
    // give nuq_spblas_cspblas_, the letter, then bsrmmgen.
    const std::string name = (sizeof(I) == 8 ? "nuq_spblas_" : "nuq_spblas_lp64_") + before + type_letter<T> + behind;
    void* found = dlsym(RTLD_DEFAULT, name.c_str());
    // A misspelt name stops the test with that name, instead of a call through a null pointer.
    if (!found) throw std::runtime_error(name);
    // Nothing checks the signature here, so family_name has to match the kernel that the string
    // names.
    return reinterpret_cast<family_name<T, I>*>(found);
  }
};
TYPED_TEST_SUITE(SparseBlocks, all_pairs);

// The matrix that is meant, without the unit diagonal that some kernels leave to their callers.
template <class T>
matrix<T> without_ones(const form& f, const matrix<T>& stored) {
  matrix<T> a = meant(f, stored);
  // meant() puts ones on a unit diagonal. Clearing them gives what such kernels add, for instance
  // only the strict triangle and its mirror image for a symmetric matrix.
  if (f.unit)
    for (index_t i = 0; i < *a.rows(); ++i) a(i, i) = T{};
  return a;
}

TYPED_TEST(SparseBlocks, ProductsWithEveryFlag) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  // Order 12 divides evenly into blocks of 2 and of 3, giving 6 and 4 block rows.
  const I n = 5, zero = 0, order = 12;
  const T alpha = make_value<T>(2, 1);
  for (const int base : {0, 1})
    for (const I lb : {2, 3}) {
      const I m = order / lb;
      // The base decides the layout and the name as well: zero-based kernels take dense operands
      // by rows and have the cspblas_ infix, one-based ones take them by columns.
      const char layout = base ? 'f' : 'c';
      const std::string before = base ? "" : "cspblas_";
      const matrix<T> stored = some_entries<T>(order, order, 8);
      const bsr<T, I> a(stored, lb, base);
      // call(n, b, c) adds a product; one-based kernels but the general one get single columns.
      const auto check = [&](const char* name, const matrix<T>& meant, bool all_columns, const auto& call) {
        SCOPED_TRACE(testing::Message() << name << ", base " << base << ", blocks of " << lb);
        const operand<T> b(order, n, layout, 9), old(order, n, layout, 10);
        // C starts with nonzero content and the expected product is added to the same content, so
        // a kernel that overwrites C instead of adding to it fails.
        operand<T> c = old, expected = old;
        add_product(alpha, meant, b, T{1}, expected);
        if (all_columns)
          call(b.data(), c.data(), static_cast<I>(b.ld()), static_cast<I>(c.ld()));
        else
          for (I j = 0; j < n; ++j) call(&b(0, j), &c(0, j), I{1}, I{1});
        EXPECT_EQ(c, expected);
      };
      for (const I code : {0, 1, 2})
        check("gen", meant({base, "tnc"[code], 'g'}, stored), true, [&](const T* b, T* c, I ldb, I ldc) {
          this->template kernel<family::spblas::bsr_mm>(before, "bsrmmgen")(&code, &m, &n, &lb, &alpha, a.values.data(),
                                                                            a.columns.data(), a.starts.data(), a.ends(), b,
                                                                            &ldb, c, &ldc, &zero);
        });
      for (const I flag : {0, 1})
        for (const char* name : {"bsrmmskew", "bsrmmdiag"}) {
          // The sixth letter tells skew from diag. The single flag means the triangle for the
          // first and the kind of diagonal for the second, where 0 stands for a unit diagonal.
          const form f = name[5] == 's' ? form{base, 'n', 'a', flag == 0} : form{base, 'n', 'd', false, flag == 0};
          check(name, meant(f, stored), base == 0, [&](const T* b, T* c, I ldb, I ldc) {
            this->template kernel<family::spblas::bsr_mm>(before, name)(&flag, &m, &n, &lb, &alpha, a.values.data(),
                                                                        a.columns.data(), a.starts.data(), a.ends(), b, &ldb, c,
                                                                        &ldc, &zero);
          });
        }
      for (const char* name : {"bsrmmtr", "bsrmmsym", "bsrmmher"}) {
        const char kind = name[5];  // t, s, h
        // For real types there is no separate Hermitian kernel to look up.
        if (kind == 'h' && !is_complex<T>) continue;
        for (const I code : {0, 1})
          for (const I lower : {0, 1})
            for (const I non_unit : {0, 1}) {
              // A triangle is transposed by 0, the others are conjugated by 1.
              const form f{base, kind == 't' ? "tn"[code] : "ns"[code], kind, lower == 0, non_unit == 0};
              // Triangular kernels add the unit diagonal themselves, while the symmetric and
              // Hermitian ones leave it out, so the expected matrices differ.
              check(name, kind == 't' ? meant(f, stored) : without_ones(f, stored), base == 0,
                    [&](const T* b, T* c, I ldb, I ldc) {
                      this->template kernel<family::spblas::bsr_triangle_mm>(before, name)(
                          &code, &lower, &non_unit, &m, &n, &lb, &alpha, a.values.data(), a.columns.data(), a.starts.data(),
                          a.ends(), b, &ldb, c, &ldc, &zero);
                    });
            }
      }
    }
}

// Multiplies a known X by the triangle or the block diagonal and lets the kernel solve in place,
// which must give X back exactly.
TYPED_TEST(SparseBlocks, Solves) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const I zero = 0, lb = 3, m = 4;
  for (const auto& [base, n] : {std::pair<int, I>{0, 5}, {1, 5}, {0, 1}}) {
    // With one column the leading dimension means nothing.
    const char layout = base || n == 1 ? 'f' : 'c';
    const std::string infix = base ? "_" : "_cspblas_";
    const matrix<T> stored = some_entries<T>(12, 12, 8);
    const bsr<T, I> a(stored, lb, base);
    const operand<T> x(12, n, layout, 9);
    const I ld = static_cast<I>(x.ld());
    for (const I lower : {0, 1})
      for (const I non_unit : {0, 1})
        for (const bool transposed : {false, true}) {
          // The flag names the triangle of the system.
          const form f{base, transposed ? 't' : 'n', 't', (lower == 0) != transposed, non_unit == 0};
          operand<T> c = x;
          add_product(T{1}, meant(f, stored), x, T{}, c);
          // The bsc kernels get the same arrays as the bsr ones. Read by columns instead of rows,
          // they stand for the transposed matrix.
          this->template kernel<family::spblas::bsr_sm>("", (transposed ? "bsc" : "bsr") + infix + "gauss")(
              &lower, &non_unit, &m, &n, &lb, a.values.data(), a.columns.data(), a.starts.data(), a.ends(), c.data(), &ld,
              &zero);
          EXPECT_EQ(c, x) << "base " << base << lower << non_unit << transposed;
        }
    operand<T> c = x;
    add_product(T{1}, meant({base, 'n', 'd'}, stored), x, T{}, c);
    for (I j = 0; j < (base ? n : 1); ++j)
      this->template kernel<family::spblas::bsr_diagonal_sm>("", "bsr" + infix + "invdiag")(
          &m, &n, &lb, a.values.data(), a.columns.data(), a.starts.data(), a.ends(), &c(0, j), &ld, &zero);
    EXPECT_EQ(c, x) << "diagonal, base " << base;
  }
}

// A skyline holds one triangle only, so the matrix is stored anew for each value of lower. The
// same arrays then serve as a triangular, a symmetric and an antisymmetric matrix, and last as a
// system to solve.
TYPED_TEST(SparseBlocks, Skylines) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const I one = 1, order = 9, n = 5;
  const T alpha = make_value<T>(2, 1);
  const matrix<T> stored = some_entries<T>(order, order, 8);
  for (const I plain : {0, 1})
    for (const I lower : {0, 1})
      for (const I non_unit : {0, 1}) {
        SCOPED_TRACE(testing::Message() << plain << lower << non_unit);
        const sky<T, I> a(stored, !lower, 1);
        const operand<T> b(order, n, 'f', 9);
        const I ldb = static_cast<I>(b.ld());
        const auto check = [&](char kind, const auto& call) {
          operand<T> c(order, n, 'f', 10), expected = c;
          const form f{1, plain ? 'n' : 't', kind, !lower, !non_unit};
          // The three products leave a unit diagonal to the caller, so the ones are taken out of
          // the expected matrix.
          add_product(alpha, without_ones(f, stored), b, T{1}, expected);
          const I ldc = static_cast<I>(c.ld());
          call(c.data(), &ldc);
          EXPECT_EQ(c, expected) << kind;
        };
        check('t', [&](T* c, const I* ldc) {
          this->template kernel<family::spblas::sky_mm>("", "skymmgk")(
              &plain, &one, &order, &n, &lower, &non_unit, &alpha, a.values.data(), a.pointers.data(), b.data(), &ldb, c, ldc);
        });
        check('s', [&](T* c, const I* ldc) {
          // This kernel gets neither plain nor lower: a symmetric matrix equals its transpose, and
          // either triangle describes it.
          this->template kernel<family::spblas::sky_symmetric_mm>("", "skymmsk")(
              &one, &order, &n, &non_unit, &alpha, a.values.data(), a.pointers.data(), b.data(), &ldb, c, ldc);
        });
        check('a', [&](T* c, const I* ldc) {
          this->template kernel<family::spblas::sky_antisymmetric_mm>("", "skymmkk")(
              &plain, &one, &order, &n, &lower, &alpha, a.values.data(), a.pointers.data(), b.data(), &ldb, c, ldc);
        });
        const operand<T> x(order, 1, 'f', 11);
        operand<T> y = x;
        // The solver, unlike the products above, reckons with the unit diagonal itself, so here
        // the ones stay in.
        add_product(T{1}, meant({1, plain ? 'n' : 't', 't', !lower, !non_unit}, stored), x, T{}, y);
        this->template kernel<family::spblas::sky_sv>("", "skysvk")(&plain, &one, &lower, &non_unit, &order, a.values.data(),
                                                                    a.pointers.data(), y.data());
        EXPECT_EQ(y, x);
      }
}

TYPED_TEST(SparseBlocks, ZeroIsToldFromEverythingElse) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  // Negative zero counts as zero and NaN doesn't. The last value has only an imaginary part, so it
  // is zero just for the real types, which have no place for it.
  const struct {
    T value;
    bool is_zero;
  } cases[] = {{T{}, true},
               {-T{}, true},
               {make_value<T>(1, 0), false},
               {T(std::numeric_limits<real_of<T>>::quiet_NaN()), false},
               {make_value<T>(0, 1), !is_complex<T>}};
  for (const auto& c : cases) {
    // Starting from 77 means that a zero in the flag was written by the kernel.
    I flag = 77;
    this->template kernel<family::spblas::is_zero>("", "zerocheck")(&c.value, &flag);
    EXPECT_EQ(flag == 0, c.is_zero) << c.value;
  }
}

}  // namespace
}  // namespace nuq::test
