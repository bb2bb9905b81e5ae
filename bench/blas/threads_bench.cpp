// Each BLAS routine with all threads against the same call on one thread: on idle cores, and on cores that other programs use.

#include <new>
#include <vector>

#include "blas/drivers.hpp"
#include "support/other_work.hpp"
#include "support/turns.hpp"
#include "threading/local_threads.hpp"

namespace nuq::bench {
namespace {

// Vectors that begin on a line of the cache: one that doesn't makes short calls up to 1.3 times as long, and where others begin
// depends on what was allocated before.
template <class T>
struct on_lines {
  using value_type = T;
  // Both functions below must use this value: memory from the aligned operator new has to be
  // released with the same alignment.
  static constexpr std::align_val_t line{64};
  T* allocate(std::size_t n) { return static_cast<T*>(::operator new(n * sizeof(T), line)); }
  void deallocate(T* p, std::size_t) { ::operator delete(p, line); }
  // There is no state to differ in, so any two allocators are equal and a vector may take over
  // another's memory.
  bool operator==(const on_lines&) const = default;
};

// Values that stay as they are, or near 1, however often a routine changes them.
template <class T>
struct operands {
  // With entries 1/n in a and ones in b, each element of a matrix product is n * 1/n = 1. Half of
  // that plus half of the old c is 1 again, so gemm and gemv can repeat without drift.
  operands(index_t n, index_t elements)
      : n(n), a(elements, T(1) / T(static_cast<real_of<T>>(n))), b(elements, T(1)), c(elements, T(1)), identity(elements) {
    // The step of n + 1 follows the diagonal of a matrix stored by columns: for n = 3 it sets
    // elements 0, 4 and 8.
    for (index_t i = 0; i < elements; i += n + 1) identity[i] = 1;
  }
  index_t n, step = 1;
  // Each factor keeps repeated calls tame: minus only flips signs, small adds next to nothing, and
  // half together with half takes an average.
  T unit{1}, minus{T(-1)}, small{T(1e-9)}, half{T(0.5)}, answer{};
  // 0.36 + 0.64 = 1, so the rotation preserves lengths and repeated calls don't grow the vectors.
  real_of<T> real_half = 0.5, cosine = 0.6, sine = 0.8;
  std::vector<T, on_lines<T>> a, b, c, identity;
};
using reals = operands<double>;
using complexes = operands<cdouble>;

// The lambdas in the tables capture nothing and so convert to plain function pointers; whatever a
// call needs has to come from the operands.
template <class T>
struct routine {
  const char* name;
  void (*call)(operands<T>&);
};

// Entries may overwrite a and b, as every measurement builds its own operands. Routines that
// return a value pass it to DoNotOptimize, so that the call isn't dropped.
const routine<double> level1[] = {
    {"dasum", [](reals& o) { benchmark::DoNotOptimize(driver::asum(&o.n, o.a.data(), &o.step)); }},
    {"dnrm2", [](reals& o) { benchmark::DoNotOptimize(driver::nrm2(&o.n, o.a.data(), &o.step)); }},
    {"idamax", [](reals& o) { benchmark::DoNotOptimize(driver::iamax(&o.n, o.a.data(), &o.step)); }},
    {"ddot", [](reals& o) { benchmark::DoNotOptimize(driver::dot(&o.n, o.a.data(), &o.step, o.b.data(), &o.step)); }},
    {"dscal", [](reals& o) { driver::scal(&o.n, &o.minus, o.a.data(), &o.step); }},
    {"dcopy", [](reals& o) { driver::copy(&o.n, o.a.data(), &o.step, o.b.data(), &o.step); }},
    {"dswap", [](reals& o) { driver::swap(&o.n, o.a.data(), &o.step, o.b.data(), &o.step); }},
    {"daxpy", [](reals& o) { driver::axpy(&o.n, &o.small, o.a.data(), &o.step, o.b.data(), &o.step); }},
    {"daxpby", [](reals& o) { driver::axpby(&o.n, &o.half, o.a.data(), &o.step, &o.half, o.b.data(), &o.step); }},
    {"drot", [](reals& o) { driver::rot(&o.n, o.a.data(), &o.step, o.b.data(), &o.step, &o.cosine, &o.sine); }},
};

// Matrices are n by n with leading dimension n. The triangular routines work on the identity,
// which leaves b unchanged; the rank updates add multiples of 1e-9 to a.
const routine<double> level2[] = {
    {"dgemv_n",
     [](reals& o) {
       driver::gemv("N", &o.n, &o.n, &o.half, o.a.data(), &o.n, o.b.data(), &o.step, &o.half, o.c.data(), &o.step);
     }},
    {"dgemv_t",
     [](reals& o) {
       // All entries of a are equal, so the transposed call gives the same values and only the
       // access pattern differs.
       driver::gemv("T", &o.n, &o.n, &o.half, o.a.data(), &o.n, o.b.data(), &o.step, &o.half, o.c.data(), &o.step);
     }},
    {"dger", [](reals& o) { driver::geru(&o.n, &o.n, &o.small, o.b.data(), &o.step, o.c.data(), &o.step, o.a.data(), &o.n); }},
    {"dsymv",
     [](reals& o) { driver::symv("U", &o.n, &o.half, o.a.data(), &o.n, o.b.data(), &o.step, &o.half, o.c.data(), &o.step); }},
    {"dsyr", [](reals& o) { driver::syr("U", &o.n, &o.small, o.b.data(), &o.step, o.a.data(), &o.n); }},
    {"dsyr2", [](reals& o) { driver::syr2("U", &o.n, &o.small, o.b.data(), &o.step, o.c.data(), &o.step, o.a.data(), &o.n); }},
    {"dtrmv", [](reals& o) { driver::trmv("U", "N", "N", &o.n, o.identity.data(), &o.n, o.b.data(), &o.step); }},
    {"dtrsv", [](reals& o) { driver::trsv("U", "N", "N", &o.n, o.identity.data(), &o.n, o.b.data(), &o.step); }},
};

const routine<double> level3[] = {
    {"dgemm",
     [](reals& o) {
       driver::gemm("N", "N", &o.n, &o.n, &o.n, &o.half, o.a.data(), &o.n, o.b.data(), &o.n, &o.half, o.c.data(), &o.n);
     }},
    {"dgemmt",
     [](reals& o) {
       driver::gemmt("U", "N", "N", &o.n, &o.n, &o.half, o.a.data(), &o.n, o.b.data(), &o.n, &o.half, o.c.data(), &o.n);
     }},
    {"dsymm",
     [](reals& o) {
       driver::symm("L", "U", &o.n, &o.n, &o.half, o.a.data(), &o.n, o.b.data(), &o.n, &o.half, o.c.data(), &o.n);
     }},
    {"dsyrk", [](reals& o) { driver::syrk("U", "N", &o.n, &o.n, &o.half, o.a.data(), &o.n, &o.half, o.c.data(), &o.n); }},
    {"dsyr2k",
     [](reals& o) {
       // Two products are added here, each with elements of 1, so c goes from 1 to 0.5 * 2 + 0.5 =
       // 1.5 and then tends to 2.
       driver::syr2k("U", "N", &o.n, &o.n, &o.half, o.a.data(), &o.n, o.b.data(), &o.n, &o.half, o.c.data(), &o.n);
     }},
    {"dtrmm",
     [](reals& o) { driver::trmm("L", "U", "N", "N", &o.n, &o.n, &o.unit, o.identity.data(), &o.n, o.b.data(), &o.n); }},
    {"dtrsm",
     [](reals& o) { driver::trsm("L", "U", "N", "N", &o.n, &o.n, &o.unit, o.identity.data(), &o.n, o.b.data(), &o.n); }},
};

const routine<cdouble> complex_level3[] = {
    {"zgemm3m",
     [](complexes& o) {
       driver::gemm3m("N", "N", &o.n, &o.n, &o.n, &o.half, o.a.data(), &o.n, o.b.data(), &o.n, &o.half, o.c.data(), &o.n);
     }},
    {"zhemm",
     [](complexes& o) {
       driver::hemm("L", "U", &o.n, &o.n, &o.half, o.a.data(), &o.n, o.b.data(), &o.n, &o.half, o.c.data(), &o.n);
     }},
    {"zherk",
     [](complexes& o) { driver::herk("U", "N", &o.n, &o.n, &o.real_half, o.a.data(), &o.n, &o.real_half, o.c.data(), &o.n); }},
    {"zher2k",
     [](complexes& o) {
       // In her2k alpha is complex but beta is real, hence the two different halves.
       driver::her2k("U", "N", &o.n, &o.n, &o.half, o.a.data(), &o.n, o.b.data(), &o.n, &o.real_half, o.c.data(), &o.n);
     }},
};

// Registers two rows for a routine, idle and busy, each with all the given sizes. Nothing is
// measured yet; that happens when the registered benchmarks are run.
template <class T>
void add(const routine<T>& each, bool is_vector, std::initializer_list<int> sizes) {
  for (const bool is_busy : {false, true}) {
    // Captured by value, because the benchmark runs long after this function has returned. The
    // copy includes the routine behind the reference `each` and this pass's is_busy.
    const auto measure = [=](benchmark::State& state) {
      // Vector routines need n elements, the others n * n: at n = 2000 that is 32 MB for each of
      // the four arrays of doubles.
      operands<T> o(state.range(0), is_vector ? state.range(0) : state.range(0) * state.range(0));
      // One competitor for each hardware thread in the busy row, none in the idle one.
      const other_work others(is_busy ? std::thread::hardware_concurrency() : 0);
      compare_with_twin(
          state, [&] { each.call(o); },
          [&] {
            // Needs a name: a temporary would be gone before the call on the next line. Its scope
            // ends with the twin's call, so the other callable isn't covered by it.
            const local_threads alone(1);
            each.call(o);
          });
    };
    // Gives names such as busy/dgemm, which a filter on the command line can select by prefix.
    auto* const row = benchmark::RegisterBenchmark((std::string(is_busy ? "busy/" : "idle/") + each.name).c_str(), measure);
    for (const int size : sizes) row->Arg(size);
    in_turns(row);
    // A fixed count takes the place of the library's own search for one, so every row does the
    // same number of iterations.
    row->Iterations(5);
  }
}

}  // namespace
}  // namespace nuq::bench

// Written out instead of BENCHMARK_MAIN because the rows come from the tables at run time, and
// must be registered before the run is started.
int main(int count, char** arguments) {
  using namespace nuq::bench;
  benchmark::Initialize(&count, arguments);
  // Ten routines, idle and busy, with four lengths each make 80 combinations.
  for (const auto& each : level1) add(each, true, {1000, 10000, 100000, 1000000});
  for (const auto& each : level2) add(each, false, {60, 200, 500, 2000});
  for (const auto& each : level3) add(each, false, {30, 64, 128, 300, 1000});
  // The complex table stops at 300, where the real one goes on to 1000.
  for (const auto& each : complex_level3) add(each, false, {30, 64, 128, 300});
  benchmark::RunSpecifiedBenchmarks();
}
