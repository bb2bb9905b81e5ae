/*
 * Times the search for a few extreme eigenvalues of grid matrices and counts the products with the
 * matrix that it takes, for the library's Krylov-Schur solver and for ARPACK. Our products are
 * counted by a function put into the handle's hint node, which passes each call on to the
 * procedure it replaced. ARPACK returns whenever it wants a product, and its wrapper makes and
 * counts it, in memory shared between processes because the reference has a process of its own.
 * That memory must be mapped before the reference is set up. A second benchmark finds a thousand
 * eigenvalues with either of two methods.
 */
#include <sys/mman.h>

#include <memory>

#include "sparse_handle/eigen/routines.hpp"
#include "sparse_handle/products/calls.hpp"
#include "support/turns.hpp"

// The largest and smallest eigenvalues of grids beside ARPACK, where it is installed: time and products with the matrix. Both
// multiply with our product, keep as many vectors and stop at relative residuals of 1e-7.

extern "C" nuq::mv_procedure<double, std::int32_t> nuq_sparse_d_default_csr_mv_i4;

namespace nuq::bench {
namespace {

using index = std::int32_t;
constexpr nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0};
constexpr index accuracy = 8;

// The usual difference matrix of a plane or a box: 4 or 6 on the diagonal and -1 for each
// neighbour, with neighbours beyond the edge left out.
struct grid {
  grid(index side, index depth) : n(side * side * depth) {
    for (index i = 0; i < n; ++i) {
      const auto join = [&](index j, double value) { columns.push_back(j), values.push_back(value); };
      // With side 24, point 601 has x = 601 % 24 = 1 and y = 25 % 24 = 1, in the second layer
      // since a plane holds 576 points.
      const index x = i % side, y = i / side % side, plane = side * side;
      // Neighbours are joined in ascending order of their columns, so each row comes out sorted.
      // The tests on x and y keep the end of one line from joining the start of the next. With a
      // depth of 1 a plane is the whole grid, and neither test on `plane` holds.
      if (i >= plane) join(i - plane, -1);
      if (y > 0) join(i - side, -1);
      if (x > 0) join(i - 1, -1);
      join(i, depth > 1 ? 6 : 4);
      if (x + 1 < side) join(i + 1, -1);
      if (y + 1 < side) join(i + side, -1);
      if (i + plane < n) join(i + plane, -1);
      rows.push_back(static_cast<index>(columns.size()));
    }
    // Only now are the vectors complete; growing them later could move the arrays whose addresses
    // are given here.
    nuq_sparse_d_create_csr_i4(&handle, 0, n, n, rows.data(), rows.data() + 1, columns.data(), values.data());
    eigen_routines<double, index>::optimize_krylov(handle, general, 0);
  }
  ~grid() { nuq_sparse_destroy_i4(handle); }
  grid(const grid&) = delete;

  index n;
  std::vector<index> rows{0}, columns;
  std::vector<double> values;
  nuq_sparse_matrix_i4* handle = nullptr;
};

// Takes the place of the handle's prepared product.
long products = 0;
// One for the whole program, so only one grid can be counted at a time.
mv_procedure<double, index>* usual_product = nullptr;
// Must keep the exact signature of `mv_procedure`, because it is called through a pointer cast
// back to that type.
int counted_product(const hint_node<index>* node, int operation, double alpha, const sparse_matrix_handle<index>* handle,
                    sparse_matrix_descriptor of, const double* x, double beta, double* y) {
  ++products;
  return usual_product(node, operation, alpha, handle, of, x, beta, y);
}
// Call it once for a grid: a second call would store `counted_product` as the usual one, which
// would then call itself without end. The node is used without a null check, so the hint for
// products must exist by then.
void count_products(grid& a) {
  hint_node<index>* const node = a.handle->hints[mv_hint].get();
  // An empty procedure means that nothing special was prepared, so the default product for
  // compressed rows does the work.
  usual_product =
      node->procedure ? reinterpret_cast<mv_procedure<double, index>*>(node->procedure) : nuq_sparse_d_default_csr_mv_i4;
  node->procedure = reinterpret_cast<hint_node<index>::any_function>(counted_product);
}

// Both solvers take their number of basis vectors from here, which keeps the comparison even: 10
// eigenvalues get 30, 100 get 210, and fewer than 9 get the minimum of 28.
index space_for(index k) { return std::max(2 * k + 10, 28); }

void solve(grid& a, char which, index k) {
  index parameters[NUQ_SPARSE_EIG_PARAMETERS] = {}, found;
  parameters[NUQ_SPARSE_EIG_ACCURACY] = accuracy;
  parameters[NUQ_SPARSE_EIG_SPACE] = space_for(k);
  std::vector<double> values(k), residuals(k);
  // Null stands where eigenvectors would go, so values alone are computed. Any status but 0 ends
  // the program instead of giving a time for a failed solve.
  if (eigen_routines<double, index>::krylovshur(&which, &which, a.n, a.n, a.handle, a.handle, general, general, {}, k, &found,
                                                values.data(), nullptr, residuals.data(), parameters, 0, 0) != 0) {
    std::exit(1);
  }
}

class arpack {
 public:
  // The letter is completed to ARPACK's LA or SA, the algebraically largest or smallest.
  arpack(grid& a, char which, index k, long* products) : a_(a), which_{which, 'A'}, k_(k), products_(products) {
    step_ = library_.get<step>("dsaupd_");
  }
  void operator()() const {
    *products_ = 0;
    // ARPACK asks for at least ncv * (ncv + 8) values of workspace: 30 * 38 = 1140 for 30 vectors.
    const index space = space_for(k_), lworkl = space * (space + 8);
    // `ido` must be 0 on the first call, and `info` 0 lets ARPACK choose the starting vector. The
    // words set are exact shifts, at most 10000 restarts, block size 1 and mode 1, the standard
    // problem.
    index ido = 0, info = 0, places[11] = {}, words[11] = {1, 0, 10000, 1, 0, 0, 1};
    const double tolerance = 1e-7;
    // The cast makes the product of rows and vectors a 64-bit one.
    std::vector<double> start(a_.n), basis(static_cast<std::size_t>(a_.n) * space), vectors(3 * a_.n), work(lworkl);
    while (true) {
      // All arrays must stay untouched between calls, since ARPACK keeps its state in them. The
      // closing 1 and 2 are the lengths of the two strings, which Fortran expects after the other
      // arguments.
      step_(&ido, "I", &a_.n, which_, &k_, &tolerance, start.data(), &space, basis.data(), &a_.n, words, places, vectors.data(),
            work.data(), &lworkl, &info, 1, 2);
      // -1 and 1 both ask for a product; anything else means that it has finished or failed, which
      // `info` tells apart.
      if (ido != -1 && ido != 1) break;
      // The places are positions in the work array counted from 1, first that of the operand, then
      // that of the result.
      nuq_sparse_d_mv_i4(NUQ_SPARSE_AS_IS, 1, a_.handle, general, &vectors[places[0] - 1], 0, &vectors[places[1] - 1]);
      ++*products_;
    }
    if (info != 0) std::exit(1);
  }

 private:
  using step = void(index* ido, const char* bmat, const index* n, const char* which, const index* nev, const double* tol,
                    double* resid, const index* ncv, double* v, const index* ldv, index* iparam, index* ipntr, double* workd,
                    double* workl, const index* lworkl, index* info, long, long);

  // Declared before the function pointer taken from it and kept as a member, so the library stays
  // loaded while the pointer is in use.
  reference_library library_{"libarpack.so.2", "libarpack2-dev"};
  step* step_;
  grid& a_;
  char which_[2];
  index k_;
  long* products_;
};

void eigenvalues(benchmark::State& state, index side, index depth, char which) {
  const index k = static_cast<index>(state.range(0)), threads = static_cast<index>(state.range(1));
  spin_briefly();
  nuq_serv_set_num_threads(threads);
  grid a(side, depth);
  long* const shared =
      static_cast<long*>(mmap(nullptr, sizeof(long), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  // Stays null where ARPACK's header is not installed; the run then reports our figures alone.
  std::unique_ptr<reference_process> reference;
#if __has_include(<arpack/arpack.h>)
  reference = std::make_unique<reference_process>([&] {
    auto other = std::make_shared<arpack>(a, which, k, shared);
    return [other] { (*other)(); };
  });
#endif
  count_products(a);
  std::vector<double> own, theirs;
  for (auto _ : state) {
    // The count restarts with each solve, so the counter shows the products of the last one, not a
    // sum over iterations.
    own.push_back(burst([&] { products = 0, solve(a, which, k); }));
    state.SetIterationTime(own.back());
    settle();
    if (reference) theirs.push_back(reference->turn());
  }
  state.counters["ms"] = median(own) * 1e3;
  state.counters["products"] = static_cast<double>(products);
  if (!reference) return;
  state.counters["reference_ms"] = median(theirs) * 1e3;
  state.counters["reference_products"] = static_cast<double>(*shared);
  state.counters["times_reference"] = median(theirs) / median(own);
}

// A thousand of twenty thousand, one by one and by slices of an interval.
void many_eigenvalues(benchmark::State& state, index method) {
  // 141 * 141 = 19881 unknowns.
  grid a(141, 1);
  const index k = 1000;
  std::vector<double> values(k), residuals(k);
  for (auto _ : state) {
    index parameters[NUQ_SPARSE_EIG_PARAMETERS] = {}, found = 0;
    parameters[NUQ_SPARSE_EIG_ACCURACY] = accuracy;
    parameters[NUQ_SPARSE_EIG_METHOD] = method;
    // Finding fewer than the thousand asked for counts as failure too, since the time would be for
    // less work.
    if (nuq_sparse_d_ev_i4("S", parameters, a.handle, general, k, &found, values.data(), nullptr, residuals.data()) != 0 ||
        found != k) {
      std::exit(1);
    }
  }
}
BENCHMARK_CAPTURE(many_eigenvalues, krylov_schur, 1)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(many_eigenvalues, subspace, 2)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

// Four runs for each grid: 10 and 100 eigenvalues, each with 1 and 8 threads.
void rows(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond)->ArgNames({"k", "threads"});
  for (const int k : {10, 100})
    for (const int threads : {1, 8}) benchmark->Args({k, threads});
}
BENCHMARK_CAPTURE(eigenvalues, plane_largest, 60, 1, 'L')->Apply(rows);
BENCHMARK_CAPTURE(eigenvalues, plane_smallest, 60, 1, 'S')->Apply(rows);
BENCHMARK_CAPTURE(eigenvalues, space_largest, 24, 24, 'L')->Apply(rows);
BENCHMARK_CAPTURE(eigenvalues, space_smallest, 24, 24, 'S')->Apply(rows);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
