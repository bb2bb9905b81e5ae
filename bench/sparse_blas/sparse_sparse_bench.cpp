// Sum and product of sparse matrices, and a transposed product into a dense one, beside GraphBLAS. A grid of points and a
// matrix with rows of very different lengths.

#include "sparse_blas/sparse_sparse/routines.hpp"

#include <memory>

#include "support/graphblas.hpp"
#include "support/sparse_matrices.hpp"

namespace nuq::bench {
namespace {

using integer = std::int64_t;

// Matrices as the classic routines here take them, with indices and offsets from 1; `copy_to`
// takes the one off again for GraphBLAS.
struct one_based {
  explicit one_based(const sparse_rows<integer>& from, integer some_columns)
      : rows(from.rows), columns(some_columns), values(from.values) {
    // The remainder folds wide matrices into few columns: with 64 of them, column 130 becomes 130
    // % 64 + 1 = 3. A folded row may hold a column twice or out of order. With as many columns as
    // rows nothing moves.
    for (const integer i : from.indices) indices.push_back(i % some_columns + 1);
    for (const integer i : from.starts) starts.push_back(i + 1);
  }
  graphblas::matrix copy_to(graphblas& library) const {
    std::vector<graphblas::index> i, j;
    // Growing the list to the row's end fills just the new places with the row's number. Starts of
    // 1, 3, 4 give rows 0, 0, 1, and an empty row adds nothing.
    for (integer row = 0; row < rows; ++row) i.resize(starts[row + 1] - 1, row);
    for (const integer column : indices) j.push_back(column - 1);
    return library.build(rows, columns, i, j, values);
  }
  integer rows, columns;
  std::vector<integer> starts, indices;
  std::vector<double> values;
};

// The values index `names` and arrive as the first benchmark argument, so the order of both must
// agree.
enum kind { product, sum, dense };
constexpr const char* names[] = {"A A", "A + A", "transposed A, 64 dense columns"};

void run(benchmark::State& state) {
  const auto what = static_cast<kind>(state.range(0));
  const auto rows = state.range(1) ? skewed<integer>(60000) : grid<integer>(48);
  one_based a(rows, rows.rows), b(rows, what == dense ? 64 : rows.rows);
  const integer n = a.rows, one = 1, two = 2, sort = 7, none = 0;
  const double beta = 1;
  integer status = 0;
  std::vector<integer> starts(n + 1), columns;  // kept for the next call, as the reference keeps its memory
  std::vector<double> values;
  std::vector<double> full(what == dense ? n * 64 : 0);
  // The parameters hide the vectors of the same names, so that the counting pass can hand over
  // null; `starts` is shared by both passes.
  const auto call = [&](const integer& request, double* values, integer* columns) {
    if (what == sum)
      nuq_spblas_nuq_dcsradd("N", &request, &sort, &n, &n, a.values.data(), a.indices.data(), a.starts.data(), &beta,
                             b.values.data(), b.indices.data(), b.starts.data(), values, columns, starts.data(), &none,
                             &status);
    else
      nuq_spblas_nuq_dcsrmultcsr("N", &request, &sort, &n, &n, &n, a.values.data(), a.indices.data(), a.starts.data(),
                                 b.values.data(), b.indices.data(), b.starts.data(), values, columns, starts.data(), &none,
                                 &status);
  };
  const auto ours = [&] {
    // The result has n rows and 64 columns, stored by columns with leading dimension n, so `full`
    // has a fixed size and one call is enough.
    if (what == dense)
      return nuq_spblas_nuq_dcsrmultd("T", &n, &n, &b.columns, a.values.data(), a.indices.data(), a.starts.data(),
                                      b.values.data(), b.indices.data(), b.starts.data(), full.data(), &n);
    // The first request only fills `starts`, from which the room for the entries follows; the
    // second writes columns and values there. They can't be swapped.
    call(one, nullptr, nullptr);
    // Offsets count from 1, so the last one is the number of entries plus one.
    const integer entries = starts[n] - 1;
    // The vectors grow but don't shrink, so after the first call of a run they need no new memory.
    values.resize(std::max<std::size_t>(values.size(), entries));
    columns.resize(values.size());
    call(two, values.data(), columns.data());
  };
  const std::string label = std::string(names[what]) + (state.range(1) ? ", skewed" : ", grid");
  beside_graphblas(state, label.c_str(), ours, [&] {
    const auto library = std::make_shared<graphblas>();
    const graphblas::matrix left = a.copy_to(*library), right = b.copy_to(*library);
    // `a` and `b` are held by reference for their sizes and must outlive this function; the
    // library and both operands are captured by value.
    return [=, &a, &b] {
      // Each turn makes its own result and frees it, so results don't pile up over the iterations.
      const graphblas::matrix c = library->make_empty(a.rows, b.columns);
      if (what == sum)
        library->add(c, left, right);
      else
        library->multiply(c, left, right, what == dense);
      library->free(c);
    };
  });
}
BENCHMARK(run)->ArgsProduct({{product, sum, dense}, {0, 1}})->UseManualTime()->Iterations(7)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
