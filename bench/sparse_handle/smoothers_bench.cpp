// Steps of smoothers after `optimize`, with 1 to 8 threads. Beside a Gauss-Seidel step: two plain sweeps over the rows, on one
// thread, and a product after the step in place of the step with product. Beside a step over blocks: the unprepared one.

#include <nuq/sparse.h>

#include "support/sparse_matrices.hpp"
#include "support/turns.hpp"

namespace nuq::bench {
namespace {

using rows = sparse_rows<std::int32_t>;

// A square of points, each with an entry for itself and its four neighbours.
rows square(int side) {
  const int n = side * side;
  rows a{n, n, {0}, {}, {}};
  for (int i = 0; i < n; ++i) {
    for (const int j : {i - side, i - 1, i, i + 1, i + side})
      if (j >= 0 && j < n && (j / side == i / side || j % side == i % side)) {
        a.indices.push_back(j);
        a.values.push_back(i == j ? 4 : -1);
      }
    a.starts.push_back(static_cast<int>(a.indices.size()));
  }
  return a;
}

// The first benchmark argument is an index into this table, for the matrix as well as for its
// label.
const struct {
  const char* name;
  rows (*make)();
} matrices[] = {{"27-point grid", [] { return grid(); }}, {"5-point square", [] { return square(1000); }}};

// Owns one sparse handle made over the caller's vectors. Declare it after them, so that it is
// destroyed before they are.
class handle {
 public:
  explicit handle(rows& a) {
    nuq_sparse_d_create_csr_i4(&handle_, 0, order(a), order(a), a.starts.data(), a.starts.data() + 1, a.indices.data(),
                               a.values.data());
  }
  // Each entry stands for a block of 4 rows.
  handle(rows& a, std::vector<double>& blocks) {
    // The order counts blocks, not scalars. Each entry p owns 16 values, and row r, column c of
    // its block is at 16 p + 4 r + c.
    nuq_sparse_d_create_bsr_i4(&handle_, 0, NUQ_SPARSE_ROW_MAJOR, order(a), order(a), 4, a.starts.data(), a.starts.data() + 1,
                               a.indices.data(), blocks.data());
  }
  ~handle() { nuq_sparse_destroy_i4(handle_); }
  handle(const handle&) = delete;
  handle& operator=(const handle&) = delete;
  operator nuq_sparse_matrix_i4*() const { return handle_; }

 private:
  static int order(const rows& a) { return static_cast<int>(a.rows); }
  nuq_sparse_matrix_i4* handle_ = nullptr;
};

// Updates x in place, so each row already sees the new values of the rows before it in the sweep.
// From x = 0 and b = 1 on the 5-point square, x[0] becomes 1 / 4 and x[1] becomes (1 + 0.25) / 4 =
// 0.3125.
void plain_sweeps(const rows& a, const std::vector<double>& b, std::vector<double>& x) {
  const auto update = [&](std::int64_t i) {
    // A row without a stored diagonal is divided by 1 rather than by 0.
    double rest = b[i], diagonal = 1;
    for (int p = a.starts[i]; p < a.starts[i + 1]; ++p)
      if (a.indices[p] == i)
        diagonal = a.values[p];
      else
        rest -= a.values[p] * x[a.indices[p]];
    x[i] = rest / diagonal;
  };
  for (std::int64_t i = 0; i < a.rows; ++i) update(i);
  for (std::int64_t i = a.rows - 1; i >= 0; --i) update(i);
}

void gauss_seidel(benchmark::State& state) {
  rows a = matrices[state.range(0)].make();
  nuq_serv_set_num_threads(static_cast<int>(state.range(1)));
  spin_briefly();
  const handle matrix(a);
  const nuq_sparse_descriptor of{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT},
      general{NUQ_SPARSE_GENERAL, 0, 0};
  // The hints come before `optimize`, which can prepare only for uses it has been told of.
  nuq_sparse_set_symgs_hint_i4(matrix, NUQ_SPARSE_AS_IS, of, 1000);
  nuq_sparse_set_mv_hint_i4(matrix, NUQ_SPARSE_AS_IS, general, 1000);
  nuq_sparse_optimize_i4(matrix);
  std::vector<double> b(a.rows, 1), x(a.rows), y(a.rows);
  const auto step = [&] { nuq_sparse_d_symgs_i4(NUQ_SPARSE_AS_IS, matrix, of, 1, b.data(), x.data()); };

  // In order: the step, the step with product, the step followed by a separate product, and the
  // plain sweeps. They share x, which carries on from one call to the next.
  std::vector<double> taken[4];
  for (auto _ : state) {
    taken[0].push_back(burst(step));
    taken[1].push_back(burst([&] { nuq_sparse_d_symgs_mv_i4(NUQ_SPARSE_AS_IS, matrix, of, 1, b.data(), x.data(), y.data()); }));
    taken[2].push_back(burst([&] {
      step();
      // The product takes `general`, as the whole matrix is stored, while the step describes it as
      // symmetric through its lower triangle.
      nuq_sparse_d_mv_i4(NUQ_SPARSE_AS_IS, 1, matrix, general, x.data(), 0, y.data());
    }));
    taken[3].push_back(burst([&] { plain_sweeps(a, b, x); }));
    state.SetIterationTime(taken[0].back());
  }
  state.SetLabel(matrices[state.range(0)].name);
  state.counters["ms"] = median(taken[0]) * 1e3;
  state.counters["with_product_ms"] = median(taken[1]) * 1e3;
  state.counters["then_product_ms"] = median(taken[2]) * 1e3;
  state.counters["plain_ms"] = median(taken[3]) * 1e3;
}

void blocks(benchmark::State& state) {
  rows a = state.range(0) ? square(300) : grid(32);
  nuq_serv_set_num_threads(static_cast<int>(state.range(1)));
  spin_briefly();
  std::vector<double> values(a.entries() * 16, -0.25), none(a.rows * 16), inverses(a.rows * 16), b(a.rows * 4, 1),
      x(a.rows * 4);
  // The diagonal of a 4 by 4 block lies at 0, 5, 10 and 15, so each block becomes the identity
  // divided by 64.
  for (std::int64_t i = 0; i < a.rows; ++i)
    for (int k = 0; k < 4; ++k) inverses[16 * i + 5 * k] = 1.0 / 64;
  // Both handles stand over the same arrays and only one is hinted and optimized, so the
  // preparation is the one difference between them.
  const handle usual(a, values), prepared(a, values);
  const nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0};
  nuq_sparse_set_lu_smoother_hint_i4(prepared, NUQ_SPARSE_AS_IS, general, 1000);
  nuq_sparse_optimize_i4(prepared);
  const auto step = [&](const handle& matrix) {
    return burst([&] {
      nuq_sparse_d_lu_smoother_i4(NUQ_SPARSE_AS_IS, matrix, general, none.data(), inverses.data(), x.data(), b.data());
    });
  };
  std::vector<double> taken[2];
  for (auto _ : state) {
    taken[0].push_back(step(prepared));
    taken[1].push_back(step(usual));
    state.SetIterationTime(taken[0].back());
  }
  state.SetLabel(state.range(0) ? "5-point square" : "27-point grid");
  state.counters["ms"] = median(taken[0]) * 1e3;
  state.counters["unprepared_ms"] = median(taken[1]) * 1e3;
}

void in_teams(benchmark::internal::Benchmark* benchmark) {
  // Two matrices by four thread counts make 8 runs, with a fixed number of iterations timed by
  // SetIterationTime.
  benchmark->ArgsProduct({{0, 1}, {1, 2, 4, 8}})->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);
}
BENCHMARK(gauss_seidel)->Apply(in_teams);
BENCHMARK(blocks)->Apply(in_teams);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
