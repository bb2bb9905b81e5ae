#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "threading/work_array.hpp"

namespace nuq::solver {

// What a record's arrays take together, in bytes: now, and the most so far.
struct memory_use {
  std::int64_t now = 0;
  std::int64_t peak = 0;
  std::int64_t refused = 0;  // by the last array that got none

  void add(std::int64_t bytes) {
    now += bytes;
    peak = std::max(peak, now);
  }
};

// An array that lives in a record: it frees itself and counts towards the record's memory. T must be trivial.
template <class T>
class array {
 public:
  array() = default;
  array(array&& other) noexcept { swap(other); }
  array& operator=(array&& other) noexcept {
    array(static_cast<array&&>(other)).swap(*this);
    return *this;
  }
  ~array() { release(); }

  // The earlier contents are gone, the new ones aren't set. False: no memory, and the array is empty.
  [[nodiscard]] bool allocate(std::int64_t count, memory_use& use) {
    release();
    block_ = make_work<T>(count);
    if (!block_) {
      use.refused = count * static_cast<std::int64_t>(sizeof(T));
      return false;
    }
    size_ = count;
    use_ = &use;
    use.add(bytes());
    return true;
  }
  [[nodiscard]] bool allocate(std::int64_t count, memory_use& use, T value) {
    if (!allocate(count, use)) return false;
    std::fill_n(data(), count, value);
    return true;
  }
  void release() {
    if (use_ != nullptr) use_->add(-bytes());
    block_.reset();
    size_ = 0;
    use_ = nullptr;
  }

  T* data() const { return block_.get(); }
  std::int64_t size() const { return size_; }
  T& operator[](std::int64_t i) const { return block_[i]; }
  T* begin() const { return data(); }
  T* end() const { return data() + size_; }
  explicit operator bool() const { return block_ != nullptr; }

 private:
  std::int64_t bytes() const { return size_ * static_cast<std::int64_t>(sizeof(T)); }
  void swap(array& other) noexcept {
    std::swap(block_, other.block_);
    std::swap(size_, other.size_);
    std::swap(use_, other.use_);
  }

  work_array<T> block_;
  std::int64_t size_ = 0;
  memory_use* use_ = nullptr;
};

// Numbers whose type only the matrix decides: the record is the same for all of them.
class value_array {
 public:
  template <class T>
  [[nodiscard]] bool allocate(std::int64_t count, memory_use& use) {
    std::int64_t bytes;
    return !__builtin_mul_overflow(count, static_cast<std::int64_t>(sizeof(T)), &bytes) && bytes_.allocate(bytes, use);
  }
  void release() { bytes_.release(); }
  template <class T>
  T* values() const {
    return reinterpret_cast<T*>(bytes_.data());
  }
  explicit operator bool() const { return static_cast<bool>(bytes_); }

 private:
  array<std::byte> bytes_;
};

}  // namespace nuq::solver
