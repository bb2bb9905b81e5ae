/*
 * Checks the panel step of the reduction to bidiagonal form, which reduces nb rows and columns and
 * leaves the update of the rest to its caller. The test does that update itself, collects the
 * reflectors into Q and P, and compares Q B P^H with the original matrix for tall, wide and
 * degenerate shapes.
 */
#include "lapack/drivers.hpp"
#include "lapack/reflectors.hpp"
#include "platform/core/lapack/services.hpp"
#include "support/teams.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

template <class T>
struct BidiagonalPanel : testing::Test {};
TYPED_TEST_SUITE(BidiagonalPanel, all_types);

// Q^H A P is bidiagonal in the panel's rows and columns; the rest is what x and y make of it.
template <class T>
void expect_panel_of(const matrix<T>& a, index_t nb) {
  const index_t m = *a.rows(), n = *a.columns();
  matrix<T> reduced = a, x(m, nb), y(n, nb), q = identity<T>(m), p = identity<T>(n);
  std::vector<real_of<T>> d(nb), e(nb);
  std::vector<T> tauq(nb), taup(nb);
  driver::labrd(&m, &n, &nb, reduced.data(), reduced.ld(), d.data(), e.data(), tauq.data(), taup.data(), x.data(), x.ld(),
                y.data(), y.ld());
  // A tall or square matrix becomes upper bidiagonal: column reflectors start on the diagonal, row
  // reflectors one behind it. For a wide one it is the other way round.
  const index_t column_head = m >= n ? 0 : 1, row_head = 1 - column_head;  // behind the diagonal
  for (index_t i = 0; i < nb; ++i) {
    // The part before the head is zero and the head is one, whatever the array holds there. A head
    // past the end, as for the row reflector of a 5 x 1 matrix, leaves a zero vector.
    const auto vector = [i](index_t head, const auto& stored) {
      return [=](index_t k) { return k < i + head ? T{} : k == i + head ? T{1} : stored(k); };
    };
    q = times_reflector(q, tauq[i], vector(column_head, [&](index_t k) { return reduced(k, i); }));
    p = times_reflector(p, taup[i], vector(row_head, [&](index_t k) { return conjugate(reduced(i, k)); }));
  }
  const auto bidiagonal = filled<T>(m, n, [&](index_t i, index_t j) {
    if (std::min(i, j) < nb) {
      if (i == j) return T(d[i]);
      return (m >= n ? j == i + 1 : i == j + 1) ? T(e[std::min(i, j)]) : T{};
    }
    T value = reduced(i, j);
    // Here the array is read as it is. For a tall matrix with nb = 6, k = 5 and j = 6 hit the head
    // of the last row reflector, so the routine must have left a one there.
    for (index_t k = 0; k < nb; ++k) value -= reduced(i, k) * conjugate(y(j, k)) + x(i, k) * reduced(k, j);
    return value;
  });
  EXPECT_LT(orthogonality_error(q), sound);
  EXPECT_LT(orthogonality_error(p), sound);
  EXPECT_LT(error(q * bidiagonal * adjoint(p), a), sound);
}

TYPED_TEST(BidiagonalPanel, ReducesRowsAndColumns) {
  const with_tuning always({{"LABRD", query::crossover, 0}});
  struct {
    const char* name;
    // nb must not exceed the smaller dimension. Where it equals that, no rest remains and x and y
    // don't enter the result.
    index_t m, n, nb;
  } const cases[] = {
      {"one element", 1, 1, 1}, {"a column", 5, 1, 1}, {"a row", 1, 5, 1},           {"tall", 40, 23, 6},
      {"wide", 23, 40, 6},      {"square", 20, 20, 7}, {"whole matrix", 20, 13, 13}, {"whole wide matrix", 13, 20, 13}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const matrix<TypeParam> a(c.m, c.n, fractions<TypeParam>(c.m * c.n, 5));
    in_every_team([&] { expect_panel_of(a, c.nb); });
  }
}

}  // namespace
}  // namespace nuq::test
