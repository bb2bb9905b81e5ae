// Products behind handles, before and after `optimize`; the classic driver and librsb, in its own format, beside them. Run with
// OMP_NUM_THREADS=1 and with all cores.

#include <nuq/sparse.h>

#include <memory>

#include "sparse_blas/drivers.hpp"
#include "support/librsb.hpp"
#include "support/sparse_matrices.hpp"

namespace nuq::bench {
namespace {

using rows = sparse_rows<std::int32_t>;

// Rows of so many entries at random columns, or three around the diagonal.
rows with_rows(std::int64_t n, bool tridiagonal) {
  // The fixed seed makes every call return the same matrix, so the separately built problems
  // compare equal work.
  std::mt19937_64 engine(1);
  rows a{n, n, {0}, {}, {}};
  for (std::int64_t i = 0; i < n; ++i) {
    // The first and last rows have two entries, so n rows hold 3n - 2. The random rows hold 2 to
    // 37 entries, and a column may be drawn twice in a row.
    if (tridiagonal)
      for (std::int64_t j = std::max<std::int64_t>(i - 1, 0); j <= std::min(i + 1, n - 1); ++j)
        a.indices.push_back(static_cast<int>(j));
    else
      for (std::uint64_t left = 2 + engine() % 36; left > 0; --left) a.indices.push_back(static_cast<int>(engine() % n));
    // Sorts the new row alone: until the next line runs, the last offset is still where this row
    // begins.
    std::sort(a.indices.begin() + a.starts.back(), a.indices.end());
    a.starts.push_back(static_cast<int>(a.indices.size()));
  }
  a.values.assign(a.indices.size(), 0.5);
  return a;
}

// What librsb wants of a symmetric matrix.
rows lower_triangle(const rows& a) {
  // Tests every entry instead of stopping at the diagonal, so it doesn't depend on sorted columns.
  rows lower{a.rows, a.columns, {0}, {}, {}};
  for (std::int64_t i = 0; i < a.rows; ++i) {
    for (int p = a.starts[i]; p < a.starts[i + 1]; ++p)
      if (a.indices[p] <= i) lower.indices.push_back(a.indices[p]), lower.values.push_back(a.values[p]);
    lower.starts.push_back(static_cast<int>(lower.indices.size()));
  }
  return lower;
}

// The first benchmark argument is an index into this table.
const struct {
  const char* name;
  rows (*make)();
} matrices[] = {{"grid", [] { return grid(); }},
                {"skewed", [] { return skewed(); }},
                {"tridiagonal", [] { return with_rows(1000000, true); }},
                {"random", [] { return with_rows(300000, false); }}};

// The second benchmark argument is cast to this type and also indexes `forms`, so the two lists
// must keep the same order.
enum class form { vector, dot, by_rows, by_columns, transposed, symmetric };
const char* const forms[] = {"vector",
                             "with dot product",
                             "16 columns by rows",
                             "16 columns by columns",
                             "transposed vector",
                             "vector, symmetric by its lower triangle"};

struct problem {
  // `n` asks `is_dense`, which reads `how`, and the operands need `a` and `n`. Members are set in
  // the order of their declaration, so moving one below would read it too early.
  explicit problem(int which, form wanted)
      : of{wanted == form::symmetric ? NUQ_SPARSE_SYMMETRIC : NUQ_SPARSE_GENERAL, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT},
        a(wanted == form::symmetric ? lower_triangle(matrices[which].make()) : matrices[which].make()),
        how(wanted),
        n(is_dense() ? 16 : 1),
        b(a.rows * n, 0.5),
        c(a.rows * n, 0.25) {
    // The handle gets the addresses of the arrays in `a`, which is a member and is still there
    // when the destructor's body destroys the handle.
    nuq_sparse_d_create_csr_i4(&handle, 0, order(), order(), a.starts.data(), a.starts.data() + 1, a.indices.data(),
                               a.values.data());
  }
  ~problem() { nuq_sparse_destroy_i4(handle); }
  problem(const problem&) = delete;
  problem& operator=(const problem&) = delete;

  bool is_dense() const { return how == form::by_rows || how == form::by_columns; }
  int order() const { return static_cast<int>(a.rows); }
  // 16 by rows, where a row of the operand holds all its columns; otherwise the order, also for
  // single vectors.
  int ld() const { return how == form::by_rows ? n : order(); }
  int operation() const { return how == form::transposed ? NUQ_SPARSE_TRANSPOSED : NUQ_SPARSE_AS_IS; }
  int layout() const { return how == form::by_rows ? NUQ_SPARSE_ROW_MAJOR : NUQ_SPARSE_COLUMN_MAJOR; }

  // Beta is 0 throughout, so a call doesn't build on the result before it and can be repeated at
  // will.
  void multiply() {
    if (is_dense())
      nuq_sparse_d_mm_i4(operation(), 1, handle, of, layout(), b.data(), n, ld(), 0, c.data(), ld());
    else if (how == form::dot)
      nuq_sparse_d_dotmv_i4(operation(), 1, handle, of, b.data(), 0, c.data(), &dot);
    else
      nuq_sparse_d_mv_i4(operation(), 1, handle, of, b.data(), 0, c.data());
  }
  // The hint has to describe the very call that `multiply` will make, with the same operation,
  // descriptor, layout and number of columns, and has to be set before `optimize`.
  void prepare() {
    if (is_dense())
      nuq_sparse_set_mm_hint_i4(handle, operation(), of, layout(), n, 1000);
    else
      (how == form::dot ? nuq_sparse_set_dotmv_hint_i4 : nuq_sparse_set_mv_hint_i4)(handle, operation(), of, 1000);
    nuq_sparse_optimize_i4(handle);
  }
  // The same product on the same arrays without a handle. Row ends are the starts shifted by one,
  // and the symmetric driver gets only the lower triangle, as the handle does.
  void classic() {
    const int m = order(), columns = n, stride = ld();
    const double one = 1, zero = 0;
    const double* const values = a.values.data();
    const int *const indices = a.indices.data(), *const starts = a.starts.data();
    if (how == form::by_rows)
      nuq_spblas_lp64_dcsr0ng__c__mmout_omp(&m, &columns, &m, &one, values, indices, starts, starts + 1, b.data(), &stride,
                                            c.data(), &stride, &zero);
    else if (how == form::by_columns)
      nuq_spblas_lp64_dcsr0ng__f__mmout_omp(&m, &columns, &m, &one, values, indices, starts, starts + 1, b.data(), &stride,
                                            c.data(), &stride, &zero);
    else
      (how == form::transposed  ? nuq_spblas_lp64_dcsr0tg__c__mvout_omp
       : how == form::symmetric ? nuq_spblas_lp64_dcsr0nslnc__mvout_omp
                                : nuq_spblas_lp64_dcsr0ng__c__mvout_omp)(&m, &m, &one, values, indices, starts, starts + 1,
                                                                         b.data(), c.data(), &zero);
  }

  const nuq_sparse_descriptor of;
  rows a;
  const form how;
  const int n;
  std::vector<double> b, c;
  double dot = 0;
  nuq_sparse_matrix_i4* handle = nullptr;
};

void product(benchmark::State& state) {
  const int which = static_cast<int>(state.range(0));
  const form how = static_cast<form>(state.range(1));
  spin_briefly();
  // Only the second is prepared; the first stays as created, so that both can be timed side by
  // side.
  problem usual(which, how), prepared(which, how);
  // A first product before the clock starts, so that one-time costs of a first call don't count as
  // preparation.
  usual.multiply();
  const auto start = std::chrono::steady_clock::now();
  prepared.prepare();
  const double preparation = seconds(std::chrono::steady_clock::now() - start).count();
  // Refers to `usual` for the operands, which must outlive it; the matrix is converted when the
  // library is made, outside the timed turns.
  reference_process reference([&] {
    auto library = std::make_shared<librsb>(usual.a, how == form::symmetric ? librsb::lower_symmetric : librsb::general);
    return [&, library] {
      library->multiply(how == form::transposed, usual.n, how == form::by_rows, usual.b.data(), usual.ld(), usual.c.data(),
                        usual.ld());
    };
  });
  regain_pages([&] { usual.multiply(), prepared.multiply(); });

  // In order: unprepared, prepared, classic driver, librsb.
  std::vector<double> taken[4];
  for (auto _ : state) {
    taken[0].push_back(burst([&] { usual.multiply(); }));
    taken[1].push_back(burst([&] { prepared.multiply(); }));
    taken[2].push_back(burst([&] { usual.classic(); }));
    settle();
    taken[3].push_back(reference.turn());
    // Here the benchmark's own time is that of the unprepared product; the prepared one shows as a
    // counter.
    state.SetIterationTime(taken[0].back());
  }
  state.SetLabel(std::string(matrices[which].name) + ", " + forms[state.range(1)]);
  state.counters["ms"] = median(taken[0]) * 1e3;
  state.counters["prepared_ms"] = median(taken[1]) * 1e3;
  state.counters["classic_ms"] = median(taken[2]) * 1e3;
  state.counters["librsb_ms"] = median(taken[3]) * 1e3;
  state.counters["optimize_ms"] = preparation * 1e3;
  state.counters["threads"] = nuq_serv_get_max_threads();
}
// Four matrices in six forms make 24 runs.
BENCHMARK(product)
    ->ArgsProduct({{0, 1, 2, 3}, {0, 1, 2, 3, 4, 5}})
    ->UseManualTime()
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond);

// What a call costs besides its kernel.
void small_product(benchmark::State& state) {
  // Just 298 entries, so the fixed work of a call weighs heavily in the time.
  rows a = with_rows(100, true);
  nuq_sparse_matrix_i4* handle;
  nuq_sparse_d_create_csr_i4(&handle, 0, 100, 100, a.starts.data(), a.starts.data() + 1, a.indices.data(), a.values.data());
  std::vector<double> x(100, 1), y(100);
  for (auto _ : state) nuq_sparse_d_mv_i4(NUQ_SPARSE_AS_IS, 1, handle, {NUQ_SPARSE_GENERAL, 0, 0}, x.data(), 0, y.data());
  // Destroyed while the arrays that it was created from still exist.
  nuq_sparse_destroy_i4(handle);
}
BENCHMARK(small_product);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
