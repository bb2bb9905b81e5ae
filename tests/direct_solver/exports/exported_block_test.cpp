// Dense blocks through the names that drivers call.

#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "blas/shared_kernels.hpp"
#include "platform/core/lapack/routines.hpp"
#include "platform/core/solver/exports/kernels.hpp"
#include "support/numbers.hpp"

namespace nuq::test {
namespace {

// One build's functions for one kind of numbers; `hermitian` where the matrix is.
template <class T, class I>
struct block_functions {
  bool hermitian;
  decltype(&solver::entry::factor_bunch_kaufman<T, I>) factor;
  // These four have one type, so the compiler can't notice if their order here and in
  // NUQ_BLOCK_FUNCTIONS comes apart.
  decltype(&solver::entry::forward<T, I>) forward, divide, backward, forward_and_divide;
  decltype(&solver::entry::factor_from_diagonal<T, I>) factor_from_diagonal;
  decltype(&solver::entry::factor_with_all_exchanges<T, I>) factor_with_all_exchanges;
  decltype(&solver::entry::undo_exchanges<T, I>) undo_exchanges;
};

// A dense system stored by columns, with element (i, j) at a[j * n + i]. The seed is n, so a given
// order, type and symmetry yields the same numbers in each run. Symmetric matrices are stored
// whole, both triangles, so that error can multiply by plain loops.
template <class T>
class dense_system {
 public:
  // Small numbers on the diagonal: without pivots of two rows nothing would be right.
  dense_system(index_t n, bool symmetric, bool hermitian) : n(n), a(n * n), b(n) {
    std::mt19937 engine(static_cast<unsigned>(n));
    // The engine gives 32 bits, so dividing by 2^31 and taking 1 away leaves numbers from -1 to 1.
    const auto number = [&] { return static_cast<real_of<T>>(engine() / 2147483648.0 - 1); };
    for (index_t j = 0; j < n; ++j) {
      b[j] = number();
      for (index_t i = 0; i < n; ++i) {
        T value = number();
        if constexpr (is_complex<T>) value = {value.real(), number()};
        if (i == j) value = hermitian ? T(std::real(value)) : value;
        a[j * n + i] = i == j ? value * real_of<T>(0.01) : value;
        // Above the diagonal the number just drawn gives way to the mirror of one below it, which
        // is there already because column i was filled before column j.
        if (symmetric && i < j) a[j * n + i] = hermitian ? conjugate(a[i * n + j]) : a[i * n + j];
      }
    }
  }

  // The largest element of b - a x in units of rounding error.
  double error(const std::vector<T>& x) const {
    double largest = 0, scale = 0;
    for (index_t i = 0; i < n; ++i) {
      T r = b[i];
      for (index_t j = 0; j < n; ++j) {
        r -= a[j * n + i] * x[j];
        scale = std::max<double>(scale, std::abs(x[j]));
      }
      largest = larger(largest, std::abs(r));
    }
    // Dividing by the largest x, the order and the type's epsilon lets one limit serve for both
    // precisions and for orders from 1 to 150.
    return largest / (scale * static_cast<double>(n)) / std::numeric_limits<real_of<T>>::epsilon();
  }

  index_t n;
  std::vector<T> a, b;
};

template <class T>
void solve_triangle(const char* uplo, const char* diagonal, index_t n, const std::vector<T>& a, std::vector<T>& x) {
  // Reads one triangle of a, so L and U can share the array. A diagonal of "U" means ones that
  // aren't stored.
  const index_t one = 1;
  xtrsv(uplo, "N", diagonal, &n, a.data(), &n, x.data(), &one);
}
template <class T, class I>
void apply_exchanges(const std::vector<I>& entries, std::vector<T>& x) {
  // Entries count from 1 and apply one after another from the top: 3, 3, 3 turns a, b, c into c,
  // b, a and then c, a, b. From the bottom up they would give b, c, a.
  for (std::size_t i = 0; i < x.size(); ++i) std::swap(x[i], x[entries[i] - 1]);
}

template <class T, class I>
void expect_solutions(const block_functions<T, I>& f) {
  const real_of<T> smallest = 0;
  const I one = 1, off = 0;
  for (const I n : {1, 2, 31, 32, 33, 150}) {
    SCOPED_TRACE(testing::Message() << "order " << n << (f.hermitian ? ", Hermitian" : ""));
    const dense_system<T> system(n, true, f.hermitian);
    std::vector<I> pivots(n), columns(n);
    // The outputs start at 7, so a count that the call forgets to set, or merely adds to, shows
    // up.
    I replaced = 7, negative = 7, positive = 7, info = 7;

    std::vector<T> a = system.a, x = system.b;
    f.factor("L", &n, a.data(), &n, pivots.data(), &replaced, &negative, &positive, &smallest, &info, 1);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(replaced, 0);
    // Complex symmetric blocks are left out, as their pivots have no signs to count. With no pivot
    // replaced, the two counts must make up the whole order.
    if (!is_complex<T> || f.hermitian) EXPECT_EQ(negative + positive, n);
    f.forward("L", &n, &one, a.data(), &n, pivots.data(), x.data(), &n, nullptr, 1);
    f.divide("L", &n, &one, a.data(), &n, pivots.data(), x.data(), &n, nullptr, 1);
    f.backward("L", &n, &one, a.data(), &n, pivots.data(), x.data(), &n, nullptr, 1);
    EXPECT_LT(system.error(x), 200) << "in three steps";

    // D on its own, two numbers a column.
    std::vector<T> in_one(system.b), in_two(system.b), pairs(2 * n);
    // A column's diagonal element and the one below it, where a pivot of two rows keeps its other
    // number. The last column has nothing below, so its second number is 0.
    for (I k = 0; k < n; ++k) pairs[2 * k] = a[k * n + k], pairs[2 * k + 1] = k + 1 < n ? a[k * n + k + 1] : T(0);
    f.forward_and_divide("L", &n, &one, a.data(), &n, pivots.data(), in_one.data(), &n, nullptr, 1);
    f.forward("L", &n, &one, a.data(), &n, pivots.data(), in_two.data(), &n, nullptr, 1);
    // With 1 as the leading dimension, the places k * 1 + k and k * 1 + k + 1 are 2k and 2k + 1,
    // which are the pairs.
    f.divide("L", &n, &one, pairs.data(), &one, pivots.data(), in_two.data(), &n, nullptr, 1);
    // The joined function must match its two halves to the last bit, not just within rounding.
    EXPECT_EQ(in_one, in_two);

    // LAPACK understands the block.
    std::vector<index_t> wide(pivots.begin(), pivots.end());
    // Apart from the width of the integers the factor and its pivots go over unchanged, so both
    // must keep LAPACK's layout, negative entries for pivots of two rows included.
    x = system.b;
    const index_t order = n, nrhs = 1;
    index_t status = 7;
    if constexpr (is_complex<T>) {
      if (f.hermitian) {
        core::xhetrs("L", &order, &nrhs, a.data(), &order, wide.data(), x.data(), &order, &status);
      } else {
        core::xsytrs("L", &order, &nrhs, a.data(), &order, wide.data(), x.data(), &order, &status);
      }
    } else {
      core::xsytrs("L", &order, &nrhs, a.data(), &order, wide.data(), x.data(), &order, &status);
    }
    EXPECT_LT(system.error(x), 200) << "by LAPACK";

    // Pivots on the diagonal alone can't bear small numbers there.
    dense_system<T> definite = system;
    // Adds -n to even rows and n to odd ones. In real numbers this outweighs the other n - 1
    // elements of a row, so the signs are known: order 3 has two negative pivots and one positive,
    // n - n / 2 and n / 2.
    for (I i = 0; i < n; ++i) definite.a[i * n + i] += T(static_cast<real_of<T>>(i % 2 ? n : -n));
    a = definite.a, x = system.b;
    f.factor_from_diagonal(&n, &n, a.data(), &n, pivots.data(), &replaced, &negative, &positive, &smallest, nullptr, &off,
                           &info);
    if (!is_complex<T> || f.hermitian) EXPECT_EQ(std::pair(negative, positive), std::pair(I(n - n / 2), I(n / 2)));
    // Rows and columns were exchanged alike, so the same pivots serve twice: on the right-hand
    // side before the triangles and, undone, on the solution after them.
    apply_exchanges(pivots, x);
    solve_triangle("L", "U", n, a, x);
    solve_triangle("U", "N", n, a, x);
    f.undo_exchanges(&one, &n, x.data(), &n, pivots.data());
    EXPECT_LT(definite.error(x), 20) << "diagonal pivots";

    const dense_system<T> unsymmetric(n, false, false);
    // Unlike the factorisations above, this one adds to the count it's given, so 5 must still be 5
    // when nothing is replaced.
    a = unsymmetric.a, x = unsymmetric.b, replaced = 5;
    std::vector<T> kept(n), entries(n);
    f.factor_with_all_exchanges(&n, a.data(), &n, pivots.data(), columns.data(), &replaced, &smallest, kept.data(),
                                unsymmetric.a.data(), &one, &info);
    EXPECT_EQ(replaced, 5) << "counts add up";
    std::vector<index_t> row_at(n), column_at(n);
    // Exchanging the numbers 0 to n - 1 like the rows and columns tells which element of the
    // matrix each pivot came from.
    std::iota(row_at.begin(), row_at.end(), 0), std::iota(column_at.begin(), column_at.end(), 0);
    apply_exchanges(pivots, row_at), apply_exchanges(columns, column_at);
    for (I k = 0; k < n; ++k) entries[k] = unsymmetric.a[column_at[k] * n + row_at[k]];
    EXPECT_EQ(kept, entries) << "the matrix's entries behind the pivots";
    // Rows and columns have exchanges of their own here: those of the rows go first, those of the
    // columns are undone last.
    apply_exchanges(pivots, x);
    solve_triangle("L", "U", n, a, x);
    solve_triangle("U", "N", n, a, x);
    f.undo_exchanges(&one, &n, x.data(), &n, columns.data());
    EXPECT_LT(unsymmetric.error(x), 20) << "all exchanges";
  }
}

// Precision and integers come from `build`, so the names with z serve cfloat as well as cdouble.
// `c` is empty for real numbers. Hermitian blocks share the ge functions with complex symmetric
// ones.
#define NUQ_BLOCK_FUNCTIONS(build, kind, ge, c, hermitian) \
  {hermitian,                                              \
   build##kind##tf2_zarelo,                                \
   build##kind##trs_bklfw_noscal_zarelo,                   \
   build##kind##trs_bkl_scal_zarelo,                       \
   build##kind##trs_bklbw_zarelo,                          \
   build##kind##trs_bklfw_zarelo,                          \
   build##ge##tf2_zarelo,                                  \
   build##ge##tc2_zarelo,                                  \
   build##c##luspxm_zarelo}

TEST(ExportedBlocks, SolveInEveryBuild) {
  expect_solutions<double, std::int64_t>(NUQ_BLOCK_FUNCTIONS(nuq_pds_, dsy, dge, , false));
  expect_solutions<float, std::int32_t>(NUQ_BLOCK_FUNCTIONS(nuq_pds_lp64_sp_, dsy, dge, , false));
  expect_solutions<cfloat, std::int64_t>(NUQ_BLOCK_FUNCTIONS(nuq_pds_sp_, zsy, zge, c_, false));
  expect_solutions<cdouble, std::int32_t>(NUQ_BLOCK_FUNCTIONS(nuq_pds_lp64_, zsy, zge, c_, false));
  expect_solutions<cdouble, std::int32_t>(NUQ_BLOCK_FUNCTIONS(nuq_pds_lp64_, zhe, zge, c_, true));
}

// Their numbers don't tell them from symmetric ones. What earlier panels take away leaves rounding errors on the diagonal.
TEST(ExportedBlocks, CountTheSignsOfHermitianBlocksThatAreReal) {
  for (const auto& [corner, expected] : {std::pair{cdouble(3, 1e-17), 2}, {cdouble(-3, 1e-17), 1}, {cdouble(3, 1), 0}}) {
    const std::int64_t n = 3, off = 0;
    const double smallest = 1e-8;
    // Eliminating with -9 leaves 5 + 1/9 and, for the corner 3, 3 + 4/9, which the next step
    // lowers to about 3.15: two positive pivots. The corner -3 ends near -2.85, so one is left. An
    // imaginary part of 1e-17 is below rounding, one of 1 isn't, and then neither sign is counted.
    cdouble a[] = {-9, 1, 2, 1, 5, 1, 2, 1, corner};
    std::int64_t pivots[3], replaced = 7, negative = 7, positive = 7, info = 7;
    nuq_pds_zgetf2_zarelo(&n, &n, a, &n, pivots, &replaced, &negative, &positive, &smallest, nullptr, &off, &info);
    EXPECT_EQ(std::tuple(info, replaced, positive), std::tuple(0, 0, expected)) << corner;
    EXPECT_EQ(negative, expected == 0 ? 0 : n - expected) << "a complex diagonal isn't Hermitian";
  }
}

// Diagonal blocks of zeros: every pivot is replaced, and nothing becomes infinite.
TEST(ExportedBlocks, ReplaceSmallPivots) {
  const std::int64_t n = 40;
  const double smallest = 1e-8;
  std::vector<double> a(n * n);
  std::vector<std::int64_t> pivots(n), columns(n);
  std::int64_t replaced, negative, positive, info;
  // Zeros stay zeros through the elimination, so each of the 40 pivots is too small. The count
  // isn't initialised here because this function sets it.
  nuq_pds_dsytf2_zarelo("L", &n, a.data(), &n, pivots.data(), &replaced, &negative, &positive, &smallest, &info, 1);
  EXPECT_EQ(replaced, n);
  for (std::int64_t i = 0; i < n; ++i) EXPECT_EQ(std::abs(a[i * n + i]), smallest);
  // The first factorisation left its replaced pivots on the diagonal, and the next one needs zeros
  // again. It adds to the count, so starting from 1 must give 41.
  std::fill(a.begin(), a.end(), 0);
  replaced = 1;
  nuq_pds_dgetc2_zarelo(&n, a.data(), &n, pivots.data(), columns.data(), &replaced, &smallest, nullptr, nullptr, &info, &info);
  EXPECT_EQ(replaced, n + 1);
}

}  // namespace
}  // namespace nuq::test
