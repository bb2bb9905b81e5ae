#include <gtest/gtest.h>

#include <set>
#include <string>
#include <string_view>
#include <type_traits>

#include "sparse_blas/form.hpp"
#include "sparse_blas/kernels/stubs.hpp"

namespace nuq {
namespace {

// The rows that make the stubs also name the threaded drivers and give templates for drivers and kernels all they need: the
// code in the name, the stub for a part of the work, and the function type.
template <form letters, auto*... kernel>
struct driver {
  static constexpr form code = letters;
};
struct named {
  const char* name;
  form code;
};
constexpr named drivers[] = {
#define K(name, type, family)
#define K_RANGE(stem, type, family)                                                  \
  {"nuq_spblas_" #stem "_omp", driver<parse(#stem), nuq_spblas_##stem##_par>::code}, \
      {"nuq_spblas_lp64_" #stem "_omp", driver<parse(#stem), nuq_spblas_lp64_##stem##_par>::code},
#define K_DRIVER(stem, type, family) \
  {"nuq_spblas_" #stem "_omp", driver<parse(#stem)>::code}, {"nuq_spblas_lp64_" #stem "_omp", driver<parse(#stem)>::code},
#include "sparse_blas/kernels/kernels.def"
#undef K
};

template <form letters, class Function>
struct kernel;
template <form letters, class Result, class... Arguments>
struct kernel<letters, Result(Arguments...)> {
  static Result run(Arguments...);
};
#define K(name, type, family_type)                                                                                   \
  static_assert(std::is_same_v<decltype(kernel<parse(#name), family::spblas::family_type<type, std::int64_t>>::run), \
                               decltype(nuq_spblas_##name)>);
#include "sparse_blas/kernels/kernels.def"
#undef K

TEST(ClassicSparseTable, NamesEveryThreadedDriver) {
  std::set<std::string_view> names;
  for (const named& d : drivers) {
    names.insert(d.name);
    const std::string letters{static_cast<char>('0' + d.code.base), d.code.operation, d.code.kind};
    EXPECT_NE(std::string_view(d.name).find(letters), std::string_view::npos) << d.name;
    EXPECT_LT(slot(d.code), form_slots);
  }
  EXPECT_EQ(names.size(), 2322);
}

}  // namespace
}  // namespace nuq
