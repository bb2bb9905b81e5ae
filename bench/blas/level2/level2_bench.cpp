// Matrix-vector routines: small ones, and those that are threaded.

#include "blas/drivers.hpp"
#include "blas/kernels.hpp"
#include "support/other_work.hpp"
#include "support/turns.hpp"

namespace nuq::bench {
namespace {

// Measures matrix-vector routines through the driver, the kernel and the reference. An object of
// this type holds the matrix, both vectors and the sizes in the two integer widths that the
// interfaces need. A benchmark fills it, wraps the call in a generic lambda so that driver and
// kernel get identical arguments, and leaves the timing to compare. The operands are chosen so
// that results stay bounded although every run updates the same vector.
template <class T>
struct operands {
  index_t m, n, one = 1;
  int m32, n32, one32 = 1;
  T alpha{0.5}, beta{0.5};
  std::vector<T> a, x, y;
  // Each row of A sums to n / (m + n), which is below 1. For 4 by 4 the entries are 1/8 and the
  // sum is 0.5, so y goes from 1 to 0.75 and 0.625 and tends to 0.5. Both vectors have the greater
  // length, so that they fit with and without transposition: a 200 by 20000 matrix reads 20000
  // elements of x in one case and 200 in the other.
  operands(index_t m, index_t n)
      : m(m), n(n), m32(m), n32(n), a(m * n, T(1) / T(m + n)), x(std::max(m, n), T(1)), y(std::max(m, n), T(1)) {}
};

template <class T>
using reference_gemv = void(const char*, int*, int*, T*, T*, int*, T*, int*, T*, T*, int*);

template <class T>
void gemv(benchmark::State& state, const char* trans, const char* reference) {
  operands<T> p(state.range(0), state.range(1));
  // Not mentioned again, but it has to be a named local: the load must last until compare returns.
  const other_work others(state.range(2));
  const auto run = [&](const auto& gemv) {
    gemv(trans, &p.m, &p.n, &p.alpha, p.a.data(), &p.m, p.x.data(), &p.one, &p.beta, p.y.data(), &p.one);
  };
  compare(
      state, [&] { run(driver::gemv); }, [&] { run(xgemv); },
      [&](const reference_library& library) {
        // The symbol is looked up when the closure is made, not each time it runs.
        return [&p, trans, gemv = library.get<reference_gemv<T>>(reference)] {
          gemv(trans, &p.m32, &p.n32, &p.alpha, p.a.data(), &p.m32, p.x.data(), &p.one32, &p.beta, p.y.data(), &p.one32);
        };
      });
}

void dgemv(benchmark::State& state, const char* trans) { gemv<double>(state, trans, "dgemv_"); }
void zgemv(benchmark::State& state, const char* trans) { gemv<cdouble>(state, trans, "zgemv_"); }

// Ones on the diagonal and zeros beside it: x stays as it is, however often it is multiplied.
void dtrmv(benchmark::State& state) {
  operands<double> p(state.range(0), state.range(0));
  // The diagonal is cleared too. That does no harm, because the third argument "U" declares a unit
  // diagonal, which the routine takes as ones without reading it.
  std::fill(p.a.begin(), p.a.end(), 0);
  const auto run = [&](const auto& trmv) { trmv("U", "N", "U", &p.n, p.a.data(), &p.n, p.x.data(), &p.one); };
  compare(
      state, [&] { run(driver::trmv); }, [&] { run(xtrmv); },
      [&](const reference_library& library) {
        const auto trmv =
            library.get<void(const char*, const char*, const char*, int*, double*, int*, double*, int*)>("dtrmv_");
        return [&p, trmv] { trmv("U", "N", "U", &p.n32, p.a.data(), &p.n32, p.x.data(), &p.one32); };
      });
}

// All entries of the matrix are equal, so it is symmetric as it stands, and only its upper
// triangle is referenced. Each row sums to 0.5, so y tends to 0.5 here too.
void dsymv(benchmark::State& state) {
  operands<double> p(state.range(0), state.range(0));
  const auto run = [&](const auto& symv) {
    symv("U", &p.n, &p.alpha, p.a.data(), &p.n, p.x.data(), &p.one, &p.beta, p.y.data(), &p.one);
  };
  compare(
      state, [&] { run(driver::symv); }, [&] { run(xsymv); },
      [&](const reference_library& library) {
        const auto symv =
            library.get<void(const char*, int*, double*, double*, int*, double*, int*, double*, double*, int*)>("dsymv_");
        return [&p, symv] {
          symv("U", &p.n32, &p.alpha, p.a.data(), &p.n32, p.x.data(), &p.one32, &p.beta, p.y.data(), &p.one32);
        };
      });
}

// Rows, columns, other programs that compute.
void shapes(benchmark::internal::Benchmark* benchmark) {
  // These seven shapes run without other programs; the three orders below run beside 0, 1 and 2 of
  // them, which adds nine rows.
  for (const auto& [m, n] : {std::pair{4, 4}, {16, 16}, {32, 32}, {120, 120}, {8000, 8000}, {200, 20000}, {20000, 60}})
    benchmark->Args({m, n, 0});
  for (const int programs : {0, 1, 2}) {
    for (const int n : {400, 600, 1000}) benchmark->Args({n, n, programs});
  }
  in_turns(benchmark);
}
// The captured string becomes the trans argument, and the middle word only names the row.
BENCHMARK_CAPTURE(dgemv, n, "N")->Apply(shapes);
BENCHMARK_CAPTURE(dgemv, t, "T")->Apply(shapes);
BENCHMARK_CAPTURE(zgemv, n, "N")->Apply(shapes);
BENCHMARK_CAPTURE(zgemv, t, "T")->Apply(shapes);
// A single argument, the order: these two routines take square matrices and start no other
// programs.
BENCHMARK(dtrmv)->Arg(128)->Arg(500)->Arg(1000)->Arg(1280)->Arg(8000)->Apply(in_turns);
BENCHMARK(dsymv)->Arg(144)->Arg(1440)->Arg(8000)->Apply(in_turns);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
