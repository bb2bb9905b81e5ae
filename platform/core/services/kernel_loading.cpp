// Finds kernels by the names that the dispatch stubs ask for: the stub's own name with a processor branch in it.

#include <dlfcn.h>
#include <limits.h>
#include <pthread.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

#include "platform/core/services.h"
#include "platform/core/solver/find_entry.hpp"
#include "platform/core/test_controls.h"

namespace nuq {
namespace {

using find_fn = void* (*)(const char* stub);

// While a thread loads the library a fork waits: in the child the system's loader would stay locked for ever. Threads don't
// wait for each other: one may come here from an initialiser, and until that has ended the loader makes the others wait.
pthread_rwlock_t loading = PTHREAD_RWLOCK_INITIALIZER;

__attribute__((constructor)) void prepare_for_forks() {
  pthread_atfork([] { pthread_rwlock_wrlock(&loading); }, [] { pthread_rwlock_unlock(&loading); },
                 [] { loading = PTHREAD_RWLOCK_INITIALIZER; });
}

// The kernel library lies beside this one. The path is fixed while this library is loaded: a relative one means another file as
// soon as the program has changed its folder.
constinit std::array<char, PATH_MAX> kernel_library_path{};

__attribute__((constructor)) void fix_path() {
  const std::string name = "libnuq_kernels.so";
  Dl_info self;
  std::string folder;
  if (dladdr(reinterpret_cast<void*>(&fix_path), &self) && self.dli_fname) folder = self.dli_fname;
  folder.erase(folder.rfind('/') + 1);
  if (!folder.starts_with('/')) {
    std::array<char, PATH_MAX> here;
    if (getcwd(here.data(), here.size())) folder = std::string(here.data()) + '/' + folder;
  }
  nuq_serv_strncpy_s(kernel_library_path.data(), kernel_library_path.size(), (folder + name).c_str(), PATH_MAX);
}

// Calls that went on without kernels would read as success, with their results untouched.
[[noreturn]] void stop_without_kernels(const char* reason) {
  std::fprintf(stderr, "NUQ ERROR: There are no kernels, %s can't be loaded: %s\n", kernel_library_path.data(), reason);
  nuq_serv_exit(1);
  std::abort();
}

find_fn open_kernel_library() {
  if (!kernel_library_path[0]) fix_path();  // asked by an initialiser that ran before
  pthread_rwlock_rdlock(&loading);
  void* const library = dlopen(kernel_library_path.data(), RTLD_NOW | RTLD_LOCAL);
  void* const find = library ? dlsym(library, "nuq_kernels_find") : nullptr;
  const std::string reason = find ? "" : dlerror();
  pthread_rwlock_unlock(&loading);
  if (!find) stop_without_kernels(reason.c_str());
  return reinterpret_cast<find_fn>(find);
}

find_fn kernel_library() {
  static constinit std::atomic<find_fn> known{nullptr};
  if (const find_fn find = known.load(std::memory_order_acquire)) return find;
  const find_fn find = open_kernel_library();
  known.store(find, std::memory_order_release);
  return find;
}

// nuq_blas_avx2_xdgemm, and nuq_sparse_d_mv_i4_avx2 with the branch at the end, without their branches.
std::string without_branch(std::string_view name) {
  static constexpr std::array<std::string_view, 4> branches = {"mc3", "avx", "avx2", "avx512"};
  std::string stub(name);
  for (const std::string_view branch : branches) {
    const std::string inside = "_" + std::string(branch) + "_";
    if (const std::size_t at = stub.find(inside); at != std::string::npos) return stub.erase(at, inside.size() - 1);
    const std::string_view last = std::string_view(inside).substr(0, inside.size() - 1);
    if (stub.ends_with(last)) return stub.erase(stub.size() - last.size());
  }
  return stub;
}

bool answered_by_test(const char* name, void** kernel) {
  const auto load = nuq_core_test_controls()->load_kernel;
  return load && load(name, kernel);
}

}  // namespace
}  // namespace nuq

extern "C" {

void nuq_serv_load_dll() { nuq::kernel_library(); }

void* nuq_serv_load_fun(const char* name) {
  void* kernel = nullptr;
  if (nuq::answered_by_test(name, &kernel)) return kernel;
  return nuq::kernel_library()(nuq::without_branch(name).c_str());
}

// The solver's functions stand behind stubs of the same names: a search through the process would find the caller itself.
void nuq_serv_load_lapack_dll() {}
void* nuq_serv_load_lapack_fun(const char* name) {
  void* function = nullptr;
  if (nuq::answered_by_test(name, &function)) return function;
  return nuq::solver::find_entry(name);
}

}  // extern "C"
