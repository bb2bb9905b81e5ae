// Cholesky factorizations and triangular inverses against OpenBLAS and the unthreaded twins; packed forms and fronts against
// one thread.

#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "support/turns.hpp"
#include "threading/local_threads.hpp"

namespace nuq::bench {
namespace {

// A matrix that has a factor and an inverse, and which a call overwrites.
struct definite {
  // Fills the matrix with 0.1 and puts n on the diagonal. The rest of a row adds up to less than
  // n, 4.9 against 50 for order 50, so the matrix is positive definite and its triangle has an
  // inverse.
  explicit definite(index_t order) : n(order), original(n * n, 0.1) {
    for (index_t i = 0; i < n; ++i) original[i * (n + 1)] = static_cast<double>(n);
    a = original;
  }
  // Pairs a call with a step that copies the original back, as the factor or inverse lands in a
  // and a second run would otherwise work on that. The closure holds this object's address, so the
  // object must stay in place until the comparison is done.
  auto repeated(const auto& call) {
    return in_place{[this] { std::copy(original.begin(), original.end(), a.begin()); }, call};
  }

  index_t n, info = 0;
  // OpenBLAS is called here with 32-bit integers, so it gets its own copy of the order and its own
  // status.
  int n32 = static_cast<int>(n), info32 = 0;
  std::vector<double> original, a;
};

void potrf(benchmark::State& state) {
  definite x(state.range(0));
  const auto by = [&](const auto& routine) { return x.repeated([&] { routine("L", &x.n, x.a.data(), &x.n, &x.info); }); };
  compare(state, by(driver::potrf), by(core::xpotrf), [&](const reference_library& openblas) {
    // The routine is looked up once, outside the repeated call. It needs the 32-bit arguments but
    // the same matrix and the same restoring as ours.
    return x.repeated([&, call = openblas.get<void(const char*, int*, double*, int*, int*)>("dpotrf_")] {
      call("L", &x.n32, x.a.data(), &x.n32, &x.info32);
    });
  });
}

void trtri(benchmark::State& state) {
  definite x(state.range(0));
  // Inverts the lower triangle with its stored diagonal, which holds n and so has no zero.
  const auto by = [&](const auto& routine) { return x.repeated([&] { routine("L", "N", &x.n, x.a.data(), &x.n, &x.info); }); };
  compare(state, by(driver::trtri), by(core::xtrtri), [&](const reference_library& openblas) {
    return x.repeated([&, call = openblas.get<void(const char*, const char*, int*, double*, int*, int*)>("dtrtri_")] {
      call("L", "N", &x.n32, x.a.data(), &x.n32, &x.info32);
    });
  });
}

// The factor is the identity, which costs as much as any other.
void pptrs(benchmark::State& state) {
  const index_t n = state.range(0), nrhs = state.range(1);
  // With the identity as factor, a solve leaves b all ones, so runs can follow each other without
  // a copy.
  std::vector<double> ap(n * (n + 1) / 2), b(n * nrhs, 1);
  // Column j of the packed lower triangle has n - j entries, so the diagonals move closer
  // together: 0, 4, 7 and 9 for n = 4. The step uses j before it is raised; the other way round it
  // would be one short.
  for (index_t j = 0, diagonal = 0; j < n; diagonal += n - j, ++j) ap[diagonal] = 1;
  index_t info;
  const auto by = [&](const auto& routine) { return [&] { routine("L", &n, &nrhs, ap.data(), b.data(), &n, &info); }; };
  compare_with_twin(state, by(driver::pptrs), by(core::xpptrs));
}

void pptrf(benchmark::State& state) {
  const index_t n = state.range(0);
  std::vector<double> original(n * (n + 1) / 2, 0.1), ap(original.size());
  // The same kind of definite matrix as above, in packed form.
  for (index_t j = 0, diagonal = 0; j < n; diagonal += n - j, ++j) original[diagonal] = static_cast<double>(n);
  index_t info;
  const auto by = [&](const auto& routine) {
    // The factor replaces the packed matrix, so the original is copied back before it is factored
    // again.
    return in_place{[&] { std::copy(original.begin(), original.end(), ap.begin()); },
                    [&] { routine("L", &n, ap.data(), &info); }};
  };
  compare_with_twin(state, by(driver::pptrf), by(core::xpptrf));
}

// Factors the first columns of a packed front, as many as the second argument says. Both sides
// call the same routine and differ in the threads it may use.
void front(benchmark::State& state) {
  const index_t n = state.range(0), factored = state.range(1);
  std::vector<double> original(n * (n + 1) / 2, 0.1), ap(original.size());
  for (index_t j = 0, diagonal = 0; j < n; diagonal += n - j, ++j) original[diagonal] = static_cast<double>(n);
  double* const unused = nullptr;
  const auto restore = [&] { std::copy(original.begin(), original.end(), ap.begin()); };
  const auto factor = [&] { nuq_lapack_dspffrt2(ap.data(), &n, &factored, unused, unused); };
  compare_with_twin(state, in_place{restore, factor}, in_place{restore, [&] {
                                                                 // Limits the threads for this scope alone, so the
                                                                 // other side keeps its own number in later runs.
                                                                 const local_threads alone(1);
                                                                 factor();
                                                               }});
}

void orders(benchmark::internal::Benchmark* benchmark) {
  for (const int n : {50, 200, 300, 500, 1000, 2000, 3000}) benchmark->Arg(n);
  benchmark->Apply(in_turns);
  // Five iterations for each order, set after in_turns has been applied.
  benchmark->Iterations(5);
}
// Settings belong to the whole family, so the order added last gets the same turns and iterations.
BENCHMARK(potrf)->Apply(orders)->Arg(4000);
BENCHMARK(trtri)->Apply(orders);
BENCHMARK(pptrf)->Arg(400)->Arg(1500)->Arg(4000)->Apply(in_turns);
// From fronts with a single factored column to one with a quarter of its 2000 columns factored.
BENCHMARK(front)
    ->ArgNames({"n", "factored"})
    ->Args({120, 8})
    ->Args({120, 60})
    ->Args({450, 1})
    ->Args({450, 8})
    ->Args({450, 150})
    ->Args({2000, 500})
    ->Apply(in_turns);
BENCHMARK(pptrs)
    ->ArgNames({"n", "nrhs"})
    ->Args({500, 1})
    ->Args({1500, 1})
    ->Args({1500, 16})
    ->Args({1500, 64})
    ->Args({2000, 500})
    ->Apply(in_turns);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
