// Functions of vectors on several threads. The vector-math layer hands over a kernel that works on consecutive elements; each
// thread calls it once on a run of them, in the state of the thread that called.

#include <dlfcn.h>
#include <link.h>
#include <nuq/service.h>
#include <nuq/vector_math.h>
#include <omp.h>

#include <atomic>
#include <new>
#include <tuple>

#include "blas/split.hpp"
#include "platform/core/services.h"
#include "threading/exported_function.hpp"
#include "threading/found_once.hpp"
#include "threading/team.hpp"

extern "C" {
// Lowers the count to what n elements of that cost are worth, and returns it.
NUQ_VISIBLE int nuq_vml_serv_GetMinN(int* threads, int n, float cost);
// Finds the functions by which the kernel library tells and takes a thread's state, or ends the process.
NUQ_VISIBLE void nuq_vml_serv_LoadFunctions(void* library, void** get_error_callback, void** set_error_callback,
                                            void** get_mode, void** set_mode, void** set_input_pointer, void** get_error_status,
                                            void** set_error_status);
NUQ_VISIBLE int nuq_vml_serv_openmp_get_num_procs();
}

namespace nuq {
namespace {

// What the kernel library keeps for each thread.
struct kernel_state {
  using callback = void*;
  callback (*get_error_callback)();
  void* (*set_error_callback)(callback);
  std::uint32_t (*get_mode)();
  std::uint32_t (*set_mode)(std::uint32_t);
  const void* (*set_input_pointer)(const void*);
  int (*get_error_status)();
  int (*set_error_status)(int);
};

// The further apart two processors stand, the less work a thread needs to be worth its start.
float find_work_per_thread() {
  const int packages = nuq_serv_get_ncpus(), cores = packages * nuq_serv_get_ncorespercpu(),
            logical = nuq_serv_get_nlogicalcores();
  if (logical == 1) return 0;
  const int on_core = logical / cores, in_package = logical / packages, cores_in_package = cores / packages;
  const double others = logical - 1;
  const auto elsewhere = static_cast<float>(in_package * (packages - 1) / others);
  const auto near = static_cast<float>((cores_in_package - 1) * on_core / others);
  const auto same = static_cast<float>((on_core - 1) / others);
  return 2 / (elsewhere * 9000 + near * 60000 + same * 500000);
}

kernel_state functions_of(void* library) {
  kernel_state state;
  const auto place = [](auto& function) { return reinterpret_cast<void**>(&function); };
  nuq_vml_serv_LoadFunctions(library, place(state.get_error_callback), place(state.set_error_callback), place(state.get_mode),
                             place(state.set_mode), place(state.set_input_pointer), place(state.get_error_status),
                             place(state.set_error_status));
  return state;
}

// A library that a caller has handed in. It stays open even if he closes it, so that its handle never becomes another one's.
struct known_library {
  void* const handle;
  const kernel_state state;
  const known_library* next;
};

bool stays_open(void* library) {
  const link_map* entry;
  return dlinfo(library, RTLD_DI_LINKMAP, &entry) == 0 && dlopen(entry->l_name, RTLD_LAZY | RTLD_NOLOAD) == library;
}

// Threads that come here together may enter a library twice, which does no harm.
kernel_state state_of(void* library) {
  static constinit std::atomic<const known_library*> latest{nullptr};
  for (const known_library* each = latest.load(std::memory_order_acquire); each; each = each->next) {
    if (each->handle == library) return each->state;
  }
  const kernel_state state = functions_of(library);
  if (!stays_open(library)) return state;
  if (auto* const added = new (std::nothrow) known_library{library, state, latest.load(std::memory_order_relaxed)}) {
    while (!latest.compare_exchange_weak(added->next, added, std::memory_order_release, std::memory_order_relaxed)) {
    }
  }
  return state;
}

constexpr int smallest_for_threads = 100;  // elements

int threads_for(int n, float cost) {
  if (n < smallest_for_threads) return 1;
  int threads = nuq_serv_domain_get_max_threads(NUQ_DOMAIN_VML);
  if (threads > 1 && nuq_serv_get_dynamic() != 0) nuq_vml_serv_GetMinN(&threads, n, cost);
  return threads;
}

// Argument i for a run that begins at element `first`: pointers move, by the increment that follows them if there is one;
// increments and scalars stay.
template <std::size_t i, class Arguments>
auto argument_at(const Arguments& arguments, index_t first) {
  const auto argument = std::get<i>(arguments);
  if constexpr (!std::is_pointer_v<decltype(argument)>) {
    return argument;
  } else if constexpr (i + 1 < std::tuple_size_v<Arguments>) {
    if constexpr (std::is_same_v<std::tuple_element_t<i + 1, Arguments>, int>)
      return argument + first * std::get<i + 1>(arguments);
    else
      return argument + first;
  } else {
    return argument + first;
  }
}

template <class... Arguments>
void run_kernel(void (*kernel)(int, Arguments...), int n, Arguments... list, float cost, void* library) {
  const int threads = threads_for(n, cost);
  if (threads <= 1) return kernel(n, list...);

  const kernel_state state = state_of(library);
  const auto callback = state.get_error_callback();
  const std::uint32_t mode = state.get_mode();
  std::atomic<int> status{0};
  const std::tuple<Arguments...> arguments(list...);
  const void* const input = std::get<0>(arguments);
  run_team(threads, [&](int rank, int size) {
    state.set_error_callback(callback);
    state.set_mode(mode);
    state.set_input_pointer(input);
    state.set_error_status(0);
    const range own = split::balanced(n, size, rank);
    if (own.length > 0) {
      [&]<std::size_t... i>(std::index_sequence<i...>) {
        kernel(static_cast<int>(own.length), argument_at<i>(arguments, own.start)...);
      }(std::index_sequence_for<Arguments...>());
    }
    if (const int failure = state.get_error_status(); failure != 0) status.store(failure, std::memory_order_relaxed);
  });
  state.set_input_pointer(nullptr);
  state.set_error_status(status.load(std::memory_order_relaxed));
}

}  // namespace
}  // namespace nuq

extern "C" {

int nuq_vml_serv_openmp_get_num_procs() { return omp_get_num_procs(); }

int nuq_vml_serv_GetMinN(int* threads, int n, float cost) {
  static constinit nuq::found_once<float> work_per_thread;
  const float factor = work_per_thread.get(nuq::find_work_per_thread);
  const float worth = cost * static_cast<float>(n) * factor;
  // What no integer holds lowers nothing.
  if (worth < 2147483648.0f) *threads = std::min(*threads, std::max(static_cast<int>(worth), 1));
  return *threads;
}

void nuq_vml_serv_LoadFunctions(void* library, void** get_error_callback, void** set_error_callback, void** get_mode,
                                void** set_mode, void** set_input_pointer, void** get_error_status, void** set_error_status) {
  if (!library) {
    nuq_serv_print(1, 758, 0);
    nuq_serv_exit(2);
  }
  struct {
    const char *symbol, *name;
    void** function;
  } const functions[] = {
      {"nuq_vml_kernel_GetErrorCallBack", "_vmlGetErrorCallBack", get_error_callback},
      {"nuq_vml_kernel_SetErrorCallBack", "_vmlSetErrorCallBack", set_error_callback},
      {"nuq_vml_kernel_GetMode", "_vmlGetMode", get_mode},
      {"nuq_vml_kernel_SetMode", "_vmlSetMode", set_mode},
      {"nuq_vml_kernel_SetInterfInputVectorPointer", "_vmlSetInterfInputVectorPointer", set_input_pointer},
      {"nuq_vml_kernel_GetErrStatus", "_vmlGetErrStatus", get_error_status},
      {"nuq_vml_kernel_SetErrStatus", "_vmlSetErrStatus", set_error_status},
  };
  for (const auto& each : functions) {
    *each.function = dlsym(library, each.symbol);
    if (!dlerror()) continue;
    nuq_serv_print(1, 759, 1, each.name);
    nuq_serv_exit(2);
  }
}

}  // extern "C"

#define NUQ_THREADER(form) NUQ_EXPORT_AS(nuq_vml_serv_threader_##form, ::nuq::run_kernel)
#define NUQ_THREADERS(t)               \
  NUQ_THREADER(t##_1i_1o)              \
  NUQ_THREADER(t##_1iI_1oI)            \
  NUQ_THREADER(t##_1i_2o)              \
  NUQ_THREADER(t##_1iI_2oI)            \
  NUQ_THREADER(t##_2i_1o)              \
  NUQ_THREADER(t##_2iI_1oI)            \
  NUQ_THREADER(t##_c##t##_2i_##t##_1o) \
  NUQ_THREADER(t##_c##t##_2iI_##t##_1oI)
NUQ_THREADERS(s)
NUQ_THREADERS(d)
NUQ_THREADERS(c)
NUQ_THREADERS(z)
#define NUQ_MIXED_THREADERS(t, u) NUQ_THREADER(t##_1i_##u##_1o) NUQ_THREADER(t##_1iI_##u##_1oI)
NUQ_MIXED_THREADERS(c, s)
NUQ_MIXED_THREADERS(z, d)
NUQ_MIXED_THREADERS(s, c)
NUQ_MIXED_THREADERS(d, z)
NUQ_THREADER(s_6i_1o)
NUQ_THREADER(s_6iI_1oI)
NUQ_THREADER(d_6i_1o)
NUQ_THREADER(d_6iI_1oI)
