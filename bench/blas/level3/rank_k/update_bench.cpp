// Updates of a triangle and products with a symmetric matrix, against the reference and against the plain product of matrices
// of the same shapes: `of_gemm` is the share of its rate.

#include "blas/drivers.hpp"
#include "support/turns.hpp"

namespace nuq::bench {
namespace {

// Measures updates of a triangle and symmetric products, and relates their rate to that of a
// general product of the same shapes. Each benchmark builds these operands, which also sets the
// number of threads, and calls compare_rates with its own routine, its share of the work and a
// function that calls the reference. There the general product takes the place that compare gives
// to the kernel, and the counters are renamed to match. The registered rows supply n, k and the
// number of threads.
template <class T>
struct operands {
  operands(benchmark::State& state, index_t columns_of_b)
      : n(state.range(0)),
        k(state.range(1)),
        threads(static_cast<int>(state.range(2))),
        a(n * k, T{1}),
        b(k * columns_of_b, T{1}),
        c(n * std::max(n, columns_of_b)) {
    // Holds for the routine and for the general product alike, as both run through drivers after
    // this point.
    nuq_serv_domain_set_num_threads(threads, NUQ_DOMAIN_BLAS);
  }

  // Declared before the vectors because members are initialised in this order, whatever the
  // constructor's list says; n32 and k32 depend on it as well.
  index_t n, k;
  int threads;
  int n32 = static_cast<int>(n), k32 = static_cast<int>(k);
  T one{1}, zero{0};
  std::vector<T> a, b, c;
};

// `work` is the routine's share of the plain product's operations.
template <class T, class Ours, class Call>
void compare_rates(benchmark::State& state, operands<T>& x, double work, const char* reference, const Ours& ours,
                   const Call& call_reference) {
  // The second callable multiplies a, n by k, with b, k by n, and fills all of c, where an update
  // fills only a triangle.
  compare(
      state, ours,
      [&] { driver::gemm("N", "N", &x.n, &x.n, &x.k, &x.one, x.a.data(), &x.n, x.b.data(), &x.k, &x.zero, x.c.data(), &x.n); },
      [&](const reference_library& library) {
        // The reference keeps its own number of threads, which the library's setting doesn't
        // reach.
        library.get<void(int)>("openblas_set_num_threads")(x.threads);
        // The symbol is fetched under the placeholder type void(), since signatures differ between
        // routines. call_reference must cast it back to the true one before the call.
        return [&, routine = library.get<void()>(reference)] { call_reference(routine); };
      });
  auto& counters = state.counters;
  // Turns a ratio of times into a ratio of rates. An update with half the operations that takes
  // half the time has a times_kernel of 2, and 2 * 0.5 = 1 means the same rate.
  counters["of_gemm"] = counters["times_kernel"] * work;
  counters["gemm_us"] = counters["kernel_us"];
  // Erased only now that both values have been copied under their new names.
  counters.erase("times_kernel");
  counters.erase("kernel_us");
  const double products = static_cast<double>(x.n) * static_cast<double>(x.n) * static_cast<double>(x.k);
  // For real n = k = 1000 and work 0.5 this is 1e6 divided by the microseconds, so 10000 us give
  // 100 gflops.
  counters["gflops"] = (is_complex<T> ? 8e-3 : 2e-3) * work * products / counters["us"];
}

// syrk, and herk for complex matrices.
template <class T>
void rank_k(benchmark::State& state, const char* reference) {
  using R = real_of<T>;
  operands<T> x(state, state.range(0));
  // herk takes real factors even for complex matrices; for real types R is T itself, so the same
  // two variables serve syrk.
  R one = 1, zero = 0;
  compare_rates(
      state, x, 0.5, reference,
      [&] {
        // Decided at compile time, so only the branch that suits T is instantiated.
        if constexpr (is_complex<T>)
          driver::herk("L", "N", &x.n, &x.k, &one, x.a.data(), &x.n, &zero, x.c.data(), &x.n);
        else
          driver::syrk("L", "N", &x.n, &x.k, &one, x.a.data(), &x.n, &zero, x.c.data(), &x.n);
      },
      [&](void (*routine)()) {
        using update = void(const char*, const char*, int*, int*, R*, T*, int*, R*, T*, int*);
        // Back to the real signature, with alpha and beta as pointers to R.
        reinterpret_cast<update*>(routine)("L", "N", &x.n32, &x.k32, &one, x.a.data(), &x.n32, &zero, x.c.data(), &x.n32);
      });
}

// syr2k, and her2k for complex matrices: as much work as the plain product.
template <class T>
void rank_2k(benchmark::State& state, const char* reference) {
  using R = real_of<T>;
  operands<T> x(state, state.range(0));
  // Only beta is real in her2k; alpha has the type of the matrices and comes from the operands.
  R zero = 0;
  compare_rates(
      state, x, 1, reference,
      [&] {
        const auto run = [&](const auto& routine) {
          // Here b is read as n by k with leading dimension n, while the general product reads it
          // as k by n. Both need n * k elements, and all of them are one.
          routine("L", "N", &x.n, &x.k, &x.one, x.a.data(), &x.n, x.b.data(), &x.n, &zero, x.c.data(), &x.n);
        };
        if constexpr (is_complex<T>)
          run(driver::her2k);
        else
          run(driver::syr2k);
      },
      [&](void (*routine)()) {
        using update = void(const char*, const char*, int*, int*, T*, T*, int*, T*, int*, R*, T*, int*);
        reinterpret_cast<update*>(routine)("L", "N", &x.n32, &x.k32, &x.one, x.a.data(), &x.n32, x.b.data(), &x.n32, &zero,
                                           x.c.data(), &x.n32);
      });
}

template <class T>
void symm(benchmark::State& state, const char* reference) {
  // The symmetric matrix is n by n but a holds n * k elements, so the rows must pass k equal to n,
  // as squares does. The general product then has the same shape, and the share of work is 1.
  operands<T> x(state, state.range(0));
  compare_rates(
      state, x, 1, reference,
      [&] { driver::symm("L", "L", &x.n, &x.n, &x.one, x.a.data(), &x.n, x.b.data(), &x.n, &x.zero, x.c.data(), &x.n); },
      [&](void (*routine)()) {
        using product = void(const char*, const char*, int*, int*, T*, T*, int*, T*, int*, T*, T*, int*);
        reinterpret_cast<product*>(routine)("L", "L", &x.n32, &x.n32, &x.one, x.a.data(), &x.n32, x.b.data(), &x.n32, &x.zero,
                                            x.c.data(), &x.n32);
      });
}

void ssyrk(benchmark::State& state) { rank_k<float>(state, "ssyrk_"); }
void dsyrk(benchmark::State& state) { rank_k<double>(state, "dsyrk_"); }
void cherk(benchmark::State& state) { rank_k<cfloat>(state, "cherk_"); }
void zherk(benchmark::State& state) { rank_k<cdouble>(state, "zherk_"); }
void dsyr2k(benchmark::State& state) { rank_2k<double>(state, "dsyr2k_"); }
void zher2k(benchmark::State& state) { rank_2k<cdouble>(state, "zher2k_"); }
void dsymm(benchmark::State& state) { symm<double>(state, "dsymm_"); }
void zsymm(benchmark::State& state) { symm<cdouble>(state, "zsymm_"); }

// n, k, threads
void updates(benchmark::internal::Benchmark* benchmark) {
  // Five shapes, each on one thread and on eight, make ten rows.
  for (const auto& [n, k] : {std::pair<int64_t, int64_t>{50, 50}, {200, 20000}, {1000, 64}, {1000, 1000}, {4000, 4000}})
    for (int64_t threads : {1, 8}) benchmark->Args({n, k, threads});
  in_turns(benchmark);
}
void squares(benchmark::internal::Benchmark* benchmark) {
  // The order is passed twice, as n and as k, to give symm the square operands it needs.
  for (int64_t n : {50, 1000, 4000})
    for (int64_t threads : {1, 8}) benchmark->Args({n, n, threads});
  in_turns(benchmark);
}
BENCHMARK(ssyrk)->Apply(updates);
BENCHMARK(dsyrk)->Apply(updates);
BENCHMARK(cherk)->Apply(updates);
BENCHMARK(zherk)->Apply(updates);
BENCHMARK(dsyr2k)->Apply(updates);
BENCHMARK(zher2k)->Apply(updates);
BENCHMARK(dsymm)->Apply(squares);
BENCHMARK(zsymm)->Apply(squares);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
