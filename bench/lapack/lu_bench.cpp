// LU factorizations, against their unthreaded twins and OpenBLAS.

#include <cmath>
#include <random>

#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "support/turns.hpp"

namespace nuq::bench {
namespace {

// Numbers are drawn in the real type that belongs to T, so float matrices get float values. The
// seed is fixed, so the same order gives the same matrix.
template <class T>
std::vector<T> random_matrix(index_t order) {
  std::mt19937 engine(1);
  std::uniform_real_distribution<real_of<T>> number(-1, 1);
  std::vector<T> a(order * order);
  for (T& value : a) value = number(engine);
  return a;
}

// One square matrix that is factored again and again.
template <class T>
struct problem {
  // The members are initialized in the order of their declaration: n sizes the others, and a is
  // copied from original.
  explicit problem(index_t order) : n(order), original(random_matrix<T>(order)), a(original), pivots(order) {}

  template <class Factor>
  auto factored_by(const Factor& factor) {
    // Factoring overwrites a, so the original is copied back for the next run. The factor is held
    // by value but the problem through this, so the problem must outlive the result and must not
    // move.
    return in_place{[this] { std::copy(original.begin(), original.end(), a.begin()); }, [this, factor] { factor(*this); }};
  }

  index_t n, info = 0;
  const std::vector<T> original;
  std::vector<T> a;
  std::vector<index_t> pivots;
};

// The name and T must agree, such as "dgetrf_" with double, since the type of the reference
// function is put together from T alone.
template <class T>
void getrf(benchmark::State& state, const char* name) {
  problem<T> p(state.range(0));
  const auto by = [](const auto& routine) {
    // Only a reference to the routine is kept. That works because the routines passed here are
    // named at namespace scope and outlive the closure.
    return [&routine](problem<T>& p) { routine(&p.n, &p.n, p.a.data(), &p.n, p.pivots.data(), &p.info); };
  };
  compare(state, p.factored_by(by(driver::getrf)), p.factored_by(by(core::xgetrf)), [&](const reference_library& openblas) {
    using function = void(const int*, const int*, T*, const int*, int*, int*);
    return p.factored_by([call = openblas.get<function>(name)](problem<T>& p) {
      const int n = static_cast<int>(p.n);
      int info;
      // The reference writes 32-bit pivots into the same storage as ours. Nothing reads them back,
      // so the different width does no harm to the next run.
      call(&n, &n, p.a.data(), &n, reinterpret_cast<int*>(p.pivots.data()), &info);
    });
  });
}

void dgetrf(benchmark::State& state) { getrf<double>(state, "dgetrf_"); }
void sgetrf(benchmark::State& state) { getrf<float>(state, "sgetrf_"); }
void zgetrf(benchmark::State& state) { getrf<cdouble>(state, "zgetrf_"); }

void dgetrf_ib(benchmark::State& state) {
  problem<double> p(state.range(0));
  const index_t offset = 0;
  const int thread = 0;
  // Both sides start from the same matrix, but the twin is the ordinary xgetrf, which takes
  // neither a thread nor an offset.
  compare_with_twin(
      state, p.factored_by([&](problem<double>& p) {
        driver::getrf_ib(&p.n, &p.n, p.a.data(), &p.n, p.pivots.data(), &p.info, &thread, &offset);
      }),
      p.factored_by([](problem<double>& p) { core::xgetrf(&p.n, &p.n, p.a.data(), &p.n, p.pivots.data(), &p.info); }));
}

void dgetrfnpi(benchmark::State& state) {
  problem<double> p(state.range(0));
  const auto by = [](const auto& routine) {
    // No pivots are passed, so the array in the problem stays untouched here.
    return [&routine](problem<double>& p) { routine(&p.n, &p.n, &p.n, p.a.data(), &p.n, &p.info); };
  };
  compare_with_twin(state, p.factored_by(by(driver::getrfnpi)), p.factored_by(by(core::xgetrfnpi)));
}

void dgbtrf(benchmark::State& state) {
  // Band storage for LU needs 2k + k + 1 rows a column: k below the diagonal, the diagonal, k
  // above it, and k more for the fill that row interchanges bring. A band of 40 gives 121 rows.
  const index_t n = state.range(0), k = state.range(1), ldab = 3 * k + 1;
  // A square random matrix serves as a pool of numbers and is made just large enough. For n = 300
  // and k = 40 the band has 36300 elements; the root is cut to 190, and 191 squared gives 36481.
  std::vector<double> original = random_matrix<double>(static_cast<index_t>(std::sqrt(n * ldab)) + 1), ab(n * ldab);
  std::vector<index_t> pivots(n);
  index_t info;
  const auto by = [&](const auto& routine) {
    return in_place{[&] { std::copy_n(original.begin(), ab.size(), ab.begin()); },
                    [&] { routine(&n, &n, &k, &k, ab.data(), &ldab, pivots.data(), &info); }};
  };
  compare_with_twin(state, by(driver::gbtrf), by(core::xgbtrf));
}

void orders(benchmark::internal::Benchmark* benchmark) {
  // The small orders are for dgetrf alone; the other square factorizations start at 1000.
  for (const int n : {50, 100, 200, 300, 500, 1000, 2000, 4000}) benchmark->Arg(n);
  benchmark->Apply(in_turns);
}
void large_orders(benchmark::internal::Benchmark* benchmark) { benchmark->Arg(1000)->Arg(2000)->Arg(4000)->Apply(in_turns); }

BENCHMARK(dgetrf)->Apply(orders);
BENCHMARK(sgetrf)->Apply(large_orders);
BENCHMARK(zgetrf)->Apply(large_orders);
BENCHMARK(dgetrf_ib)->Apply(large_orders);
BENCHMARK(dgetrfnpi)->Apply(large_orders);
BENCHMARK(dgbtrf)
    ->ArgNames({"n", "band"})
    ->Args({300, 40})
    ->Args({4000, 20})
    ->Args({4000, 40})
    ->Args({4000, 100})
    ->Args({4000, 400})
    ->Args({4000, 1000})
    ->Apply(in_turns);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
