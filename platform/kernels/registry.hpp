#pragma once

#include <initializer_list>

// The kernel library's one table: from the name of a dispatch stub to the function behind it. One set of functions serves
// all processor branches. Each file enters its kernels while the library is loaded, with a static `kernel_rows`.
namespace nuq {

struct kernel_row {
  const char* stub;
  void* function;
};

struct kernel_rows {
  kernel_rows(std::initializer_list<kernel_row> rows);
};

// A row whose function has the type of its stub, checked by the compiler: kernel_of<decltype(nuq_blas_xdgemm)>(...).
template <class Function>
void* kernel_of(Function* function) {
  return reinterpret_cast<void*>(function);
}

}  // namespace nuq

#define NUQ_KERNEL(stub, ...) \
  ::nuq::kernel_row { #stub, ::nuq::kernel_of<decltype(stub)>(__VA_ARGS__) }
