#include "blas/exports.hpp"
#include "blas/kernels/stubs.hpp"

// Twins of the drivers for callers with 32-bit integers. Each widens its integers and calls the routine of its name.
namespace nuq {
namespace {

// An argument on its way to a parameter of type P; a widened integer lives until the call returns.
template <class P>
struct passed {
  P value;
  operator P() const { return value; }
};
template <>
struct passed<const index_t*> {
  index_t value;
  passed(const std::int32_t* narrow) : value(*narrow) {}
  operator const index_t*() const { return &value; }
};

template <class Result, class... Parameters, class... Arguments>
Result call_widened(Result (*routine)(Parameters...), Arguments... arguments) {
  return routine(passed<Parameters>{arguments}...);
}

}  // namespace
}  // namespace nuq

// The drivers take no letter lengths, the kernel behind `her` does.
#define NUQ_PASS_gemv_and_length NUQ_PASS_gemv
#define NUQ_PASS_syr_and_length NUQ_PASS_syr
#define NUQ_PASS_her_and_length NUQ_PASS_her, length

#define NUQ_EXPORT_LP64(result, name, T, R, arguments)                                           \
  extern "C" NUQ_VISIBLE result nuq_blas_lp64_##name(NUQ_ARGS_##arguments(T, R, std::int32_t)) { \
    return static_cast<result>(::nuq::call_widened(nuq_blas_##name, NUQ_PASS_##arguments));      \
  }
NUQ_BLAS_LP64(NUQ_EXPORT_LP64)
