// Classic sparse products and solves: the threaded driver, one call of its kernel, a plain loop, and librsb. The plain loop
// shares out rows (products) or columns (solves), and does general matrices only. Run with OMP_NUM_THREADS=1 and with all
// cores.

#include "sparse_blas/drivers.hpp"

#include <memory>

#include "sparse_blas/split.hpp"
#include "support/librsb.hpp"

namespace nuq::bench {
namespace {

using integer = std::int64_t;

// One row of the table below. The kind decides both which matrix is built and how librsb reads it;
// the two functions take the operation and the problem, so that run can call any row alike.
struct operation {
  const char* name;
  librsb::flags kind;
  bool transposed;
  integer n;  // columns; 1 for a vector
  bool by_rows;
  void (*driver)(const operation&, struct problem&);
  void (*kernel)(const operation&, struct problem&);
};

// The matrix with its indices widened to 64 bits for our kernels, while librsb gets the narrow
// one. It must be square, as order stands for rows and columns alike. For 16 columns by rows ld is
// 16; by columns it is the order.
struct problem {
  explicit problem(const sparse_rows<std::int32_t>& narrow, const operation& o)
      : order(narrow.rows),
        n(o.n),
        values(narrow.values),
        columns(narrow.indices.begin(), narrow.indices.end()),
        starts(narrow.starts.begin(), narrow.starts.end()),
        b(order * n, 0.5),
        c(order * n, 0.25),
        ld(o.by_rows ? n : order) {}

  const integer order, n;
  std::vector<double> values;
  std::vector<integer> columns, starts;
  std::vector<double> b, c;
  const integer ld;
  // Constants are members because the routines take each argument by address.
  const integer one = 1, zero = 0;
  const double alpha = 1, beta = 0;
};

// Expands to two closures with a comma between them, which fill the driver and kernel fields of an
// operation. They capture nothing, so they turn into plain function pointers. Rows are given by
// two arrays, starts and ends; the ends are the starts shifted by one. The kernel gets the range
// from one to order, which is all the work in one call.
#define NUQ_VECTOR(stem)                                                                                                    \
  [](const operation&, problem& p) {                                                                                        \
    nuq_spblas_##stem##_omp(&p.order, &p.order, &p.alpha, p.values.data(), p.columns.data(), p.starts.data(), &p.starts[1], \
                            p.b.data(), p.c.data(), &p.beta);                                                               \
  },                                                                                                                        \
      [](const operation&, problem& p) {                                                                                    \
        nuq_spblas_##stem##_par(&p.one, &p.order, &p.order, &p.order, &p.alpha, p.values.data(), p.columns.data(),          \
                                p.starts.data(), &p.starts[1], p.b.data(), p.c.data(), &p.beta);                            \
      }
// The argument last names the member of problem that ends the kernel's range. It is order where
// the kernel's range counts rows, as in the plain products by rows, and n where it counts columns.
// A wrong one would leave work undone or run past the end.
#define NUQ_MATRIX(stem, last)                                                                                          \
  [](const operation&, problem& p) {                                                                                    \
    nuq_spblas_##stem##_omp(&p.order, &p.n, &p.order, &p.alpha, p.values.data(), p.columns.data(), p.starts.data(),     \
                            &p.starts[1], p.b.data(), &p.ld, p.c.data(), &p.ld, &p.beta);                               \
  },                                                                                                                    \
      [](const operation&, problem& p) {                                                                                \
        nuq_spblas_##stem##_par(&p.one, &p.last, &p.order, &p.n, &p.order, &p.alpha, p.values.data(), p.columns.data(), \
                                p.starts.data(), &p.starts[1], p.b.data(), &p.ld, p.c.data(), &p.ld, &p.beta);          \
      }
// Solves have a single dense matrix, c, which is overwritten by the solution, so b takes no part.
// The kernel's range counts the right-hand sides, from one to n.
#define NUQ_SOLVE(stem)                                                                                                     \
  [](const operation&, problem& p) {                                                                                        \
    nuq_spblas_##stem##_omp(&p.order, &p.n, &p.alpha, p.values.data(), p.columns.data(), p.starts.data(), &p.starts[1],     \
                            p.c.data(), &p.ld, &p.zero);                                                                    \
  },                                                                                                                        \
      [](const operation&, problem& p) {                                                                                    \
        nuq_spblas_##stem##_par(&p.one, &p.n, &p.order, &p.n, &p.alpha, p.values.data(), p.columns.data(), p.starts.data(), \
                                &p.starts[1], p.c.data(), &p.ld, &p.zero);                                                  \
      }

// The position in this table is the benchmark's first argument. Names matter beyond the label: run
// takes a row for a solve if its name starts with "solve".
const operation operations[] = {
    {"vector", librsb::general, false, 1, false, NUQ_VECTOR(dcsr0ng__c__mvout)},
    {"transposed vector", librsb::general, true, 1, false, NUQ_VECTOR(dcsr0tg__c__mvout)},
    {"symmetric vector", librsb::lower_symmetric, false, 1, false, NUQ_VECTOR(dcsr0nslnc__mvout)},
    {"triangle times vector", librsb::lower_triangular, false, 1, false, NUQ_VECTOR(dcsr0ntlnc__mvout)},
    {"16 columns, by rows", librsb::general, false, 16, true, NUQ_MATRIX(dcsr0ng__c__mmout, order)},
    {"16 columns, by columns", librsb::general, false, 16, false, NUQ_MATRIX(dcsr0ng__f__mmout, n)},
    {"2 columns, by rows", librsb::general, false, 2, true, NUQ_MATRIX(dcsr0ng__c__mmout, order)},
    {"transposed, 16 columns, by rows", librsb::general, true, 16, true, NUQ_MATRIX(dcsr0tg__c__mmout, n)},
    {"transposed, 16 columns, by columns", librsb::general, true, 16, false, NUQ_MATRIX(dcsr0tg__f__mmout, n)},
    {"symmetric, 16 columns, by rows", librsb::lower_symmetric, false, 16, true, NUQ_MATRIX(dcsr0nslnc__mmout, n)},
    {"symmetric, 16 columns, by columns", librsb::lower_symmetric, false, 16, false, NUQ_MATRIX(dcsr0nslnf__mmout, n)},
    {"solve, 16 columns, by rows", librsb::lower_triangular, false, 16, true, NUQ_SOLVE(dcsr0ntlnc__smout)},
};

// Symmetric and triangular matrices are lower triangles for librsb; our kernels find them in the whole matrix or in the
// triangle.
sparse_rows<std::int32_t> matrix_of(const operation& o, bool skew) {
  sparse_rows<std::int32_t> a = skew ? skewed() : grid();
  if (o.kind == librsb::general) return a;
  // The starts begin with 0 and each row then adds its end, which makes one more start than there
  // are rows, and an empty row would need no special case.
  sparse_rows<std::int32_t> lower{a.rows, a.columns, {0}, {}, {}};
  for (std::int64_t i = 0; i < a.rows; ++i) {
    // Stops at the first column that isn't left of the diagonal, so the columns of a row have to
    // ascend. A row 5 with columns 1, 4, 5 and 9 keeps 1 and 4.
    for (int p = a.starts[i]; p < a.starts[i + 1] && a.indices[p] < i; ++p)
      lower.indices.push_back(a.indices[p]), lower.values.push_back(a.values[p] / 32);
    // The diagonal is set to 1 whether or not the matrix had one, so a solve never divides by
    // zero.
    lower.indices.push_back(static_cast<int>(i)), lower.values.push_back(1);
    lower.starts.push_back(static_cast<int>(lower.indices.size()));
  }
  return lower;
}

void plain_loop(const operation& o, problem& p) {
  // Element (i, j) is at i * row + j * step. With ld = 16 by rows, (2, 3) is at 35; by columns
  // with ld = 1000 it is at 3002.
  const integer step = o.by_rows ? 1 : p.ld, row = o.by_rows ? p.ld : 1;
  const double* const b = p.b.data();
  double* const c = p.c.data();
  // A single vector is summed in a local variable, without the strides and the inner loop over
  // columns.
  if (p.n == 1) {
#pragma omp parallel for schedule(static)
    for (integer i = 0; i < p.order; ++i) {
      double sum = 0;
      for (integer e = p.starts[i]; e < p.starts[i + 1]; ++e) sum += p.values[e] * b[p.columns[e]];
      c[i] = sum;
    }
    return;
  }
#pragma omp parallel for schedule(static)
  // Row i of the matrix writes row i of c and nothing else, so the threads need no locks. A
  // transposed product would scatter over many rows of c, and this loop could not share it out so.
  for (integer i = 0; i < p.order; ++i) {
    for (integer j = 0; j < p.n; ++j) c[i * row + j * step] = 0;
    for (integer e = p.starts[i]; e < p.starts[i + 1]; ++e)
      for (integer j = 0; j < p.n; ++j) c[i * row + j * step] += p.values[e] * b[p.columns[e] * row + j * step];
  }
}

void run(benchmark::State& state) {
  const operation& o = operations[state.range(0)];
  const auto narrow = matrix_of(o, state.range(1) != 0);
  problem p(narrow, o);
  // The plain loop knows neither transposed nor symmetric nor triangular matrices, so it is left
  // out for them.
  const bool solves = std::string_view(o.name).starts_with("solve"),
             has_plain_loop = o.kind == librsb::general && !o.transposed;
  spin_briefly();
  reference_process reference([&] {
    // The closure returned below holds the matrix through the shared pointer, which keeps it alive
    // between turns and lets the closure be copied.
    const auto library = std::make_shared<librsb>(narrow, o.kind);
    return [&, library] {
      const int n = static_cast<int>(p.n), ld = static_cast<int>(p.ld);
      if (solves)
        library->solve(n, o.by_rows, p.b.data(), ld, p.c.data(), ld);
      else
        library->multiply(o.transposed, n, o.by_rows, p.b.data(), ld, p.c.data(), ld);
    };
  });
  const auto driver = [&] { o.driver(o, p); };
  regain_pages(driver);
  // The series are, in order, the driver, one call of the kernel, the plain loop and librsb.
  std::vector<double> taken[4];
  for (auto _ : state) {
    taken[0].push_back(burst(driver));
    // The reported time is the driver's alone, which is why the benchmark is registered with
    // manual time; the others appear as counters.
    state.SetIterationTime(taken[0].back());
    settle();
    taken[1].push_back(burst([&] { o.kernel(o, p); }));
    // Without a plain loop this series stays empty, so its median must not be taken below.
    if (has_plain_loop) taken[2].push_back(burst([&] { plain_loop(o, p); }));
    settle();
    taken[3].push_back(reference.turn());
  }
  state.SetLabel(std::string(o.name) + (state.range(1) ? ", skewed" : ", grid"));
  const double own = median(taken[0]);
  state.counters["ms"] = own * 1e3;
  state.counters["kernel_ms"] = median(taken[1]) * 1e3;
  if (has_plain_loop) state.counters["plain_ms"] = median(taken[2]) * 1e3;
  state.counters["librsb_ms"] = median(taken[3]) * 1e3;
  // Above 1 the driver is the faster one: 2 ms against 3 ms for librsb gives 1.5.
  state.counters["times_librsb"] = median(taken[3]) / own;
  state.counters["threads"] = nuq_serv_get_max_threads();
}
BENCHMARK(run)
    ->ArgsProduct({benchmark::CreateDenseRange(0, std::size(operations) - 1, 1), {0, 1}})
    ->UseManualTime()
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
