// Vector routines: short ones, in which the way to the kernel counts, and those that are split, on idle cores and beside other
// programs: daxpy/length/programs.

#include "blas/drivers.hpp"
#include "blas/kernels.hpp"
#include "support/other_work.hpp"
#include "support/turns.hpp"

namespace nuq::bench {
namespace {

// Measures vector routines through the driver, directly through the kernel and through the
// reference, all on the same operands. Each benchmark builds one of these objects from the row's
// length and number of other programs, and passes compare three callables that work on it. The
// object also holds the competing load, which therefore lasts as long as the operands do. Routines
// that read a single vector share one template.
struct vectors {
  // n stands first because n32, x and y are initialised from it, and members are initialised in
  // the order of their declaration.
  index_t n, one = 1;
  int n32, one32 = 1;
  // x is all ones and is never written by daxpy, so every call raises y by just a third.
  double alpha = 1.0 / 3;
  std::vector<double> x, y;
  other_work others;
  explicit vectors(benchmark::State& state) : n(state.range(0)), n32(n), x(n, 1), y(n, 2), others(state.range(1)) {}
};

void daxpy(benchmark::State& state) {
  vectors v(state);
  compare(
      state, [&] { driver::axpy(&v.n, &v.alpha, v.x.data(), &v.one, v.y.data(), &v.one); },
      [&] { xaxpy(&v.n, &v.alpha, v.x.data(), &v.one, v.y.data(), &v.one); },
      [&](const reference_library& library) {
        const auto axpy = library.get<void(int*, double*, double*, int*, double*, int*)>("daxpy_");
        // The function pointer is copied, since it is a local of the lambda that returns this
        // closure; v lives until compare is done.
        return [&v, axpy] { axpy(&v.n32, &v.alpha, v.x.data(), &v.one32, v.y.data(), &v.one32); };
      });
}

void ddot(benchmark::State& state) {
  vectors v(state);
  // The result isn't used otherwise, so it is handed to DoNotOptimize to keep the compiler from
  // dropping the computation.
  compare(
      state, [&] { benchmark::DoNotOptimize(driver::dot(&v.n, v.x.data(), &v.one, v.y.data(), &v.one)); },
      [&] { benchmark::DoNotOptimize(xdot(&v.n, v.x.data(), &v.one, v.y.data(), &v.one)); },
      [&](const reference_library& library) {
        const auto dot = library.get<double(int*, double*, int*, double*, int*)>("ddot_");
        return [&v, dot] { benchmark::DoNotOptimize(dot(&v.n32, v.x.data(), &v.one32, v.y.data(), &v.one32)); };
      });
}

// Result has to be named by the caller, as it occurs only in the signature under which the
// reference's symbol is looked up: double for a norm, int for an index. The two other types are
// deduced from the arguments.
template <class Result, class Ours, class Kernel>
void of_one_vector(benchmark::State& state, const Ours& ours, const Kernel& kernel, const char* reference) {
  vectors v(state);
  compare(
      state, [&] { benchmark::DoNotOptimize(ours(&v.n, v.x.data(), &v.one)); },
      [&] { benchmark::DoNotOptimize(kernel(&v.n, v.x.data(), &v.one)); },
      [&](const reference_library& library) {
        const auto theirs = library.get<Result(int*, double*, int*)>(reference);
        return [&v, theirs] { benchmark::DoNotOptimize(theirs(&v.n32, v.x.data(), &v.one32)); };
      });
}
void dnrm2(benchmark::State& state) { of_one_vector<double>(state, driver::nrm2, xnrm2, "dnrm2_"); }
void idamax(benchmark::State& state) { of_one_vector<int>(state, driver::iamax, xiamax, "idamax_"); }

void lengths(benchmark::internal::Benchmark* benchmark) {
  for (const int programs : {0, 1, 2}) {
    // Arguments are the length and the number of other programs: four lengths with 0, 1 and 2
    // programs make 12 rows.
    for (const int n : {50000, 100000, 200000, 1000000}) benchmark->Args({n, programs});
  }
  // The very short vectors and the longest, 160 MB each, run without other programs.
  for (const int n : {1, 4, 16, 100, 2000, 20000000}) benchmark->Args({n, 0});
  in_turns(benchmark);
}
BENCHMARK(daxpy)->Apply(lengths);
BENCHMARK(ddot)->Apply(lengths);
BENCHMARK(dnrm2)->Apply(lengths);
BENCHMARK(idamax)->Apply(lengths);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
