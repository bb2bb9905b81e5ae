// QR factorizations, and their Q generated and applied, against the unthreaded twins and as many threads of the reference.

#include <random>

#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "support/turns.hpp"

namespace nuq::bench {
namespace {

// One matrix with everything its factorization needs, shared by our routines and the reference.
// Many initializers read m, n and lwork, so those must stay declared first.
struct tall_matrix {
  index_t m, n, lwork = 64 * (m + n) + 5000, info = 0;
  // The reference takes pointers to 32-bit integers, so each size is kept in both widths. The
  // largest lwork here, for 200000 by 100, is 12811400 and fits.
  int m32 = static_cast<int>(m), n32 = static_cast<int>(n), lwork32 = static_cast<int>(lwork), info32 = 0;
  std::vector<double> a, original, tau = std::vector<double>(n), work = std::vector<double>(lwork), c;

  explicit tall_matrix(const benchmark::State& state) : m(state.range(0)), n(state.range(1)), a(m * n) {
    std::mt19937 engine(1);
    std::uniform_real_distribution<double> number(-1, 1);
    for (double& value : a) value = number(engine);
    // The right-hand matrix c gets the same numbers and shape as a.
    original = c = a;
  }
  // `call` works on the same matrix every time.
  auto repeated(const auto& call) {
    return in_place{[this] { std::copy(original.begin(), original.end(), a.begin()); }, call};
  }
  auto factor(const auto& geqrf) {
    return repeated([&, this] { geqrf(&m, &n, a.data(), &m, tau.data(), work.data(), &lwork, &info); });
  }
  // Needs the reflectors in a and their factors in tau, so replace_by_factors has to come first. Q
  // is written over the reflectors, which is why they are restored for each run.
  auto generate(const auto& orgqr) {
    return repeated([&, this] { orgqr(&m, &n, &n, a.data(), &m, tau.data(), work.data(), &lwork, &info); });
  }
  // Nothing is restored here. The reflectors in a are the same after the call, and c is multiplied
  // by Q again and again; Q is orthogonal, so its elements don't grow.
  auto apply(const auto& ormqr) {
    return [&, this] { ormqr("L", "N", &m, &n, &n, a.data(), &m, tau.data(), c.data(), &m, work.data(), &lwork, &info); };
  }
  // From now on the matrix is what its factorization leaves.
  void replace_by_factors() {
    // The call also leaves tau, which belongs to these reflectors and is only read by orgqr and
    // ormqr. After this, repeated brings back the factors instead of the random matrix.
    factor(driver::geqrf)();
    original = a;
  }
};

using reference_geqrf = void(int*, int*, double*, int*, double*, double*, int*, int*);
using reference_orgqr = void(int*, int*, int*, double*, int*, double*, double*, int*, int*);
using reference_ormqr = void(const char*, const char*, int*, int*, int*, double*, int*, double*, double*, int*, double*, int*,
                             int*);

auto reference_factorization(tall_matrix& x) {
  return [&x](const reference_library& library) {
    // The symbol is looked up once, when the closure is made, so the lookup is no part of a
    // measured run.
    return x.repeated([&x, geqrf = library.get<reference_geqrf>("dgeqrf_")] {
      geqrf(&x.m32, &x.n32, x.a.data(), &x.m32, x.tau.data(), x.work.data(), &x.lwork32, &x.info32);
    });
  };
}

void geqrf(benchmark::State& state) {
  tall_matrix x(state);
  compare(state, x.factor(driver::geqrf), x.factor(core::xgeqrf), reference_factorization(x));
}

void orgqr(benchmark::State& state) {
  tall_matrix x(state);
  x.replace_by_factors();
  compare(state, x.generate(driver::ungqr), x.generate(core::xungqr), [&](const reference_library& library) {
    return x.repeated([&, orgqr = library.get<reference_orgqr>("dorgqr_")] {
      orgqr(&x.m32, &x.n32, &x.n32, x.a.data(), &x.m32, x.tau.data(), x.work.data(), &x.lwork32, &x.info32);
    });
  });
}

void ormqr(benchmark::State& state) {
  tall_matrix x(state);
  x.replace_by_factors();
  compare(state, x.apply(driver::unmqr), x.apply(core::xunmqr), [&](const reference_library& library) {
    // Like apply, this leaves out the restoring, so that both sides do the same work.
    return [&, ormqr = library.get<reference_ormqr>("dormqr_")] {
      ormqr("L", "N", &x.m32, &x.n32, &x.n32, x.a.data(), &x.m32, x.tau.data(), x.c.data(), &x.m32, x.work.data(), &x.lwork32,
            &x.info32);
    };
  });
}

// The reference is its QR factorization.
void getsqr(benchmark::State& state) {
  tall_matrix x(state);
  // A size of -1 asks for the sizes only: getsqr puts them into t[0] and work[0] and factors
  // nothing. For that answer t needs at least five elements.
  const index_t question = -1;
  std::vector<double> t(5);
  driver::getsqr(&x.m, &x.n, x.a.data(), &x.m, t.data(), &question, x.work.data(), &question, &x.info);
  const index_t tsize = static_cast<index_t>(t[0]), lwork = static_cast<index_t>(x.work[0]);
  std::vector<double> work(lwork);
  // Resized only after t[0] has been read. The closure below takes t.data() when it runs, so it
  // sees the new storage.
  t.resize(tsize);
  const auto factor = [&] { driver::getsqr(&x.m, &x.n, x.a.data(), &x.m, t.data(), &tsize, work.data(), &lwork, &x.info); };
  compare(state, factor, x.factor(core::xgeqrf), reference_factorization(x));
}

void shapes(benchmark::internal::Benchmark* benchmark) {
  // Each pair is m and n, with m no smaller than n, which orgqr needs to make n orthonormal
  // columns of length m.
  benchmark->Args({50, 50})->Args({100, 100})->Args({300, 300})->Args({1000, 1000})->Args({4000, 4000})->Args({4000, 200});
  in_turns(benchmark);
  benchmark->Iterations(5);  // the largest take a second on one thread
}
void tall_shapes(benchmark::internal::Benchmark* benchmark) {
  benchmark->Args({200000, 32})->Args({200000, 100})->Args({5000, 20})->Apply(in_turns);
}
BENCHMARK(geqrf)->Apply(shapes)->Apply(tall_shapes);
BENCHMARK(orgqr)->Apply(shapes);
BENCHMARK(ormqr)->Apply(shapes);
BENCHMARK(getsqr)->Apply(tall_shapes);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
