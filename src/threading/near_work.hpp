#pragma once

#include "threading/work_array.hpp"

namespace nuq {

// A work buffer that stands on the stack if it is small: an allocation takes as long as a short transform. Null without memory.
template <class T, std::int64_t near_bytes = 32768>
class near_work {
 public:
  explicit near_work(std::int64_t count) {
    const bool is_near = count <= near_bytes / static_cast<std::int64_t>(sizeof(T));
    if (!is_near) far_ = make_work<T>(count, 64);
    at_ = is_near ? reinterpret_cast<T*>(near_) : far_.get();
  }
  near_work(const near_work&) = delete;
  near_work& operator=(const near_work&) = delete;
  T* get() const { return at_; }

 private:
  alignas(64) char near_[near_bytes];
  work_array<T> far_;
  T* at_;
};

}  // namespace nuq
