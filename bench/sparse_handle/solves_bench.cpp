// Solves with the lower triangle of several matrices after `optimize`, with 1 to 8 threads; beside them the unprepared solve,
// a plain loop over the rows, one over the rows of each level on the same threads, and librsb.

#include <nuq/sparse.h>

#include <memory>
#include <numeric>

#include "support/librsb.hpp"
#include "support/sparse_matrices.hpp"

namespace nuq::bench {
namespace {

using rows = sparse_rows<std::int32_t>;

// The lower triangle of a symmetric pattern after its rows and columns have been renumbered: row i becomes order[i].
rows lower_triangle(const rows& a, const std::vector<int>& order) {
  // Of each symmetric pair one entry survives. With order {2, 0, 1}, entry (0, 1) moves to (2, 0)
  // and stays, while (1, 0) moves to (0, 2) and is dropped.
  std::vector<std::vector<int>> lists(a.rows);
  for (std::int64_t i = 0; i < a.rows; ++i)
    for (int p = a.starts[i]; p < a.starts[i + 1]; ++p)
      if (order[a.indices[p]] <= order[i]) lists[order[i]].push_back(order[a.indices[p]]);
  rows lower{a.rows, a.rows, {0}, {}, {}};
  for (std::int64_t i = 0; i < a.rows; ++i) {
    // Sorting puts the diagonal last, as no kept column exceeds its row. `solve_row` depends on
    // that.
    std::sort(lists[i].begin(), lists[i].end());
    lower.indices.insert(lower.indices.end(), lists[i].begin(), lists[i].end());
    lower.starts.push_back(static_cast<int>(lower.indices.size()));
    // resize fills just the new places, so earlier rows keep their values. Every row of the
    // pattern must have its diagonal, or the 27 would land on another entry.
    lower.values.resize(lower.indices.size(), -0.5);
    lower.values.back() = 27;  // the diagonal
  }
  return lower;
}
rows lower_triangle(const rows& a) {
  std::vector<int> order(a.rows);
  std::iota(order.begin(), order.end(), 0);
  return lower_triangle(a, order);
}
rows shuffled() {
  const rows a = grid();
  std::vector<int> order(a.rows);
  std::iota(order.begin(), order.end(), 0);
  // The fixed seed makes each call return the same matrix, which matters because `solve` builds it
  // twice, once per problem.
  std::shuffle(order.begin(), order.end(), std::mt19937_64(1));
  return lower_triangle(a, order);
}
// Eight entries a row, anywhere to the left.
rows random_triangle() {
  constexpr int n = 100000;
  std::mt19937_64 engine(1);
  rows a{n, n, {0}, {}, {}};
  for (int i = 0; i < n; ++i) {
    // Columns are drawn from 0 to i - 1; row 0 has none to draw from, and the check on i also
    // avoids a remainder by 0.
    for (int k = 0; k < 8 && i > 0; ++k) a.indices.push_back(static_cast<int>(engine() % i));
    a.indices.push_back(i);
    // The start of the next row is not stored yet, so `starts.back()` is where the current row
    // begins. Repeated draws are merged: row 1 draws 0 eight times and ends up as {0, 1}.
    std::sort(a.indices.begin() + a.starts.back(), a.indices.end());
    a.indices.erase(std::unique(a.indices.begin() + a.starts.back(), a.indices.end()), a.indices.end());
    a.starts.push_back(static_cast<int>(a.indices.size()));
    a.values.resize(a.indices.size(), -0.1);
    // Up to eight entries of -0.1 against a diagonal of 1 keep the solution bounded: for a
    // right-hand side of ones no value passes 1 / (1 - 0.8) = 5.
    a.values.back() = 1;
  }
  return a;
}

const struct {
  const char* name;
  rows (*make)();
} matrices[] = {{"27-point grid", [] { return lower_triangle(grid()); }},
                {"5-point square", [] { return lower_triangle(square(1000)); }},
                {"random", random_triangle},
                {"shuffled grid", shuffled}};

struct problem {
  explicit problem(int which) : a(matrices[which].make()), x(a.rows, 1), y(a.rows) {
    const int n = static_cast<int>(a.rows);
    nuq_sparse_d_create_csr_i4(&handle, 0, n, n, a.starts.data(), a.starts.data() + 1, a.indices.data(), a.values.data());
  }
  ~problem() { nuq_sparse_destroy_i4(handle); }
  problem(const problem&) = delete;
  problem& operator=(const problem&) = delete;

  void solve() { nuq_sparse_d_trsv_i4(NUQ_SPARSE_AS_IS, 1, handle, lower, x.data(), y.data()); }
  void prepare() {
    nuq_sparse_set_sv_hint_i4(handle, NUQ_SPARSE_AS_IS, lower, 1000);
    nuq_sparse_optimize_i4(handle);
  }

  // Needs the diagonal as the last entry of the row, and y already solved for every other column
  // in it.
  void solve_row(std::int64_t i) {
    double rest = x[i];
    const int last = a.starts[i + 1] - 1;
    for (int p = a.starts[i]; p < last; ++p) rest -= a.values[p] * y[a.indices[p]];
    y[i] = rest / a.values[last];
  }
  void row_loop() {
    for (std::int64_t i = 0; i < a.rows; ++i) solve_row(i);
  }
  // A row's level is one more than the highest level among the rows it needs, or 0 if it needs
  // none. A new level is at most one past the last, so one emplace_back is enough. Call this once,
  // as a second call would add every row again.
  void find_levels() {
    std::vector<int> level(a.rows);
    for (std::int64_t i = 0; i < a.rows; ++i) {
      for (int p = a.starts[i]; p < a.starts[i + 1] - 1; ++p) level[i] = std::max(level[i], level[a.indices[p]] + 1);
      if (static_cast<std::size_t>(level[i]) >= levels.size()) levels.emplace_back();
      levels[level[i]].push_back(static_cast<int>(i));
    }
  }
  // The team is started once and each thread walks through the levels. The barrier that ends each
  // `omp for` must stay: the next level reads the y that this one writes. Rows within a level do
  // not depend on each other.
  void level_loop(int threads) {
#pragma omp parallel num_threads(threads)
    for (const auto& level : levels) {
#pragma omp for schedule(static)
      for (std::size_t i = 0; i < level.size(); ++i) solve_row(level[i]);
    }
  }

  const nuq_sparse_descriptor lower{NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT};
  // Must be declared before x and y, whose sizes are taken from it during construction.
  rows a;
  std::vector<double> x, y;
  std::vector<std::vector<int>> levels;
  nuq_sparse_matrix_i4* handle = nullptr;
};

void solve(benchmark::State& state) {
  const int which = static_cast<int>(state.range(0)), threads = static_cast<int>(state.range(1));
  nuq_serv_set_num_threads(threads);
  spin_briefly();
  problem usual(which), prepared(which);
  // The preparation is timed once, outside the loop, and reported as its own counter.
  const auto start = std::chrono::steady_clock::now();
  prepared.prepare();
  const double preparation = seconds(std::chrono::steady_clock::now() - start).count();
  // Has to run before `level_loop`, which would otherwise find no levels and solve nothing.
  usual.find_levels();
  reference_process reference([&] {
    setenv("OMP_NUM_THREADS", std::to_string(threads).c_str(), 1);  // for its own OpenMP runtime
    // Shared, so that the returned callable keeps the library object alive for its later turns.
    auto library = std::make_shared<librsb>(usual.a, librsb::lower_triangular);
    return [&, library] {
      const int ld = static_cast<int>(usual.a.rows);
      library->solve(1, false, usual.x.data(), ld, usual.y.data(), ld);
    };
  });
  std::vector<double> taken[5];
  for (auto _ : state) {
    taken[0].push_back(burst([&] { prepared.solve(); }));
    taken[1].push_back(burst([&] { usual.solve(); }));
    taken[2].push_back(burst([&] { usual.row_loop(); }));
    taken[3].push_back(burst([&] { usual.level_loop(threads); }));
    settle();
    taken[4].push_back(reference.turn());
    state.SetIterationTime(taken[0].back());
  }
  state.SetLabel(matrices[which].name);
  state.counters["prepared_ms"] = median(taken[0]) * 1e3;
  state.counters["usual_ms"] = median(taken[1]) * 1e3;
  state.counters["row_loop_ms"] = median(taken[2]) * 1e3;
  state.counters["level_loop_ms"] = median(taken[3]) * 1e3;
  state.counters["librsb_ms"] = median(taken[4]) * 1e3;
  state.counters["optimize_ms"] = preparation * 1e3;
}
BENCHMARK(solve)->ArgsProduct({{0, 1, 2, 3}, {1, 2, 4, 8}})->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
