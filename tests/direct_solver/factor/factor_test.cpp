/*
 * Solves sparse systems through the solver's factor and measures what is left of b - A x, then
 * repeats each factorisation through the exported kernel names and expects exactly equal values.
 * expect_solutions walks patterns, storage forms, matrix kinds and pivoting kinds; each
 * combination builds a factored_system, which analyses and factors in its constructor. Its solve
 * then serves A and both transposes from that one factor. factor_by_exported_names comes last: it
 * takes the same record, with the analysis and scaling already in it, and assembles, updates and
 * factors panel by panel.
 */
#include "platform/core/solver/records.hpp"

#include "direct_solver/one_thread.hpp"
#include "direct_solver/systems.hpp"
#include "platform/core/solver/exports/kernels.hpp"
#include "support/numbers.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

// A, its transpose or its conjugate transpose.
struct equation {
  const char* name;
  bool transposed, conjugated;
};

// Writes the equation's matrix out in full as kind 13, whose entries for_each_entry visits without
// mirroring, so that residuals and LAPACK need to know nothing of symmetry or transposition. Entry
// (2, 5) of A lands in row 5, column 2 when transposed.
template <class T, class I>
sparse_matrix<T, I> with(const equation& e, const sparse_matrix<T, I>& a) {
  sparse_matrix<T, I> result{13, a.n, {0}, {}, {}};
  std::vector<std::vector<std::pair<I, T>>> rows(a.n);
  for_each_entry(a, [&](I i, I j, T value) {
    rows[e.transposed ? j : i].emplace_back(e.transposed ? i : j, e.conjugated ? conjugate(value) : value);
  });
  for (const auto& row : rows) {
    for (const auto& [j, value] : row) result.columns.push_back(j), result.values.push_back(value);
    result.row_start.push_back(static_cast<I>(result.columns.size()));
  }
  return result;
}

template <class T, class I>
class factored_system {
 public:
  factored_system(const pattern& rows, int kind, storage form, int pivoting_kind)
      : a_(rows, kind, form), rules_(static_cast<solver::matrix_kind>(kind), pivoting_kind) {
    const solver::matrix_pattern<I> matrix = a_.pattern_view();
    // The scaled analysis is the one that gets the values; definite kinds and block forms are
    // analysed from the pattern alone.
    const bool scales = form == storage::scalar && !is_definite(kind);
    error = scales ? analyse_scaled(record, matrix, a_.values.data(), settings()) : solver::analyse(record, matrix, settings());
    if (error == 0) error = factor_all(record, a_.values.data(), pivoting_kind);
  }

  // The worst backward error of two right-hand sides, after two steps of refinement.
  double solve(const equation& e) {
    const sparse_matrix<T, I> a = with(e, a_.scalars);
    const std::int64_t n = a.n;
    // The rules are kept between calls, so each solve must set its direction before solve_all
    // reads them.
    rules_.solve_with(e.transposed, e.conjugated);
    std::vector<T> b[2] = {std::vector<T>(n, T(1)), std::vector<T>(n)}, x[2] = {std::vector<T>(n), std::vector<T>(n)};
    for (std::int64_t i = 0; i < n; ++i) b[1][i] = T(static_cast<real_of<T>>(i % 7) - 2);
    // x starts at zero, so the first round solves for b itself and the other two for what is left
    // of it.
    for (int step = 0; step < 3; ++step) {
      std::vector<T> z(2 * n);
      for (int c = 0; c < 2; ++c) {
        const std::vector<T> r = residual(a, x[c], b[c]);
        for (std::int64_t i = 0; i < n; ++i) {
          // Exchanges belong to the rows of A. For A they pick the element of the right-hand side;
          // for a transpose, whose unknowns are the rows of A, they apply to x below instead. The
          // row and column scale factors swap sides in the same way.
          const std::int64_t row = e.transposed ? matrix_row(i) : exchanged(matrix_row(i));
          z[c * n + i] = r[row] * scale(row, !e.transposed);
        }
      }
      // Infinity exceeds every limit, so a failed solve fails the expectation without a separate
      // check.
      if (!solve_all(record, rules_, z.data(), 2)) return INFINITY;
      for (int c = 0; c < 2; ++c) {
        for (std::int64_t i = 0; i < n; ++i) {
          const std::int64_t row = e.transposed ? exchanged(matrix_row(i)) : matrix_row(i);
          x[c][row] += z[c * n + i] * scale(row, e.transposed);
        }
      }
    }
    // The dense copy grows with n squared: 280 unknowns take 78,400 values, 990 would take
    // 980,100.
    if (n <= 300 && !agrees_with_lapack(a, b[0], x[0])) return INFINITY;
    return std::max(backward_error(a, x[0], b[0]), backward_error(a, x[1], b[1]));
  }

  const T* matrix_values() const { return a_.values.data(); }
  // Of L alone: U follows from it.
  std::vector<T> factor_values() const {
    const T* values = record.factored.values.template values<T>();
    return {values, values + record.value_count};
  }

  solver::solver_record<I> record;
  std::int64_t error;

 private:
  // Up to what the matrix makes of rounding errors.
  static bool agrees_with_lapack(const sparse_matrix<T, I>& a, const std::vector<T>& b, const std::vector<T>& x) {
    std::vector<T> full = dense(a), y = b;
    const index_t n = a.n, one = 1, last = n;
    std::vector<index_t> pivots(n);
    index_t info;
    // Overwrites `full` with both factors. Its row exchanges must reach y before the solve with L,
    // whose unit diagonal isn't stored, and the solve with U comes last.
    core::xgetrf(&n, &n, full.data(), &n, pivots.data(), &info);
    core::xlaswp(&one, y.data(), &n, &one, &last, pivots.data(), &one);
    xtrsv("L", "N", "U", &n, full.data(), &n, y.data(), &one);
    xtrsv("U", "N", "N", &n, full.data(), &n, y.data(), &one);
    double largest = 0, difference = 0;
    for (index_t i = 0; i < n; ++i) {
      largest = std::max<double>(largest, std::abs(y[i]));
      difference = larger(difference, std::abs(x[i] - y[i]));
    }
    // Relative to the largest element of the LAPACK solution: about 2.2e-11 in double precision
    // and 0.012 in single.
    return difference <= largest * 1e5 * std::numeric_limits<real_of<T>>::epsilon();
  }

  static solver::analysis_settings settings() { return {.leaf_domains = 4, .panel_width = 24}; }
  // The row of A that stands at a place of the elimination order. The permutation is of whole
  // blocks and counts from 1: with blocks of 2 and permutation[2] = 4, place 5 is row (4 - 1) * 2
  // + 1 = 7.
  std::int64_t matrix_row(std::int64_t place) const {
    const std::int64_t b = record.block_size;
    return (record.permutation[place / b] - 1) * b + place % b;
  }

  // Works on scalar rows, also counted from 1 in the record; without a second permutation each row
  // stays where it is.
  std::int64_t exchanged(std::int64_t row) const {
    return record.second_permutation ? record.second_permutation[row] - 1 : row;
  }
  real_of<T> scale(std::int64_t row, bool of_rows) const {
    const real_of<T>* factors = record.scaling.template values<real_of<T>>();
    if (factors == nullptr) return 1;
    // Unsymmetric kinds have n column factors followed by n row factors: for n = 10, row 3 uses
    // element 13 and column 3 element 3. Other kinds use one factor for both.
    return factors[of_rows && is_unsymmetric(record.kind) ? a_.scalars.n + row : row];
  }

  stored_matrix<T, I> a_;
  solver::solve_rules rules_;
};

// The same factorisation through the names that drivers call.
template <class T, class I>
struct exported_panels {
  decltype(&solver::entry::update_block<T, I>) update;
  decltype(&solver::entry::update_varying_block<T, I>) update_varying;
  decltype(&solver::entry::factor_block<T, I>) factor;
};

// Goes through the supernodes in increasing order. Each panel starts from the matrix entries,
// takes the updates of its source panels and is factored only then, so that later panels can use
// it as a source.
template <class T, class I>
void factor_by_exported_names(solver::solver_record<I>& r, const T* values, I pivoting, const exported_panels<T, I>& f) {
  using namespace solver;
  const factor<T, I> all = r.template factor<T>(r.factored);
  const factor_rules rules(r.kind, static_cast<int>(pivoting));
  const matrix_values<T> from{values, r.scaling.template values<real_of<T>>(), false};
  // With scaling, 1 stands for the largest size. Otherwise all stored scalars are searched: 100
  // blocks of 2 hold 400.
  const real_of<T> smallest =
      limits_of_pivots<real_of<T>>(from.scaling ? 1 : largest_size(values, r.entries * r.block_size * r.block_size)).usual;
  const I kind = factor_kind(r.kind), has_u = is_unsymmetric(r.kind), sign = conj_sign(r.kind);
  const I bs = static_cast<I>(r.block_size), length = static_cast<I>(r.work_length * bs * bs);
  std::vector<position> map(r.order), places(r.order);
  std::vector<T> work(length);
  const value_map<I> entries = r.map();
  // Column starts count blocks from 1, so with blocks of 2 a start of 4 becomes (4 - 1) * 4 = 12
  // scalars. Without U the starts aren't read.
  const auto u_place = [&](I column) { return has_u ? (r.u_column_start[column - 1] - 1) * bs * bs : 0; };
  I counts[3] = {}, failed = 0, error = 0;
  for (I s = 1; s <= r.supernode_count; ++s) {
    const panel<T, I> target = panel_of(all, s);
    const I first = target.first_column, last = target.last_column();
    assemble(all, entries, r.permutation.data(), r.order, rules, from, first, last);
    // The map belongs to one target panel, so it is filled again before that panel's updates.
    map_rows(target.row_count, target.rows, map.data());
    for (position e = r.update_start[s - 1]; e < r.update_start[s]; ++e) {
      const I k = r.update_source[e], count = r.update_rows[e], begin = r.first_column[k - 1];
      const panel<T, I> source = panel_of(all, k);
      const T* u = nullptr;
      // Only the last `count` rows of the source take part, as in the row list passed below. If
      // the column of U has 9 block rows and count is 4, blocks of 2 skip (9 - 4) * 2 = 10
      // scalars.
      if (has_u) u = all.u_values + u_place(begin) + (r.u_column_start[begin] - r.u_column_start[begin - 1] - count) * bs;
      // Both update functions share these arguments; the one for blocks that differ takes eight
      // more at the end.
      const auto call = [&](auto* update, auto... more) {
        update(nullptr, nullptr, 1, 0, length / 2, count, source.column_count, first, last, begin, r.column_start.data(),
               r.u_column_start.data(), source.rows + source.row_count - count, map.data(), places.data(), nullptr, all.values,
               target.values, all.values, work.data(), length, source.pivots, pivoting, kind, has_u, u, target.u_values,
               all.u_values, sign, &error, bs, I{4}, I{0}, more...);
      };
      if (!r.block_start) {
        call(f.update);
      } else {
        call(f.update_varying, r.block_value_start.data(), r.block_row_offset.data(), r.block_start.data(),
             r.column_supernode.data(), r.row_start.data(), r.rows.data(), I{0}, r.block_row_offset.data());
      }
    }
    // The three counts are never reset between panels, so they can be compared with the record's
    // totals after the loop.
    f.factor(nullptr, nullptr, 1, 0, target.width, target.height, target.values, target.u_values, work.data(),
             target.column_pivots, target.pivots, &counts[0], &counts[1], &counts[2], pivoting, kind, has_u, sign, &failed,
             I{0}, nullptr, nullptr, smallest);
    ASSERT_EQ(failed, 0);
  }
  EXPECT_EQ(counts[0], r.factored.replaced_pivots);
  EXPECT_EQ(counts[1], r.factored.negative);
  EXPECT_EQ(counts[2], r.factored.positive);
}

template <class T, class I>
void expect_solutions(std::initializer_list<int> kinds, const exported_panels<T, I>& exported) {
  const struct {
    const char* name;
    storage form;
  } forms[] = {{"scalars", storage::scalar},
               {"rows kept together", storage::kept_together},
               {"blocks of 2", storage::blocks_of_2},
               {"blocks that differ", storage::blocks_that_differ}};
  const equation equations[] = {{"A", false, false}, {"A transposed", true, false}, {"A conjugate-transposed", true, true}};
  with_threads one(1);  // the dissection is the same for any number
  for (const pattern_case& c : patterns()) {
    const pattern rows = c.make();
    for (const auto& [storage_name, form] : forms) {
      // The grid of 221 rows takes all four forms; the graphs with 990 and 280 rows are solved as
      // scalars only.
      if (form != storage::scalar && (rows.size() > 250 || !c.is_symmetric)) continue;
      // Blocks aren't scaled. Without diagonal entries pivots that stay in a panel are then not always good ones.
      const double limit = form == storage::scalar || c.has_diagonal ? 2 : 200;
      for (int kind : kinds) {
        if (!c.suits(kind)) continue;
        for (int pivoting : {solver::pivoting::bunch_kaufman, solver::pivoting::diagonal}) {
          SCOPED_TRACE(testing::Message() << c.name << ", " << storage_name << ", kind " << kind << ", pivoting " << pivoting);
          factored_system<T, I> system(rows, kind, form, pivoting);
          ASSERT_EQ(system.error, 0);
          for (const equation& e : equations) EXPECT_LT(system.solve(e), limit) << e.name;
          // A copy taken before the second factorisation, so that the first one's values are still
          // there to compare.
          const std::vector<T> values = system.factor_values();
          factor_by_exported_names<T, I>(system.record, system.matrix_values(), pivoting, exported);
          EXPECT_EQ(values, system.factor_values());
        }
      }
    }
  }
}

// The order must be that of the fields of exported_panels. With nuq_pds_ and real the first name
// becomes nuq_pds_upd_real_block.
#define NUQ_PANELS(build, kind) {build##upd_##kind##_block, build##upd_bsr_##kind##_block, build##fct_##kind##_block}

// Across the four tests, real and complex values each meet both precisions and both index widths.
// The prefix must fit the two types, as the function pointers don't convert.
TEST(Factor, SolvesRealDouble) { expect_solutions<double, std::int64_t>({2, -2, 11}, NUQ_PANELS(nuq_pds_, real)); }
TEST(Factor, SolvesRealSingle) { expect_solutions<float, std::int32_t>({2, -2, 11}, NUQ_PANELS(nuq_pds_lp64_sp_, real)); }
TEST(Factor, SolvesComplexDouble) { expect_solutions<cdouble, std::int32_t>({4, -4, 6, 13}, NUQ_PANELS(nuq_pds_lp64_, cmplx)); }
TEST(Factor, SolvesComplexSingle) { expect_solutions<cfloat, std::int64_t>({4, -4, 6, 13}, NUQ_PANELS(nuq_pds_sp_, cmplx)); }

}  // namespace
}  // namespace nuq::test
