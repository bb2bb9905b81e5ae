#include "lapack/drivers.hpp"
#include "lapack/qr/factors.hpp"
#include "support/guarded.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Panels : testing::Test {};
TYPED_TEST_SUITE(Panels, all_types);

using enum factored_as;

// What a panel's lines, its columns or the rows of a wide one, are multiplied with.
struct line_case {
  const char* name;
  int zero_line = -1, doubled_line = -1;  // the latter equals its neighbour
  int even = 0, odd = 0;                  // the lines' sizes, as powers of 10
};

template <class T>
const std::vector<line_case>& line_cases() {
  constexpr bool is_float = sizeof(real_of<T>) == sizeof(float);
  constexpr int far = is_float ? 20 : 150;  // where squares leave the type's range
  static const std::vector<line_case> cases = {
      {"usual"},
      {"a zero line", 3},
      {"two equal lines", -1, 4},
      {"lines of very different sizes", -1, -1, far, -far},
      {"squares that remain and products that vanish", -1, -1, is_float ? -15 : -130, is_float ? -30 : -200}};
  return cases;
}

template <class T>
real_of<T> size_of_line(const line_case& c, index_t line) {
  return std::pow(real_of<T>(10), line % 2 ? c.odd : c.even);
}

// The panel with lines of ordinary size.
template <class T>
matrix<T> panel_without_sizes(const line_case& c, factored_as form, index_t length, index_t lines) {
  matrix<T> a(length, lines, fractions<T>(length * lines, 1));
  for (index_t i = 0; i < length; ++i) {
    if (c.zero_line >= 0) a(i, c.zero_line) = 0;
    if (c.doubled_line >= 0) a(i, c.doubled_line + 1) = a(i, c.doubled_line);
  }
  return form == lq ? adjoint(a) : a;
}

template <class T>
matrix<T> with_sizes(const line_case& c, factored_as form, const matrix<T>& a, bool inverse = false) {
  return filled<T>(*a.rows(), *a.columns(), [&](index_t i, index_t j) {
    const real_of<T> size = size_of_line<T>(c, form == lq ? i : j);
    return inverse ? a(i, j) / size : a(i, j) * size;
  });
}

// factorize(m, n, a, lda, tau, t, ldt) is tried with all lines. Without `joined` it makes no triangular factor.
template <class T>
void check(factored_as form, index_t length, index_t lines, bool joined, const auto& factorize) {
  for (const line_case& c : line_cases<T>()) {
    SCOPED_TRACE(c.name);
    const matrix<T> a = panel_without_sizes<T>(c, form, length, lines);
    matrix<T> factors = with_sizes(c, form, a), t(lines, lines), expected_t = t;
    std::vector<T> tau(lines);
    factorize(a.rows(), a.columns(), factors.data(), factors.ld(), tau.data(), t.data(), t.ld());
    EXPECT_LT(error(with_sizes(c, form, product_of_factors(form, factors, tau), true), a), sound);
    if (!joined) continue;
    core::larft(form == ql ? "B" : "F", form == lq ? "R" : "C", &length, &lines, factors.data(), factors.ld(), tau.data(),
                expected_t.data(), expected_t.ld());
    const auto triangle = [&](const matrix<T>& whole) { return form == ql ? lower_part(whole) : upper_part(whole); };
    EXPECT_LT(error(triangle(t), triangle(expected_t)), sound);
  }
}

TYPED_TEST(Panels, OfTallMatricesInQrForm) {
  using T = TypeParam;
  const real_of<T> threshold = core::smallest_square<real_of<T>>;
  in_every_team([&] {
    std::vector<T> work(8 * 20);
    const index_t lwork = 8 * 20;
    check<T>(qr, 5001, 20, true, [&](auto m, auto n, T* a, auto lda, T* tau, T* t, auto ldt) {
      index_t info = -1;
      driver::geqrf_pf(m, n, a, lda, tau, t, ldt, work.data(), &threshold, &info);
      EXPECT_EQ(info, 0);
    });
    for (const index_t length : {600, 20, 12}) {
      SCOPED_TRACE(length);
      check<T>(qr, length, 20, false, [&](auto m, auto n, T* a, auto lda, T* tau, T*, auto) {
        driver::geqrf_pfnr(m, n, a, lda, tau, work.data(), &lwork);
      });
    }
  });
}

// A question for the length of the work array, then a call with exactly that and one with next to nothing.
template <class T>
void check_with_question(factored_as form, index_t length, index_t lines, const auto& factorize) {
  in_every_team([&] {
    const index_t question = -1, m = form == lq ? lines : length, n = form == lq ? length : lines;
    T answer;
    index_t info = -1;
    factorize(&m, &n, static_cast<T*>(nullptr), &m, static_cast<T*>(nullptr), static_cast<T*>(nullptr), &m, &answer, &question,
              &info);
    const index_t enough = static_cast<index_t>(std::real(answer)), short_by = 1;
    for (const index_t lwork : {enough, short_by}) {
      check<T>(form, length, lines, true, [&](auto m, auto n, T* a, auto lda, T* tau, T* t, auto ldt) {
        std::vector<T> work(lwork);
        factorize(m, n, a, lda, tau, t, ldt, work.data(), &lwork, &info);
        EXPECT_EQ(info, 0);
      });
    }
  });
}

TYPED_TEST(Panels, OfTallMatricesInQlForm) { check_with_question<TypeParam>(ql, 600, 20, driver::geqlf_pf); }
TYPED_TEST(Panels, OfWideMatricesInLqForm) { check_with_question<TypeParam>(lq, 600, 20, driver::gelqf_pf); }

// More lines than reflectors: T has room for the latter only, and the work array may be shorter than the panel is wide, or
// long enough for several threads.
TYPED_TEST(Panels, WithLinesThatHaveNoReflector) {
  using T = TypeParam;
  const struct {
    factored_as form;
    index_t m, n;
  } cases[] = {{lq, 10, 2}, {ql, 2, 10}, {lq, 101, 70}, {ql, 70, 101}, {lq, 200, 150}};
  for (const auto& c : cases) {
    const index_t reflectors = std::min(c.m, c.n), lines = std::max(c.m, c.n);
    const auto factorize = [&](auto... arguments) {
      c.form == lq ? driver::gelqf_pf(arguments...) : driver::geqlf_pf(arguments...);
    };
    const matrix<T> a(c.m, c.n, fractions<T>(c.m * c.n, 1));
    for (const index_t lwork : {index_t{1}, reflectors + 1, 9 * lines}) {
      SCOPED_TRACE(testing::Message() << c.m << " x " << c.n << " with " << lwork);
      matrix<T> factors = a;
      const guarded<T> t(reflectors * reflectors), work(lwork);
      std::vector<T> tau(reflectors);
      index_t info = -1;
      factorize(a.rows(), a.columns(), factors.data(), factors.ld(), tau.data(), t.data(), &reflectors, work.data(), &lwork,
                &info);
      EXPECT_EQ(info, 0);
      EXPECT_LT(error(product_of_factors(c.form, factors, tau), a), sound);
    }
  }
}

}  // namespace
}  // namespace nuq::test
