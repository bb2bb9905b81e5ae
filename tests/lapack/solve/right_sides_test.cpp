/*
 * Tests the threaded solvers that take finished factors and several right sides. Most are compared
 * with their unthreaded twins from core: solvers() binds each pair to the same made-up factors,
 * and both then solve for equal copies of b. Since only agreement counts, the factors need not
 * come from a real matrix. dttrsb is tested by A x = b instead, with factors from the kernel
 * library. The rest covers singular triangles, where b must stay as it is, and the numbers under
 * which wrong arguments are reported.
 */
#include <functional>

#include "lapack/check.hpp"
#include "lapack/drivers.hpp"
#include "lapack/kernels.hpp"
#include "platform/core/lapack/routines.hpp"
#include "support/reports.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

using ints = const index_t*;
// 3 * band + 1 = 10 rows is what gbtrs needs: band below the diagonal, band above it and band more
// for the fill-in of row exchanges. The other band solvers use the same leading dimension and
// leave rows unused.
constexpr index_t order = 60, band = 3, ld_band = 3 * band + 1;

// Factors that no factorization has made, but any of them could have: small elements beside a diagonal near 1.
template <class T>
struct factors {
  std::vector<T> dl = small(order), du = small(order), du2 = small(order), d = dominant(order, 0, 1);
  // The names tell the row of the diagonal in band storage, counted from 0. Ones are put there by
  // first and step: for row 6 at the elements 6, 16, 26 and so on.
  std::vector<T> below_row_0 = dominant(order * ld_band, 0, ld_band);
  std::vector<T> above_row_6 = dominant(order * ld_band, 2 * band, ld_band);
  std::vector<T> above_row_3 = dominant(order * ld_band, band, ld_band);
  // A step of order + 1 goes from one diagonal element to the next in a full matrix stored by
  // columns.
  std::vector<T> full = dominant(order * order, 0, order + 1), packed;
  std::vector<real_of<T>> real_d;
  std::vector<index_t> exchanges, in_place;

  factors() : packed(small(order * (order + 1) / 2)) {
    for (index_t i = 0; i < order; ++i) {
      // The diagonal of an upper triangle packed by columns: elements 0, 2, 5, 9 and so on.
      packed[i * (i + 3) / 2] = T(1);
      real_d.push_back(real_of<T>(1 + 0.01 * i));
      // Row numbers count from 1. Every second row is exchanged with the next one: i = 0 gives 1,
      // i = 1 gives 3, i = 2 gives 3 again. This is all that gttrs permits, and the last entry is
      // cut from 61 to 60.
      exchanges.push_back(std::min(i + 1 + i % 2, order));
      // Each row is its own pivot, which for the symmetric solvers means blocks of size 1 and no
      // exchanges.
      in_place.push_back(i + 1);
    }
  }
  static std::vector<T> small(index_t count) {
    std::vector<T> values = fractions<T>(count, static_cast<unsigned>(count));
    for (T& value : values) value *= real_of<T>(0.02);
    return values;
  }
  static std::vector<T> dominant(index_t count, index_t first, index_t step) {
    std::vector<T> values = small(count);
    for (index_t i = first; i < count; i += step) values[i] = T(1);
    return values;
  }
};

// A routine and its twin with all arguments but the right sides already bound, so that solvers
// with different signatures fit into one list.
template <class T>
struct solver {
  using call = std::function<void(ints nrhs, T* b, ints ldb, index_t* info)>;
  const char* name;
  call threaded, twin;
};
template <class T, class Driver, class Twin, class Call>
solver<T> pair_of(const char* name, Driver driver, Twin twin, Call call) {
  return {name, [=](ints nrhs, T* b, ints ldb, index_t* info) { call(driver, nrhs, b, ldb, info); },
          [=](ints nrhs, T* b, ints ldb, index_t* info) { call(twin, nrhs, b, ldb, info); }};
}

// The list points into f, which must therefore outlive it and stay in place.
template <class T>
std::vector<solver<T>> solvers(const factors<T>& f) {
  // The calls below pass the addresses of these after this function has returned, so they have to
  // be static.
  static constexpr index_t n = order, k = band, ldab = ld_band;
  // Copied into the lambdas in place of the factors themselves. Inside them f is the routine to
  // call, not the factors.
  const factors<T>* const p = &f;
  std::vector<solver<T>> all;
  const auto add = [&](const char* name, auto driver, auto twin, auto call) {
    all.push_back(pair_of<T>(name, driver, twin, call));
  };
  for (const char* trans : {"N", "t", "C"}) {
    add("gttrs", driver::gttrs, core::xgttrs, [=](auto f, ints nrhs, T* b, ints ldb, index_t* info) {
      f(trans, &n, nrhs, p->dl.data(), p->d.data(), p->du.data(), p->du2.data(), p->exchanges.data(), b, ldb, info);
    });
    add("gbtrs", driver::gbtrs, core::xgbtrs, [=](auto f, ints nrhs, T* b, ints ldb, index_t* info) {
      // Both bandwidths are 3, but the diagonal lies in row 6, as the fill-in takes the first
      // three rows.
      f(trans, &n, &k, &k, nrhs, p->above_row_6.data(), &ldab, p->exchanges.data(), b, ldb, info);
    });
    // An upper band triangle has its diagonal in row k = 3, a lower one in row 0, hence the
    // different arrays.
    add("tbtrs U", driver::tbtrs, core::xtbtrs, [=](auto f, ints nrhs, T* b, ints ldb, index_t* info) {
      f("U", trans, "N", &n, &k, nrhs, p->above_row_3.data(), &ldab, b, ldb, info);
    });
    add("tbtrs L", driver::tbtrs, core::xtbtrs, [=](auto f, ints nrhs, T* b, ints ldb, index_t* info) {
      f("L", trans, "N", &n, &k, nrhs, p->below_row_0.data(), &ldab, b, ldb, info);
    });
    add("tptrs", driver::tptrs, core::xtptrs, [=](auto f, ints nrhs, T* b, ints ldb, index_t* info) {
      f("U", trans, "N", &n, nrhs, p->packed.data(), b, ldb, info);
    });
  }
  add("pbtrs", driver::pbtrs, core::xpbtrs, [=](auto f, ints nrhs, T* b, ints ldb, index_t* info) {
    f("L", &n, &k, nrhs, p->below_row_0.data(), &ldab, b, ldb, info);
  });
  add("pttrs", driver::pttrs, core::xpttrs, [=](auto f, ints nrhs, T* b, ints ldb, index_t* info) {
    // The complex routine takes a letter for the triangle first, and its diagonal is real; the
    // real one has no such letter.
    if constexpr (is_complex<T>)
      f("u", &n, nrhs, p->real_d.data(), p->du.data(), b, ldb, info);
    else
      f(&n, nrhs, p->d.data(), p->du.data(), b, ldb, info);
  });
  const auto packed = [=](auto f, ints nrhs, T* b, ints ldb, index_t* info) {
    f("U", &n, nrhs, p->packed.data(), p->in_place.data(), b, ldb, info);
  };
  const auto full = [=](auto f, ints nrhs, T* b, ints ldb, index_t* info) {
    f("L", &n, nrhs, p->full.data(), &n, p->in_place.data(), b, ldb, info);
  };
  add("sptrs", driver::sptrs, core::xsptrs, packed);
  add("sytrs", driver::sytrs, core::xsytrs, full);
  // For real types Hermitian and symmetric are the same, so these routines exist for complex ones
  // only.
  if constexpr (is_complex<T>) {
    add("hptrs", driver::hptrs, core::xhptrs, packed);
    add("hetrs", driver::hetrs, core::xhetrs, full);
  }
  return all;
}

template <class T>
struct RightSides : testing::Test {};
TYPED_TEST_SUITE(RightSides, all_types);

TYPED_TEST(RightSides, AreSolvedAsByTheUnthreadedTwins) {
  const factors<TypeParam> f;
  const auto all = solvers(f);
  in_every_team([&] {
    for (const auto& each : all) {
      for (const index_t nrhs : {1, 3, 4, 10}) {
        SCOPED_TRACE(testing::Message() << each.name << ", " << nrhs << " columns");
        matrix<TypeParam> b(order, nrhs, fractions<TypeParam>(order * nrhs, 7)), expected = b;
        // 77 is no valid outcome here, so a routine that forgets to set info is noticed.
        index_t info = 77, twin_info;
        each.threaded(&nrhs, b.data(), b.ld(), &info);
        each.twin(&nrhs, expected.data(), expected.ld(), &twin_info);
        EXPECT_EQ(info, 0);
        EXPECT_LT(error(b, expected), sound);
      }
    }
  });
}

// The kernel library has its own factorization for this one: A x = b is the test.
TYPED_TEST(RightSides, AreSolvedWithATridiagonalFactorWithoutExchanges) {
  using T = TypeParam;
  constexpr index_t n = 700, nrhs = 19;
  const auto dl = factors<T>::small(n), du = fractions<T>(n, 3);
  // Without exchanges the pivots come from the diagonal itself, hence the constant 3 beside a dl
  // scaled by 0.02.
  const std::vector<T> d(n, T(3));
  // The factorization overwrites its arguments. dl, d and du are kept, because b is made from the
  // matrix itself.
  auto l = dl, u = du, pivots = d;
  index_t info;
  detail::kernel_family<nuq_lapack_ps_sdttrfb, nuq_lapack_ps_ddttrfb, nuq_lapack_ps_cdttrfb, nuq_lapack_ps_zdttrfb>()(
      &n, l.data(), pivots.data(), u.data(), &info);
  ASSERT_EQ(info, 0);
  const matrix<T> x(n, nrhs, fractions<T>(n * nrhs, 5));
  in_every_team([&] {
    for (const char letter : {'N', 'T', 'C'}) {
      SCOPED_TRACE(letter);
      const auto element = [&](const std::vector<T>& from, index_t i) { return letter == 'C' ? conjugate(from[i]) : from[i]; };
      // Transposing swaps the two side diagonals: the element left of the diagonal in row i is
      // then du[i - 1] instead of dl[i - 1].
      const auto &below = letter == 'N' ? dl : du, &above = letter == 'N' ? du : dl;
      matrix<T> b = filled<T>(n, nrhs, [&](index_t i, index_t j) {
        // b = op(A) x, row by row; the first row has no left neighbour and the last no right one.
        return element(d, i) * x(i, j) + (i > 0 ? element(below, i - 1) * x(i - 1, j) : T{}) +
               (i + 1 < n ? element(above, i) * x(i + 1, j) : T{});
      });
      driver::dttrsb(&letter, &n, &nrhs, l.data(), pivots.data(), u.data(), b.data(), b.ld(), &info);
      EXPECT_EQ(info, 0);
      EXPECT_LT(error(b, x), sound);
    }
  });
}

TYPED_TEST(RightSides, StayAsTheyAreWhenATriangleIsSingular) {
  using T = TypeParam;
  factors<T> f;
  // A zero in the diagonal of column 17, index 16 from 0: element 16 * 19 / 2 = 152 of the packed
  // triangle, 163 and 160 of the two band arrays.
  f.packed[16 * 19 / 2] = f.above_row_3[16 * ld_band + band] = f.below_row_0[16 * ld_band] = T{};
  const index_t n = order, k = band, ldab = ld_band, nrhs = 10;
  in_every_team([&] {
    matrix<T> b(order, nrhs, 5);
    const matrix<T> before = b;
    index_t info = 0;
    const auto expect_column_17 = [&] {
      EXPECT_EQ(info, 17);
      EXPECT_EQ(b, before);
      // Reset so that the next call has to report the column itself and cannot pass on an old 17.
      info = 0;
    };
    driver::tbtrs("U", "N", "N", &n, &k, &nrhs, f.above_row_3.data(), &ldab, b.data(), b.ld(), &info);
    expect_column_17();
    driver::tbtrs("L", "N", "N", &n, &k, &nrhs, f.below_row_0.data(), &ldab, b.data(), b.ld(), &info);
    expect_column_17();
    driver::tptrs("U", "N", "N", &n, &nrhs, f.packed.data(), b.data(), b.ld(), &info);
    expect_column_17();
    // With a unit diagonal the stored one is not read, so the zero does no harm. This call solves
    // and changes b, and so has to come last.
    driver::tptrs("U", "N", "U", &n, &nrhs, f.packed.data(), b.data(), b.ld(), &info);
    EXPECT_EQ(info, 0);
  });
}

TEST(RightSidesArguments, WrongOnesAreReportedByNameAndNumber) {
  const with_reports reports;
  const index_t n = 4, minus = -1, one = 1, zero = 0, four = 4, ten = 10;
  std::vector<cdouble> a(100), b(100);
  std::vector<double> d(100), e(100), x(100);
  std::vector<index_t> ipiv(10, 1);
  index_t info;
  // Expects exactly one report, or none for an empty string, and the matching info.
  const auto expect = [&](const char* report, index_t code) {
    EXPECT_EQ(reports.take(), report);
    EXPECT_EQ(info, code) << report;
  };
  const cdouble* const z = a.data();
  // Two arguments are wrong here, the letter and n, and the first of them is the one reported.
  nuq_lapack_zgttrs("x", &minus, &one, z, z, z, z, ipiv.data(), b.data(), &four, &info), expect("ZGTTRS 1;", -1);
  nuq_lapack_zgttrs("c", &n, &one, z, z, z, z, ipiv.data(), b.data(), &one, &info), expect("ZGTTRS 10;", -10);
  // Even with n = 0 the leading dimension must be at least 1.
  nuq_lapack_zgttrs("N", &zero, &one, z, z, z, z, ipiv.data(), b.data(), &zero, &info), expect("ZGTTRS 10;", -10);
  nuq_lapack_zgbtrs("N", &n, &one, &minus, &one, z, &ten, ipiv.data(), b.data(), &four, &info), expect("ZGBTRS 4;", -4);
  // One diagonal on either side needs 2 + 1 + 1 = 4 rows, and ldab is 1.
  nuq_lapack_zgbtrs("N", &n, &one, &one, &one, z, &one, ipiv.data(), b.data(), &four, &info), expect("ZGBTRS 7;", -7);
  // kd = 4 needs 5 rows, so a leading dimension of 4 is one too small.
  nuq_lapack_zpbtrs("L", &n, &four, &one, z, &four, b.data(), &four, &info), expect("ZPBTRS 6;", -6);
  nuq_lapack_dpttrs(&minus, &one, d.data(), e.data(), x.data(), &four, &info), expect("DPTTRS 1;", -1);
  nuq_lapack_dpttrs(&n, &one, d.data(), e.data(), x.data(), &one, &info), expect("DPTTRS 6;", -6);
  // The additional letter in front moves n to place 2; in dpttrs it is argument 1.
  nuq_lapack_zpttrs("U", &minus, &one, d.data(), z, b.data(), &four, &info), expect("ZPTTRS 2;", -2);
  nuq_lapack_zhptrs("U", &n, &minus, z, ipiv.data(), b.data(), &four, &info), expect("ZHPTRS 3;", -3);
  nuq_lapack_zhetrs("U", &n, &one, z, &one, ipiv.data(), b.data(), &four, &info), expect("ZHETRS 5;", -5);
  nuq_lapack_zsytrs("U", &n, &one, z, &four, ipiv.data(), b.data(), &one, &info), expect("ZSYTRS 8;", -8);
  nuq_lapack_ztbtrs("U", "N", "N", &zero, &zero, &minus, z, &one, b.data(), &one, &info), expect("ZTBTRS 6;", -6);
  nuq_lapack_ztptrs("U", "N", "x", &n, &one, z, b.data(), &four, &info), expect("ZTPTRS 3;", -3);
  nuq_lapack_zdttrsb("N", &n, &one, z, z, z, b.data(), &one, &info), expect("ZDTTRSB 8;", -8);
  // Unlike zgttrs above, this routine accepts a leading dimension of 0 when n is 0.
  nuq_lapack_zdttrsb("N", &zero, &one, z, z, z, b.data(), &zero, &info), expect("", 0);
}

}  // namespace
}  // namespace nuq::test
