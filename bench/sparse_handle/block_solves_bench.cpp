// Triangular solves with matrices of blocks, before and after `optimize`; a plain loop over the blocks and librsb, which has
// the triangle in its own format, beside them. Run with OMP_NUM_THREADS=1 and with all cores.

#include <nuq/sparse.h>

#include <memory>

#include "support/librsb.hpp"
#include "support/sparse_matrices.hpp"

namespace nuq::bench {
namespace {

constexpr nuq_sparse_descriptor lower{NUQ_SPARSE_BLOCK_TRIANGULAR, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT};

// The grid's lower triangle, each entry a block of `order` rows; by columns if indices count from 1.
struct problem {
  // One flag sets two things: blocks by columns go with indices from 1, blocks by rows with
  // indices from 0. `n` is computed from `a` and `order`, which must therefore be declared before
  // it.
  problem(int order, bool by_columns) : order(order), base(by_columns), a(grid(32)), n(a.rows * order), x(n, 1), y(n) {
    std::vector<int> starts{0}, indices;
    for (std::int64_t row = 0; row < a.rows; ++row) {
      // Relies on ascending columns. It also leaves the diagonal block last in each row, which
      // `plain_loop` needs.
      for (int p = a.starts[row]; p < a.starts[row + 1] && a.indices[p] <= row; ++p) indices.push_back(a.indices[p]);
      starts.push_back(static_cast<int>(indices.size()));
    }
    // `a` keeps the triangle's structure with indices from 0 for the loops below. Its values are
    // not cut to match, so numbers must be read from `blocks`.
    a.starts = starts, a.indices = indices;
    blocks.resize(indices.size() * order * order);
    // Every (order + 1)th element of a block is on its diagonal: 0 and 3 for order 2, where they
    // become 54 in diagonal blocks. All others are -0.5. Each block is symmetric, so the same
    // numbers serve both layouts.
    for (std::int64_t row = 0, at = 0; row < a.rows; ++row)
      for (int p = starts[row]; p < starts[row + 1]; ++p)
        for (int i = 0; i < order * order; ++i) blocks[at++] = indices[p] == row && i % (order + 1) == 0 ? 27 * order : -0.5;
    // The shift comes after the blocks are filled, since the test for a diagonal block compares
    // indices with rows counted from 0.
    for (int& start : starts) start += base;
    for (int& index : indices) index += base;
    // Members rather than locals, so that the arrays whose addresses go into the handle last as
    // long as it does.
    based_starts = starts, based_indices = indices;
    const int layout = by_columns ? NUQ_SPARSE_COLUMN_MAJOR : NUQ_SPARSE_ROW_MAJOR, rows = static_cast<int>(a.rows);
    nuq_sparse_d_create_bsr_i4(&handle, base, layout, rows, rows, order, based_starts.data(), based_starts.data() + 1,
                               based_indices.data(), blocks.data());
  }
  ~problem() { nuq_sparse_destroy_i4(handle); }
  // The destructor destroys the handle, so a copy would destroy it a second time.
  problem(const problem&) = delete;
  problem& operator=(const problem&) = delete;

  void solve() { nuq_sparse_d_trsv_i4(NUQ_SPARSE_AS_IS, 1, handle, lower, x.data(), y.data()); }
  void prepare() {
    // The hint announces the kind of solve and about 1000 calls of it; it has to come before
    // `optimize`, which acts on the hints it finds. Operation and descriptor match those in
    // `solve`.
    nuq_sparse_set_sv_hint_i4(handle, NUQ_SPARSE_AS_IS, lower, 1000);
    nuq_sparse_optimize_i4(handle);
  }

  // With reciprocals in place of factored blocks.
  void plain_loop() {
    // Forward substitution: a row subtracts what the rows above it contribute, so rows must run
    // upwards and their parts of `y` be finished.
    for (std::int64_t row = 0; row < a.rows; ++row)
      for (int i = 0; i < order; ++i) {
        double rest = x[row * order + i];
        // The last block of a row is the diagonal one and is left out of the subtraction.
        const int last = a.starts[row + 1] - 1;
        for (int p = a.starts[row]; p < last; ++p)
          for (int j = 0; j < order; ++j)
            rest -= blocks[(std::int64_t{p} * order + i) * order + j] * y[std::int64_t{a.indices[p]} * order + j];
        y[row * order + i] = rest * (1.0 / 27);
      }
  }

  // Every element as an entry of its own.
  sparse_rows<std::int32_t> elements() const {
    // Walks the element rows inside each block row, so offsets get an entry for each of the `n`
    // rows and columns stay in ascending order. Blocks left of the diagonal are taken whole, the
    // diagonal block up to its own diagonal. With order 2 and blocks in columns 0 and 1, element
    // row 2 gets columns 0, 1, 2 and row 3 gets 0, 1, 2, 3.
    sparse_rows<std::int32_t> e{n, n, {0}, {}, {}};
    for (std::int64_t row = 0; row < a.rows; ++row)
      for (int i = 0; i < order; ++i) {
        for (int p = a.starts[row]; p < a.starts[row + 1]; ++p)
          for (int j = 0; j < order; ++j)
            if (a.indices[p] < row || j <= i) {
              e.indices.push_back(a.indices[p] * order + j);
              e.values.push_back(blocks[(std::int64_t{p} * order + i) * order + j]);
            }
        e.starts.push_back(static_cast<int>(e.indices.size()));
      }
    return e;
  }

  const int order, base;
  sparse_rows<std::int32_t> a;
  const std::int64_t n;
  std::vector<double> x, y, blocks;
  std::vector<int> based_starts, based_indices;
  nuq_sparse_matrix_i4* handle = nullptr;
};

void solve(benchmark::State& state) {
  spin_briefly();
  // Two equal problems, of which only one is prepared, so both states can be timed in the same
  // iteration. The base, 0 or 1, doubles as the layout flag.
  problem usual(static_cast<int>(state.range(0)), state.range(1)), prepared(usual.order, usual.base);
  // The function refers to `usual`, which is declared earlier and so destroyed later.
  reference_process reference([&] {
    auto library = std::make_shared<librsb>(usual.elements(), librsb::lower_triangular);
    return [&, library] {
      const int ld = static_cast<int>(usual.n);
      library->solve(1, false, usual.x.data(), ld, usual.y.data(), ld);
    };
  });
  // Preparation runs once and is reported by itself, not as part of a solve.
  const auto start = std::chrono::steady_clock::now();
  prepared.prepare();
  const double preparation = seconds(std::chrono::steady_clock::now() - start).count();

  // In order: prepared, unprepared, plain loop, librsb. Taking turns within an iteration spreads
  // slow drifts of the machine over all four.
  std::vector<double> taken[4];
  for (auto _ : state) {
    taken[0].push_back(burst([&] { prepared.solve(); }));
    taken[1].push_back(burst([&] { usual.solve(); }));
    taken[2].push_back(burst([&] { usual.plain_loop(); }));
    settle();
    taken[3].push_back(reference.turn());
    // The benchmark's own time is that of the prepared solve; the others show only as counters,
    // medians turned from seconds into milliseconds.
    state.SetIterationTime(taken[0].back());
  }
  state.SetLabel("blocks of " + std::to_string(usual.order) + (usual.base ? " by columns" : " by rows"));
  state.counters["prepared_ms"] = median(taken[0]) * 1e3;
  state.counters["usual_ms"] = median(taken[1]) * 1e3;
  state.counters["plain_loop_ms"] = median(taken[2]) * 1e3;
  state.counters["librsb_ms"] = median(taken[3]) * 1e3;
  state.counters["optimize_ms"] = preparation * 1e3;
  state.counters["threads"] = nuq_serv_get_max_threads();
}
// Nothing is prepared for several vectors but block diagonals.
void solve_vectors(benchmark::State& state) {
  spin_briefly();
  const int order = static_cast<int>(state.range(0)), columns = 16;
  // The vectors follow the layout of the blocks: argument 0 means both by rows, 1 both by columns.
  const bool by_rows = !state.range(1);
  problem p(order, !by_rows);
  std::vector<double> x(p.n * columns, 1), y(p.n * columns);
  const int layout = by_rows ? NUQ_SPARSE_ROW_MAJOR : NUQ_SPARSE_COLUMN_MAJOR;
  // By rows, neighbouring rows are 16 values apart; by columns, neighbouring vectors are `n`
  // apart.
  const int ld = by_rows ? columns : static_cast<int>(p.n);
  reference_process reference([&] {
    auto library = std::make_shared<librsb>(p.elements(), librsb::lower_triangular);
    return [&, library] { library->solve(columns, by_rows, x.data(), ld, y.data(), ld); };
  });
  std::vector<double> taken[2];
  for (auto _ : state) {
    taken[0].push_back(burst(
        [&] { nuq_sparse_d_trsm_i4(NUQ_SPARSE_AS_IS, 1, p.handle, lower, layout, x.data(), columns, ld, y.data(), ld); }));
    settle();
    taken[1].push_back(reference.turn());
    state.SetIterationTime(taken[0].back());
  }
  state.SetLabel("blocks of " + std::to_string(order) + (by_rows ? " by rows" : " by columns") + ", 16 vectors");
  state.counters["ms"] = median(taken[0]) * 1e3;
  state.counters["librsb_ms"] = median(taken[1]) * 1e3;
  state.counters["threads"] = nuq_serv_get_max_threads();
}
BENCHMARK(solve_vectors)->ArgsProduct({{2, 4}, {0, 1}})->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);

BENCHMARK(solve)->ArgsProduct({{2, 4, 6}, {0, 1}})->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
