// The way to eigenvalues and eigenvectors: of symmetric matrices beside the reference, of pairs of complex matrices and of band
// matrices beside one thread.

#include <random>

#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "support/turns.hpp"
#include "threading/local_threads.hpp"

namespace nuq::bench {
namespace {

// The seed is fixed, so each call gives the same sequence, and both sides of a comparison get
// equal data. A complex element is assigned from one real number.
template <class T>
std::vector<T> random_numbers(index_t count) {
  std::mt19937 engine(1);
  std::uniform_real_distribution<double> number(-1, 1);
  std::vector<T> values(count);
  for (T& value : values) value = number(engine);
  return values;
}

// The lower triangle of a matrix, which is overwritten and restored.
struct symmetric {
  // One work array serves all the routines: hetrd is told of 64 n elements, dsyevd of the whole.
  // At n = 300 there are 300000 elements, while dsyevd with vectors needs 1 + 6n + 2n^2 = 181801.
  explicit symmetric(index_t order)
      : n(order), original(random_numbers<double>(n * n)), a(original), work(3 * n * n + 100 * n) {}
  // The copy back is needed because each reduction destroys a. The closure holds this, so the
  // object must stay where it is for as long as the result is used.
  auto repeated(const auto& call) {
    return in_place{[this] { std::copy(original.begin(), original.end(), a.begin()); }, call};
  }

  index_t n, info = 0;
  const std::vector<double> original;
  // These initializers read n and d, so n has to be declared before them and d before e and tau.
  std::vector<double> a, work, d = std::vector<double>(n), e = d, tau = d;
};

// Only two sides are measured here, ours and the reference, with no unthreaded twin.
void row(benchmark::State& state, const auto& ours, const auto& prepare) {
  spin_briefly();
  reference_process reference(prepare);
  regain_pages(ours);
  take_turns(state, ours, reference);
}

void sytrd(benchmark::State& state) {
  symmetric s(state.range(0));
  const index_t lwork = 64 * s.n;
  const auto reduce = [&] {
    driver::hetrd("L", &s.n, s.a.data(), &s.n, s.d.data(), s.e.data(), s.tau.data(), s.work.data(), &lwork, &s.info);
  };
  row(state, s.repeated(reduce), [&](const reference_library& openblas) {
    using function = void(const char*, const int*, double*, const int*, double*, double*, double*, double*, const int*, int*);
    return s.repeated([&s, call = openblas.get<function>("dsytrd_")] {
      // The reference takes 32-bit integers, so the sizes are narrowed into locals, and info is a
      // local int because s.info is an index_t.
      const int n = static_cast<int>(s.n), lwork = 64 * n;
      int info;
      call("L", &n, s.a.data(), &n, s.d.data(), s.e.data(), s.tau.data(), s.work.data(), &lwork, &info);
    });
  });
}

// All eigenvalues and eigenvectors.
void syevd(benchmark::State& state) {
  symmetric s(state.range(0));
  // Mode 2 asks laed0 for the eigenvalues and eigenvectors of the tridiagonal matrix itself; unmqr
  // turns them into those of the full matrix afterwards.
  const index_t n = s.n, lwork = 64 * n, mode = 2, below = n - 1;
  std::vector<double> vectors(n * n);
  std::vector<index_t> iwork(5 * n + 3);
  const auto solve = [&] {
    // The steps depend on each other: hetrd leaves the tridiagonal matrix in d and e and its
    // reflectors in a and tau, laed0 uses up d and e, and unmqr needs both the reflectors and the
    // finished vectors.
    driver::hetrd("L", &n, s.a.data(), &n, s.d.data(), s.e.data(), s.tau.data(), s.work.data(), &lwork, &s.info);
    driver::laed0(&mode, &n, &n, s.d.data(), s.e.data(), vectors.data(), &n, vectors.data(), &n, s.work.data(), iwork.data(),
                  &s.info);
    // With "L" the reflectors start below the first subdiagonal, so Q leaves the first row alone.
    // At n = 300 it is of order 299 and is applied to rows 2 to 300 of all 300 vectors, hence the
    // + 1 on both matrices.
    driver::unmqr("L", "N", &below, &n, &below, s.a.data() + 1, &n, s.tau.data(), vectors.data() + 1, &n, s.work.data(), &lwork,
                  &s.info);
  };
  row(state, s.repeated(solve), [&](const reference_library& openblas) {
    using function =
        void(const char*, const char*, const int*, double*, const int*, double*, double*, const int*, int*, const int*, int*);
    return s.repeated([&s, &iwork, call = openblas.get<function>("dsyevd_")] {
      const int n = static_cast<int>(s.n), lwork = static_cast<int>(s.work.size()), liwork = 5 * n + 3;
      int info;
      call("V", "L", &n, s.a.data(), &n, s.d.data(), s.work.data(), &lwork, reinterpret_cast<int*>(iwork.data()), &liwork,
           &info);
    });
  });
}

// A pair of matrices, the second one triangular: to Hessenberg and triangular form, and its eigenvalues with Q and Z.
void gghrd_hgeqz(benchmark::State& state) {
  // The range from first to n covers the whole matrix, so no part is taken as triangular already.
  const index_t n = state.range(0), first = 1;
  const std::vector<cdouble> a = random_numbers<cdouble>(n * n);
  std::vector<cdouble> h(n * n), t(n * n), q(n * n), z(n * n), alpha(n), beta(n), work(n);
  std::vector<double> rwork(n);
  index_t info;
  const auto solve = [&] {
    // Both matrices are overwritten, so each solve begins with fresh copies. They are made inside
    // the closure and count in the time of both sides alike.
    h = t = a;
    // Index i * (n + 1) walks the diagonal. Adding 2 moves its values from [-1, 1] to [1, 3], so
    // the triangular matrix is never singular.
    for (index_t i = 0; i < n; ++i) t[i * (n + 1)] += 2;
    driver::gghrd("I", "I", &n, &first, &n, h.data(), &n, t.data(), &n, q.data(), &n, z.data(), &n, &info);
    // "V" multiplies onto the Q and Z that gghrd started from the identity with "I", so gghrd has
    // to come first.
    driver::hgeqz("S", "V", "V", &n, &first, &n, h.data(), &n, t.data(), &n, alpha.data(), beta.data(), q.data(), &n, z.data(),
                  &n, work.data(), &n, rwork.data(), &info);
  };
  compare_with_twin(state, solve, [&] {
    // The twin is the same code held to one thread for as long as alone lives, not a separate core
    // routine.
    const local_threads alone(1);
    solve();
  });
}

// A band matrix with as many diagonals on either side, to bidiagonal form with Q and P.
void gbbrdm(benchmark::State& state) {
  const index_t n = state.range(0), k = state.range(1), layout = 1, lwork = 1000 * k + 100 * n;
  const std::vector<double> values = random_numbers<double>(n * n);
  std::vector<double> a(n * n), q(n * n), p(n * n), work(lwork);
  index_t info;
  const auto reduce = [&] {
    std::fill(a.begin(), a.end(), 0);
    for (index_t j = 0; j < n; ++j) {
      // Only elements with |i - j| <= k are copied, cut off at the edges. With k = 8, column 5
      // gets rows 0 to 13 and column 100 rows 92 to 108. The fill before it clears what the last
      // reduction left outside the band.
      for (index_t i = std::max<index_t>(0, j - k); i < std::min(n, j + k + 1); ++i) a[i + j * n] = values[i + j * n];
    }
    driver::gbbrdm("B", &layout, &n, &n, &n, &k, &k, a.data(), &n, q.data(), &n, p.data(), &n, a.data(), &n, work.data(),
                   &lwork, &info);
  };
  compare_with_twin(state, reduce, [&] {
    const local_threads alone(1);
    reduce();
  });
}

void orders(benchmark::internal::Benchmark* benchmark) {
  benchmark->Arg(300)->Arg(1000)->Arg(2000)->Arg(3000)->Apply(in_turns);
  // Set after in_turns, so that this count is the one that holds.
  benchmark->Iterations(3);  // the largest take seconds
}
// Order 4000 is added for the reduction alone; syevd stops at 3000.
BENCHMARK(sytrd)->Apply(orders)->Arg(4000);
BENCHMARK(syevd)->Apply(orders);
BENCHMARK(gghrd_hgeqz)->Arg(500)->Arg(1000)->Apply(in_turns)->Iterations(1);
BENCHMARK(gbbrdm)->Args({1000, 8})->Args({1000, 32})->Args({2000, 32})->Apply(in_turns)->Iterations(3);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
