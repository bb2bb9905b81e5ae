/*
 * Times the exponential of a vector through the library's threader against one direct call of the
 * same kernel on all elements. The kernel is looked up by name in the shared library, and its
 * pointer is handed to the threader.
 */
#include <dlfcn.h>
#include <nuq/vector_math.h>

#include "support/turns.hpp"
#include "threading/local_threads.hpp"

using vector_function = void(int, const double*, double*);

namespace nuq::bench {
namespace {

// The exponential function of a vector, against one call of it.
void exp(benchmark::State& state) {
  // RTLD_NOW binds the library's functions while loading, so none is bound during a measured call.
  void* const library = dlopen("libnuq_vector_math.so", RTLD_NOW);
  auto* const kernel = reinterpret_cast<vector_function*>(dlsym(library, "nuq_vml_kernel_dexp"));
  const int n = static_cast<int>(state.range(0));
  const std::vector<double> a(n, 0.5);
  std::vector<double> r(n);
  constexpr float cost = 10;
  compare_with_twin(
      state, [&] { nuq_vml_serv_threader_d_1i_1o(kernel, n, a.data(), r.data(), cost, library); }, [&] { kernel(n, a.data(), r.data()); });
}
BENCHMARK(exp)->Arg(100)->Arg(1000)->Arg(10000)->Arg(100000)->Arg(1000000)->Apply(in_turns);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
