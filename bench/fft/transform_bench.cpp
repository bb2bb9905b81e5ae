/*
 * Registers benchmarks of complex and real transforms on 1 and 8 threads and times each against
 * our own on one thread and against FFTW. Tables of named problems are registered before main()
 * starts. For each one a function prepares our descriptor and arrays and gives three functions to
 * the comparison; the last of them makes the FFTW plan for the same problem and returns the call
 * to be timed. Our interface takes the contiguous length first and FFTW takes it last, so each
 * problem is turned round on its way there.
 */
#include <nuq/fft.h>

#include <complex>
#include <cstring>

#include "blas/round_up.hpp"
#include "support/turns.hpp"
#include "threading/local_threads.hpp"

// Against FFTW with measured plans, on as many threads. "kernel" is our transform on one thread.
namespace nuq::bench {
namespace {

using index_t = std::int64_t;

struct shape {
  std::vector<index_t> lengths;  // the first one contiguous
  index_t transforms;
};

// The threads of FFTW have to be initialised before anything else is called, and their number
// holds for the plans made afterwards. So this comes before each planning.
reference_library load_fftw(int threads) {
  const reference_library fftw("libfftw3_omp.so.3", "libfftw3-double3");
  fftw.get<int()>("fftw_init_threads")();
  fftw.get<void(int)>("fftw_plan_with_nthreads")(threads);
  return fftw;
}

auto fftw(const shape& s, int threads) {
  const reference_library fftw = load_fftw(threads);
  using plan_many = void*(int, const int*, int, void*, const int*, int, int, void*, const int*, int, int, int, unsigned);
  auto* const plan = fftw.get<plan_many>("fftw_plan_many_dft");
  auto* const execute = fftw.get<void(void*)>("fftw_execute");
  // Reversed, because FFTW expects the contiguous dimension last: {4, 6} here is {6, 4} there.
  std::vector<int> lengths(s.lengths.rbegin(), s.lengths.rend());
  index_t points = 1;
  for (const int n : lengths) points *= n;
  auto* const x = static_cast<std::complex<double>*>(std::aligned_alloc(64, points * s.transforms * 16));
  // The transforms lie one behind the other: stride 1 within each and `points` from one to the
  // next. Input and output are the same array, -1 is the forward direction and the flags 0 ask for
  // a measured plan.
  void* const made = plan(static_cast<int>(lengths.size()), lengths.data(), static_cast<int>(s.transforms), x, nullptr, 1,
                          static_cast<int>(points), x, nullptr, 1, static_cast<int>(points), -1, 0);
  // Only after planning, which runs trials in the array and overwrites it. Zeros stay zeros
  // however often the transform is repeated in place, so no value can overflow.
  std::fill_n(x, points * s.transforms, 0);
  return [=] { execute(made); };
}

void transform(benchmark::State& state, const shape& s, int threads) {
  const local_threads limit(threads);
  nuq_dft_handle handle;
  DftCreateDescriptor_d_md(&handle, NUQ_DFT_COMPLEX, static_cast<index_t>(s.lengths.size()), s.lengths.data());
  // Between creation and commit, as the commit prepares the transform from the values set until
  // then.
  DftSetValue(handle, NUQ_DFT_TRANSFORMS, s.transforms);
  DftCommitDescriptor(handle);
  // Counts all transforms together, unlike `points` in fftw(), which is the size of one.
  index_t points = s.transforms;
  for (const index_t n : s.lengths) points *= n;
  auto* const x = static_cast<std::complex<double>*>(std::aligned_alloc(64, points * 16));
  std::fill_n(x, points, 0);
  // The third function only prepares: it loads FFTW, makes the plan and returns the call to be
  // measured.
  compare(
      state, [&] { DftComputeForward(handle, x); },
      [&] {
        // Lowers the limit for this call only; at the end of the block the one set above holds
        // again.
        const local_threads alone(1);
        DftComputeForward(handle, x);
      },
      [&] { return fftw(s, threads); });
  std::free(x);
  DftFreeDescriptor(&handle);
}

// Rows of n reals and their frequencies, in arrays of their own.
struct plane {
  index_t n, rows;
  bool backward;
  // The frequencies of n reals are conjugate in pairs, so n / 2 + 1 of them suffice: 5 for 8 and
  // 15 for 29. As doubles these are at least n, 30 for 29, so an array of this size can hold the
  // reals too.
  index_t frequencies() const { return (n / 2 + 1) * rows; }
};

auto fftw(const plane& p, int threads) {
  const reference_library fftw = load_fftw(threads);
  using plan = void*(int, int, void*, void*, unsigned);
  auto* const make = fftw.get<plan>(p.backward ? "fftw_plan_dft_c2r_2d" : "fftw_plan_dft_r2c_2d");
  auto* const execute = fftw.get<void(void*)>("fftw_execute");
  // aligned_alloc asks for a size that is a multiple of the alignment. 29 x 29 needs 435 * 16 =
  // 6960 bytes, which become 6976.
  auto* const from = std::aligned_alloc(64, round_up<index_t>(p.frequencies() * 16, 64));
  auto* const to = std::aligned_alloc(64, round_up<index_t>(p.frequencies() * 16, 64));
  // Rows first: FFTW halves the last dimension, which has to be the one with the n reals.
  void* const made = make(static_cast<int>(p.rows), static_cast<int>(p.n), from, to, 0);
  std::memset(from, 0, p.frequencies() * 16);
  return [=] { execute(made); };
}

void transform_plane(benchmark::State& state, const plane& p, int threads) {
  const local_threads limit(threads);
  nuq_dft_handle handle;
  // The contiguous length first, the other way round than for FFTW.
  const index_t lengths[] = {p.n, p.rows};
  DftCreateDescriptor_d_md(&handle, NUQ_DFT_REAL, 2, lengths);
  DftSetValue(handle, NUQ_DFT_PLACEMENT, NUQ_DFT_NOT_IN_PLACE);
  DftCommitDescriptor(handle);
  // Both have the size of the frequencies, so either can be the side with the reals and one pair
  // serves both directions.
  std::vector<std::complex<double>> from(p.frequencies()), to(p.frequencies());
  const auto call = [&] { (p.backward ? DftComputeBackward : DftComputeForward)(handle, from.data(), to.data()); };
  compare(
      state, call,
      [&] {
        const local_threads alone(1);
        call();
      },
      [&] { return fftw(p, threads); });
  DftFreeDescriptor(&handle);
}

// The length of a row, the number of rows and whether it goes back from frequencies to reals. 29
// stands for odd lengths, whose last frequency has a partner, unlike that of an even one.
const std::pair<const char*, plane> planes[] = {
    {"8 x 8 reals", {8, 8, false}},         {"8 x 8 reals back", {8, 8, true}},     {"29 x 29 reals", {29, 29, false}},
    {"29 x 29 reals back", {29, 29, true}}, {"512 x 512 reals", {512, 512, false}}, {"512 x 512 reals back", {512, 512, true}},
};

const std::pair<const char*, shape> shapes[] = {
    {"1000 lines of 1024", {{1024}, 1000}},
    {"one line of 60000", {{60000}, 1}},
    {"one line of 2^15", {{1 << 15}, 1}},
    {"one line of 2^16", {{1 << 16}, 1}},
    {"one line of 2^17", {{1 << 17}, 1}},
    {"one line of 2^20", {{1 << 20}, 1}},
    {"2048 x 2048", {{2048, 2048}, 1}},
    {"256 x 256 x 256", {{256, 256, 256}, 1}},
    {"8", {{8}, 1}},
    {"16", {{16}, 1}},
    {"35", {{35}, 1}},
    {"64", {{64}, 1}},
    {"99", {{99}, 1}},
    {"100", {{100}, 1}},
    {"125", {{125}, 1}},
    {"8 lines of 16", {{16}, 8}},
    {"100 lines of 8", {{8}, 100}},
    {"1024", {{1024}, 1}},
    {"64 x 64", {{64, 64}, 1}},
    {"64 x 64 x 64", {{64, 64, 64}, 1}},
};

// The size of the table is deduced from the array. Names end in the number of threads, as in "64 x
// 64/8", which tells the two runs of a problem apart and serves to filter them.
template <class Problem, class Run, std::size_t count>
void add(const std::pair<const char*, Problem> (&problems)[count], const Run& run) {
  for (const int threads : {1, 8}) {
    for (const auto& [name, problem] : problems) {
      benchmark::RegisterBenchmark((std::string(name) + "/" + std::to_string(threads)).c_str(), run, problem, threads)
          ->UseManualTime()
          ->Iterations(5)
          ->Unit(benchmark::kMicrosecond);
    }
  }
}

// Its initialiser runs before main(), so the benchmarks are known when the library looks for them.
// It must stay below both tables: variables in one source file are initialised from top to bottom,
// and the vectors in `shapes` are built at run time.
[[maybe_unused]] const bool registered = [] {
  add(shapes, transform);
  add(planes, transform_plane);
  return true;
}();

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
