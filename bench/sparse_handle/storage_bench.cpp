// Changes of storage, on as many threads as OMP_NUM_THREADS says; GraphBLAS beside those that it has. Run with 1 and with 8.

#include <nuq/sparse.h>

#include "sparse_handle/records.hpp"
#include "sparse_handle/storage/services.hpp"
#include "support/graphblas.hpp"
#include "support/sparse_matrices.hpp"

namespace nuq::bench {
namespace {

using rows = sparse_rows<std::int32_t>;
// Any number but 0 selects the skewed matrix; `name` follows the same rule, so the label fits the
// matrix.
rows make(int which) { return which == 0 ? grid() : skewed(); }
const char* name(int which) { return which == 0 ? "grid" : "skewed"; }

// The handle is made over the vectors of `a`: the caller keeps them alive and in place while using
// it, and destroys the handle afterwards.
nuq_sparse_matrix_i4* handle_over(rows& a) {
  nuq_sparse_matrix_i4* handle;
  nuq_sparse_d_create_csr_i4(&handle, 0, static_cast<int>(a.rows), static_cast<int>(a.columns), a.starts.data(),
                             a.starts.data() + 1, a.indices.data(), a.values.data());
  return handle;
}

// Three parallel arrays, one place per entry. The indices are as wide as GraphBLAS takes them.
struct coordinates {
  std::vector<graphblas::index> i, j;
  std::vector<double> x;
};
// Shuffles a list of positions rather than the three arrays, so that row, column and value of an
// entry stay together. The seed is fixed, which repeats the same order in every run.
coordinates coordinates_of(const rows& a, bool shuffled) {
  std::vector<std::int64_t> order(a.entries());
  for (std::int64_t p = 0; p < a.entries(); ++p) order[p] = p;
  if (shuffled) std::shuffle(order.begin(), order.end(), std::mt19937(1));
  std::vector<std::int32_t> row_of(a.entries());
  // Writes the row number over the range of each row: starts {0, 1, 3} give {0, 1, 1}.
  for (std::int64_t i = 0; i < a.rows; ++i) std::fill(&row_of[a.starts[i]], row_of.data() + a.starts[i + 1], i);
  coordinates result;
  for (const std::int64_t p : order) {
    result.i.push_back(row_of[p]);
    result.j.push_back(a.indices[p]);
    result.x.push_back(a.values[p]);
  }
  return result;
}

void transposition(benchmark::State& state) {
  rows a = make(static_cast<int>(state.range(0)));
  nuq_sparse_matrix_i4* const handle = handle_over(a);
  const auto ours = [&] {
    // Drops the transpose held by the handle, so that each timed call has to build it anew.
    typed<double>(handle)->transposed[0].reset();
    nuq_sparse_transposeMatrix_i4(handle, NUQ_SPARSE_TRANSPOSED);
  };
  beside_graphblas(state, name(static_cast<int>(state.range(0))), ours, [&] {
    auto library = std::make_shared<graphblas>();
    const coordinates c = coordinates_of(a, false);
    // `result` is made once and overwritten by each turn, unlike the conversion below, which
    // builds and frees a matrix every time.
    const auto matrix = library->build(a.rows, a.columns, c.i, c.j, c.x), result = library->make_empty(a.columns, a.rows);
    return [=] { library->transpose(result, matrix); };
  });
  nuq_sparse_destroy_i4(handle);
}
BENCHMARK(transposition)->Arg(0)->Arg(1)->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);

void coordinates_to_rows(benchmark::State& state) {
  const rows a = make(static_cast<int>(state.range(0)));
  const coordinates c = coordinates_of(a, true);
  // The handle takes 32-bit indices, so the wide ones are copied back. These vectors must outlive
  // the handle.
  std::vector<int> i(c.i.begin(), c.i.end()), j(c.j.begin(), c.j.end());
  std::vector<double> x = c.x;
  nuq_sparse_matrix_i4* handle;
  nuq_sparse_d_create_coo_i4(&handle, 0, static_cast<int>(a.rows), static_cast<int>(a.columns), static_cast<int>(a.entries()),
                             i.data(), j.data(), x.data());
  const auto ours = [&] {
    // Creation and destruction are both inside the timed call, matching the build and free on the
    // GraphBLAS side.
    nuq_sparse_matrix_i4* created;
    nuq_sparse_convert_csr_i4(handle, NUQ_SPARSE_AS_IS, &created);
    nuq_sparse_destroy_i4(created);
  };
  beside_graphblas(state, name(static_cast<int>(state.range(0))), ours, [&] {
    auto library = std::make_shared<graphblas>();
    return [=, rows = a.rows, columns = a.columns] { library->free(library->build(rows, columns, c.i, c.j, c.x)); };
  });
  nuq_sparse_destroy_i4(handle);
}
BENCHMARK(coordinates_to_rows)->Arg(0)->Arg(1)->UseManualTime()->Iterations(2)->Unit(benchmark::kMillisecond);

// Milliseconds of one call, which `prepare` makes possible again.
template <class Prepare, class Call>
void alone(benchmark::State& state, const Prepare& prepare, const Call& call) {
  std::vector<double> taken;
  for (auto _ : state) {
    // Runs before the clock starts, so restoring the input is not counted.
    prepare();
    const auto start = std::chrono::steady_clock::now();
    call();
    taken.push_back(seconds(std::chrono::steady_clock::now() - start).count());
    state.SetIterationTime(taken.back());
  }
  state.counters["ms"] = median(taken) * 1e3;
  state.counters["threads"] = nuq_serv_get_max_threads();
}

void order_of_lines(benchmark::State& state) {
  // Case 2 is a single row, where the work cannot be shared out by rows. Its starts are given at
  // once, and the entries follow below, as this is the case that leaves `indices` empty.
  rows a = state.range(0) == 2 ? rows{1, 1000000, {0, 1000000}, {}, {}} : make(static_cast<int>(state.range(0)));
  if (a.indices.empty())
    for (int i = 0; i < 1000000; ++i) a.indices.push_back(i), a.values.push_back(i);
  // Each row is shuffled within its own range and seeded with its own number, so the disorder is
  // the same in every run.
  for (std::int64_t i = 0; i < a.rows; ++i)
    std::shuffle(a.indices.begin() + a.starts[i], a.indices.begin() + a.starts[i + 1], std::mt19937(static_cast<unsigned>(i)));
  const std::vector<int> shuffled = a.indices;
  nuq_sparse_matrix_i4* const handle = handle_over(a);
  // Ordering leaves the indices sorted, so the shuffled ones are put back before each call. This
  // counts on the handle working on `a.indices` itself, and copying into the existing storage
  // keeps its address.
  alone(state, [&] { std::copy(shuffled.begin(), shuffled.end(), a.indices.begin()); }, [&] { nuq_sparse_order_i4(handle); });
  state.SetLabel(state.range(0) == 2 ? "one row of a million" : name(static_cast<int>(state.range(0))));
  nuq_sparse_destroy_i4(handle);
}
BENCHMARK(order_of_lines)->DenseRange(0, 2)->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);

void rows_to_blocks(benchmark::State& state) {
  rows a = make(static_cast<int>(state.range(0)));
  // Holds the latest result across iterations. The preparation destroys the previous one outside
  // the clock, so only the conversion is timed, and the last one is destroyed after the loop.
  nuq_sparse_matrix_i4 *const handle = handle_over(a), *created = nullptr;
  alone(
      state,
      [&] {
        nuq_sparse_destroy_i4(created);
        created = nullptr;
      },
      [&] { nuq_sparse_convert_bsr_i4(handle, 4, NUQ_SPARSE_ROW_MAJOR, NUQ_SPARSE_AS_IS, &created); });
  state.SetLabel(name(static_cast<int>(state.range(0))));
  nuq_sparse_destroy_i4(created);
  nuq_sparse_destroy_i4(handle);
}
BENCHMARK(rows_to_blocks)->Arg(0)->Arg(1)->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
