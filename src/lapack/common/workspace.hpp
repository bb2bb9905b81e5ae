#pragma once

#include "blas/scalar.hpp"
#include "threading/work_array.hpp"

// The work arrays of LAPACK's argument lists: (..., work, lwork, info).
namespace nuq {

// Tells in work(1) how many elements a routine wants. The number is never rounded below the true one.
template <class T>
void answer_length(T* work, index_t length) {
  if constexpr (sizeof(real_of<T>) == sizeof(float)) {
    *work = nuq_serv_int2f_ceil(&length);
  } else {
    *work = nuq_serv_int2d_ceil(&length);
  }
}

// The caller's work array if it is long enough, otherwise one that lives as long as this object. Null when memory ran out.
template <class T>
class workspace {
 public:
  workspace(T* work, index_t lwork, index_t length)
      : own_(lwork < length ? make_work<T>(length) : nullptr), start_(lwork < length ? own_.get() : work) {}
  T* get() const { return start_; }
  explicit operator bool() const { return start_ != nullptr; }

 private:
  const work_array<T> own_;
  T* const start_;
};

}  // namespace nuq
