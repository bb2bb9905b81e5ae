// Finds kernels by the names that the dispatch stubs ask for: the stub's own name with a processor branch in it.

#include <dlfcn.h>

#include <array>
#include <cstdio>
#include <string>
#include <string_view>

#include "platform/core/services.h"
#include "platform/core/test_controls.h"

namespace nuq {
namespace {

using find_fn = void* (*)(const char* stub);

// The kernel library lies beside this one.
find_fn open_kernel_library() {
  Dl_info self;
  std::string path = "libnuq_kernels.so";
  if (dladdr(reinterpret_cast<void*>(&open_kernel_library), &self) && self.dli_fname) {
    const std::string here = self.dli_fname;
    const std::size_t slash = here.rfind('/');
    if (slash != std::string::npos) path = here.substr(0, slash + 1) + path;
  }
  void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) {
    std::fprintf(stderr, "NUQ ERROR: the kernel library can't be loaded: %s\n", dlerror());
    return nullptr;
  }
  return reinterpret_cast<find_fn>(dlsym(library, "nuq_kernels_find"));
}

find_fn kernel_library() {
  static const find_fn find = open_kernel_library();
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
  const nuq::find_fn find = nuq::kernel_library();
  return find ? find(nuq::without_branch(name).c_str()) : nullptr;
}

// Functions of this layer that the threading layer exports again, under the same names: a search through the process would
// find the caller itself. There are none yet.
void nuq_serv_load_lapack_dll() {}
void* nuq_serv_load_lapack_fun(const char* name) {
  void* function = nullptr;
  nuq::answered_by_test(name, &function);
  return function;
}

}  // extern "C"
