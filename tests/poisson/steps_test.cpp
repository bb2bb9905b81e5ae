/*
 * Calls single solver steps on hand-filled blocks and judges them by putting the result back into
 * the equations. The right-hand side f is copied to u, the step overwrites u in place, and the
 * test multiplies the solution by the matrix, written out as plain formulas, and subtracts f.
 * Since nothing is compared with stored solutions, another algorithm would pass, but another
 * scaling or end condition would fail. The transform test compares with known frequencies instead
 * and then goes back to its start.
 */
#include <cmath>

#include "poisson/block.hpp"
#include "poisson/kernels/stubs.hpp"
#include "poisson/trig_plan.hpp"
#include "support/numbers.hpp"
#include "support/teams.hpp"

// Steps that our own solver doesn't need: spheres, uneven steps, ends moved outward. Each against the equations that it solves.
using nuq::pdepl_parallel_block;
extern "C" {
// A step returns 0 when it has solved its lines, and -1 when it refuses the block or meets a line
// without a solution.
#define STEP(name) std::int64_t nuq_pdepl_##name(const pdepl_parallel_block*);
STEP(d_lu_sph_2d_dd)
STEP(d_lu_sph_2d_pp)
STEP(s_lu_sph_2d_dd)
STEP(s_lu_sph_2d_pp) STEP(s_lu_nonuniform_3d_dd) STEP(s_lu_nonuniform_3d_dn) STEP(s_lu_nonuniform_3d_nd)
    STEP(s_lu_nonuniform_3d_nn) STEP(s_lu_nonuniform_3d_pp) STEP(s_lu_3d_dd) STEP(s_lu_3d_dn) STEP(s_lu_3d_nd) STEP(d_lu_3d_nn)
        STEP(d_ft_2d_pp) STEP(d_inv_ft_2d_pp) STEP(d_ft_3d_x_pp) STEP(d_inv_ft_3d_x_pp) STEP(d_ft_3d_y_pp)
            STEP(d_inv_ft_3d_y_pp) nuq::pdepl_worker_fn nuq_pdepl_d_lu_3d_nn_with_mp;
}

namespace nuq::test {
namespace {

// Sets one of the two pointers and leaves the other as it was. The address is that of the vector's
// own storage, so the vector must not grow before the step has run.
template <class R>
void set(double*& wide, float*& narrow, std::vector<R>& values) {
  if constexpr (sizeof(R) == sizeof(double))
    wide = values.data();
  else
    narrow = values.data();
}

// The error comes as a double, but the bound uses the epsilon of R: for size 10 about 2.4e-4 in
// float and 4.4e-13 in double.
template <class R>
void expect_small(double error, double size) {
  EXPECT_LT(std::abs(error), 200 * size * std::numeric_limits<R>::epsilon());
}

template <class R>
void check_spheres(std::int64_t (*without_poles)(const pdepl_parallel_block*),
                   std::int64_t (*with_poles)(const pdepl_parallel_block*)) {
  constexpr index_t nx = 14, ny = 9, row = nx + 1;
  const R q = R(1.5);
  std::vector<R> f = fractions<R>(row * (ny + 1), 3), modes(row), w(ny + 1);
  for (index_t i = 0; i <= nx; ++i) modes[i] = R(0.3) * static_cast<R>(i + 1);
  // The angles run from 0.3 to 3.0, inside (0, pi), so the weights and the means of neighbours are
  // positive.
  for (index_t k = 0; k <= ny; ++k) w[k] = static_cast<R>(std::sin(0.3 * static_cast<double>(k + 1)));
  for (const bool poles : {false, true}) {
    std::vector<R> u = f;
    pdepl_parallel_block b{};
    set(b.values, b.values_32, u);
    set(b.modes, b.modes_32, modes);
    set(b.weights, b.weights_32, w);
    b.coefficient = q;
    b.coefficient_32 = static_cast<float>(q);
    b.nx = nx, b.ny = ny;
    EXPECT_EQ((poles ? with_poles : without_poles)(&b), 0);
    const auto m = [&](index_t k) { return (static_cast<double>(w[k]) + w[k + 1]) / 2; };
    for (index_t i = 0; i <= nx; ++i) {
      const auto at = [&](index_t k) -> double { return u[i + k * row]; };
      // With poles, the first and last i follow other equations: their ends are unknowns too, and
      // modes[i] doesn't enter.
      const bool is_mean = poles && (i == 0 || i == nx);
      if (is_mean) {
        expect_small<R>((4 + q) * at(0) - 4 * at(1) - f[i], 10);
        // The far end has the same equation as the near one, divided by 4, so f is divided as
        // well.
        expect_small<R>(-at(ny - 1) + (1 + q / 4) * at(ny) - f[i + ny * row] / 4, 10);
      } else {
        // On the other lines the ends are no unknowns, and the step must leave what was stored
        // there.
        EXPECT_EQ(at(0), f[i]);
        EXPECT_EQ(at(ny), f[i + ny * row]);
      }
      for (index_t k = 1; k < ny; ++k) {
        // What is stored at such an end is left over from f and is no boundary value, so the
        // equations beside it, k = 1 and k = 8, take 0 for that neighbour.
        const double below = is_mean || k > 1 ? at(k - 1) : 0, above = is_mean || k < ny - 1 ? at(k + 1) : 0;
        const double difference = -m(k - 1) * below + (m(k - 1) + m(k) + q * w[k]) * at(k) - m(k) * above;
        // An ordinary line solves difference + modes[i] / w[k] * u = f, here multiplied by w[k] so
        // that nothing is divided.
        expect_small<R>(is_mean ? difference - f[i + k * row] : w[k] * (difference - f[i + k * row]) + modes[i] * at(k), 10);
      }
    }
  }
}
TEST(PoissonSteps, SweepSpheresFromPoleToPole) {
  in_every_team([] {
    check_spheres<float>(nuq_pdepl_s_lu_sph_2d_dd, nuq_pdepl_s_lu_sph_2d_pp);
    check_spheres<double>(nuq_pdepl_d_lu_sph_2d_dd, nuq_pdepl_d_lu_sph_2d_pp);
  });
}

TEST(PoissonSteps, SweepGridsWithUnevenSteps) {
  constexpr index_t nx = 11, ny = 3, nz = 13, row = nx + 1;
  const struct {
    const char* sides;
    std::int64_t (*step)(const pdepl_parallel_block*);
  } cases[] = {{"DD", nuq_pdepl_s_lu_nonuniform_3d_dd},
               {"DN", nuq_pdepl_s_lu_nonuniform_3d_dn},
               {"ND", nuq_pdepl_s_lu_nonuniform_3d_nd},
               {"NN", nuq_pdepl_s_lu_nonuniform_3d_nn},
               {"PP", nuq_pdepl_s_lu_nonuniform_3d_pp}};
  const std::vector<float> f = fractions<float>(row * (ny + 1) * (nz + 1), 5);
  std::vector<float> reals(40), y_modes(ny + 1, 0.4f), z_modes(nz + 1, 0.2f);
  std::vector<index_t> integers(128);
  reals[3] = 0.7f;
  // The offset in reals at which the numbers of the gaps start, the same 10 that is added for h
  // below. They run from 1.0 to 1.6 and repeat after seven, so neighbours differ.
  integers[120] = 10;
  for (index_t i = 0; i < 20; ++i) reals[10 + i] = 1 + 0.1f * static_cast<float>(i % 7);
  for (const auto& c : cases) {
    for (const index_t e : {0, 1}) {
      // NN has neither a given end to move nor a period to lengthen.
      if (e == 1 && c.sides[0] == 'N' && c.sides[1] == 'N') continue;
      SCOPED_TRACE(testing::Message() << c.sides << ", moved by " << e);
      std::vector<float> u = f;
      pdepl_parallel_block b{};
      b.values_32 = u.data();
      b.reals_32 = reals.data();
      b.integers = integers.data();
      b.x_modes_32 = z_modes.data();
      b.y_modes_32 = y_modes.data();
      b.nx = nx, b.ny = ny, b.nz = nz, b.end_ext = e;
      EXPECT_EQ(c.step(&b), 0);
      const float* const h = reals.data() + 10;
      const double d = 0.4f + 0.2f + reals[3];
      const bool first_given = c.sides[0] == 'D', last_given = c.sides[1] == 'D', cyclic = c.sides[0] == 'P';
      // When a given first end moves out by one, h[0] becomes the gap before point 0, so the gap
      // before x is h[x] instead of h[x - 1]. A cyclic line grows from 11 to 12 points.
      const index_t period = nx + e, shift = first_given ? e : 0;
      for (index_t line = 0; line < (ny + 1) * (nz + 1); ++line) {
        const auto at = [&](index_t x) -> double { return u[line * row + x]; };
        // For DD the unknowns are 1 to 10, or 0 to 11 once the ends have moved. An N end is an
        // unknown itself and stays in place.
        const index_t first = first_given ? 1 - e : 0, last = cyclic ? period - 1 : last_given ? nx - 1 + e : nx;
        for (index_t x = first; x <= last; ++x) {
          const double right = f[line * row + x];
          if (c.sides[0] == 'N' && x == 0) {
            // An end with a slope has half an equation, one gap and half of d, but its right-hand
            // side is used whole.
            expect_small<float>((h[0] * h[0] + d / 2) * at(0) - h[0] * h[0] * at(1) - right, 10);
          } else if (c.sides[1] == 'N' && x == nx) {
            const double h2 = h[nx - 1 + shift] * h[nx - 1 + shift];
            expect_small<float>(-h2 * at(nx - 1) + (h2 + d / 2) * at(nx) - right, 10);
          } else {
            // g is the harmonic mean of the two numbers. At x = 2 without a shift, 1.1 and 1.2
            // give g = 2.64 / 2.3 = 1.148 and weights of 1.263 and 1.377. Equal numbers h would
            // give h * h on both sides, so h acts as the reciprocal of a step.
            const double hl = cyclic && x == 0 ? h[period - 1] : h[x - 1 + shift], hr = h[x + shift],
                         g = 2 * hl * hr / (hl + hr);
            const double below = cyclic && x == 0 ? at(period - 1) : x == first && first_given ? 0 : at(x - 1);
            const double above = cyclic && x == period - 1 ? at(0) : x == last && last_given ? 0 : at(x + 1);
            expect_small<float>(-hl * g * below + (d + hl * g + hr * g) * at(x) - hr * g * above - right, 20);
          }
        }
        // Here place nx is the same point as place 0 and must be equal, not just close.
        if (cyclic && e == 0) EXPECT_EQ(at(nx), at(0));
      }
    }
  }
}

TEST(PoissonSteps, DirichletEndsMoveOutward) {
  constexpr index_t nx = 20, ny = 2, nz = 7, plane = (nx + 1) * (ny + 1);
  const std::vector<float> f = fractions<float>(plane * (nz + 1), 5);
  std::vector<float> x_modes(nx + 1, 1.5f), y_modes(ny + 1, 1.25f);
  const struct {
    std::int64_t (*step)(const pdepl_parallel_block*);
    bool first_given, last_given;
  } cases[] = {{nuq_pdepl_s_lu_3d_dd, true, true}, {nuq_pdepl_s_lu_3d_dn, true, false}, {nuq_pdepl_s_lu_3d_nd, false, true}};
  for (const auto& c : cases) {
    std::vector<float> u = f;
    pdepl_parallel_block b{};
    b.values_32 = u.data();
    b.x_modes_32 = x_modes.data();
    b.y_modes_32 = y_modes.data();
    b.nx = nx, b.ny = ny, b.nz = nz, b.end_ext = 1;
    EXPECT_EQ(c.step(&b), 0);
    for (index_t i = 0; i < plane; ++i) {
      // The moved ends lie at k = -1 and k = 8 and hold 0. At an end that isn't given, the same 0
      // just drops the missing neighbour.
      const auto at = [&](index_t k) -> double { return k < 0 || k > nz ? 0 : u[i + k * plane]; };
      for (index_t k = 0; k <= nz; ++k) {
        // Inner points have 1.5 + 1.25 = 2.75 against two neighbours, a halved end has 1.375
        // against one, so the diagonal outweighs the rest.
        const bool is_half = (k == 0 && !c.first_given) || (k == nz && !c.last_given);
        expect_small<float>((is_half ? 0.5 : 1) * 2.75 * at(k) - at(k - 1) - at(k + 1) - f[i + k * plane], 5);
      }
    }
    b.end_ext = 2;
    EXPECT_EQ(c.step(&b), -1);
  }
}

// Frequency k has its cosine in place k and its sine as far from the end.
TEST(PoissonSteps, PeriodsBecomeCosinesAndSines) {
  constexpr index_t n = 12, row = n + 1;
  const struct {
    std::int64_t (*forward)(const pdepl_parallel_block*);
    std::int64_t (*backward)(const pdepl_parallel_block*);
    // Point j of a line lies at line * distance + j * step. The y case goes across the rows, and
    // only its first plane is looked at.
    index_t step, distance, lines;
  } cases[] = {{nuq_pdepl_d_ft_2d_pp, nuq_pdepl_d_inv_ft_2d_pp, 1, row, row},
               {nuq_pdepl_d_ft_3d_x_pp, nuq_pdepl_d_inv_ft_3d_x_pp, 1, row, row * 2},
               {nuq_pdepl_d_ft_3d_y_pp, nuq_pdepl_d_inv_ft_3d_y_pp, row, 1, row}};
  std::vector<index_t> integers(128, 1);
  // Both groups get the same setup, since one plan, committed from the group at 40, is put in all
  // three transform fields below.
  for (const int main : {40, 60}) {
    integers[main] = static_cast<index_t>(poisson::trig_kind::sine);
    integers[main + 40] = static_cast<index_t>(poisson::trig_kind::cosine);
    integers[main + 1] = integers[main + 41] = n / 2;
    integers[main + 2] = integers[main + 42] = 0;
  }
  void* plan = nullptr;
  index_t status = 0;
  nuq_pdett_d_commit_trig_transform(nullptr, &plan, &integers[40], nullptr, &status);
  ASSERT_EQ(status, 0);
  for (const auto& c : cases) {
    in_every_team([&] {
      std::vector<double> u(row * row * 2), frequencies(n);
      const auto at = [&](index_t line, index_t j) -> double& { return u[line * c.distance + j * c.step]; };
      const auto value = [](index_t line, index_t j) {
        const double angle = 2 * M_PI * static_cast<double>(j) / n;
        return static_cast<double>(line) + 3 * std::cos(2 * angle) - 5 * std::sin(4 * angle) + 7 * std::cos(6 * angle);
      };
      for (index_t line = 0; line < c.lines; ++line) {
        for (index_t j = 0; j <= n; ++j) at(line, j) = value(line, j);
      }
      pdepl_parallel_block b{};
      b.values = u.data();
      b.integers = integers.data();
      b.transform_2d = b.transform_x = b.transform_y = plan;
      b.nx = b.ny = n, b.nz = 1;
      EXPECT_EQ(c.forward(&b), 0);
      for (index_t line = 0; line < c.lines; ++line) {
        // The scale of the forward step is left open and read from place 2. The constant and the
        // highest frequency come out doubled against the others, so 7 becomes 14 in place 6, while
        // the -5 of sine 4 stands in place 12 - 4 = 8.
        const double ratio = at(line, 2) / 3;
        for (index_t j = 0; j < n; ++j) {
          const double expected = j == 0 ? 2.0 * static_cast<double>(line) : j == 2 ? 3 : j == n - 4 ? -5 : j == 6 ? 14 : 0;
          EXPECT_NEAR(at(line, j), ratio * expected, 1e-13 * (1 + std::abs(expected)));
        }
      }
      EXPECT_EQ(c.backward(&b), 0);
      for (index_t line = 0; line < c.lines; ++line) {
        // Going back must undo the scale and also fill place n, which repeats place 0.
        for (index_t j = 0; j <= n; ++j) EXPECT_NEAR(at(line, j), value(line, j), 1e-13 * static_cast<double>(10 + line));
      }
    });
  }
  nuq_pdett_free_trig_transform(&plan, nullptr, nullptr);
}

// With a diagonal of 2, a line between two slopes ends with a pivot of 0.
TEST(PoissonSteps, LinesWithoutAnythingToSolveAreFree) {
  // Three lines of four points, with a diagonal of 1 at the halved ends and 2 between: the pivots
  // are 1, 2 - 1 = 1, 1 and 1 - 1 = 0. A right-hand side of zeros can still be solved, and the
  // step must choose 0.
  std::vector<double> x_modes(3, 1.0), y_modes(1, 1.0), u(3 * 4, 0.0), buffer(2 * 4);
  pdepl_parallel_block b{};
  b.values = u.data();
  b.x_modes = x_modes.data();
  b.y_modes = y_modes.data();
  b.nx = 2, b.ny = 0, b.nz = 3;
  EXPECT_EQ(nuq_pdepl_d_lu_3d_nn(&b), 0);
  EXPECT_EQ(u, std::vector<double>(3 * 4, 0.0));
  b.scratch[0].at = buffer.data();  // a worker by itself takes its caller's buffer
  EXPECT_EQ(nuq_pdepl_d_lu_3d_nn_with_mp(0, 0, b), 0);
  u[1] = 1;  // no solution on the second line
  // The 1 reaches the last equation as 0 * u = 1, which the step reports, yet the line before it
  // keeps its solution of 0.
  EXPECT_EQ(nuq_pdepl_d_lu_3d_nn_with_mp(0, 0, b), -1);
  EXPECT_EQ(u[1 + 3 * 3], 2);
  EXPECT_EQ(u[3 * 3], 0);
}

}  // namespace
}  // namespace nuq::test
