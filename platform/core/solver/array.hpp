#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <utility>

#include "platform/core/services/kept_blocks.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {

// One block for the first small arrays of a record: a system of five rows has some sixty, and asking for each of them would
// take longer than all the rest of its analysis.
class small_arrays {
 public:
  bool has_room(std::int64_t bytes) const { return bytes <= room && used_ + whole_lines(bytes) <= room; }
  // Only where there is room. Null: no memory.
  void* take(std::int64_t bytes) {
    if (!block_) block_ = make_work<std::byte>(room);
    return block_ ? block_.get() + std::exchange(used_, used_ + whole_lines(bytes)) : nullptr;
  }
  // False: it isn't one of these. Only the last one's room can be used again.
  bool release(void* array, std::int64_t bytes) {
    std::byte *const begin = static_cast<std::byte*>(array), *const end = block_.get() + room;
    if (!block_ || std::less<>()(begin, block_.get()) || !std::less<>()(begin, end)) return false;
    if (begin + whole_lines(bytes) == block_.get() + used_) used_ = begin - block_.get();
    return true;
  }

 private:
  static constexpr std::int64_t room = most_kept_bytes == 0 ? 0 : 16 << 10;  // none where every array is watched
  // Empty arrays have one too: behind the last line nobody would know them again.
  static constexpr std::int64_t whole_lines(std::int64_t bytes) { return std::max<std::int64_t>((bytes + 63) / 64, 1) * 64; }

  work_array<std::byte> block_;
  std::int64_t used_ = 0;
};

// What a record's arrays take together, in bytes: now, and the most so far.
struct memory_use {
  std::int64_t now = 0;
  std::int64_t peak = 0;
  std::int64_t refused = 0;  // by the last array that got none
  small_arrays small;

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
    std::int64_t bytes;
    if (count >= 0 && !__builtin_mul_overflow(count, std::int64_t{sizeof(T)}, &bytes)) {
      data_ = static_cast<T*>(use.small.has_room(bytes) ? use.small.take(bytes) : make_work<T>(count).release());
    }
    if (data_ == nullptr) {
      use.refused = count * static_cast<std::int64_t>(sizeof(T));
      return false;
    }
    size_ = count;
    use_ = &use;
    use.add(bytes);
    return true;
  }
  [[nodiscard]] bool allocate(std::int64_t count, memory_use& use, T value) {
    if (!allocate(count, use)) return false;
    std::fill_n(data(), count, value);
    return true;
  }
  void release() {
    if (use_ == nullptr) return;
    use_->add(-bytes());
    if (!use_->small.release(data_, bytes())) core_free()(data_);
    data_ = nullptr;
    size_ = 0;
    use_ = nullptr;
  }

  T* data() const { return data_; }
  std::int64_t size() const { return size_; }
  T& operator[](std::int64_t i) const { return data_[i]; }
  T* begin() const { return data(); }
  T* end() const { return data() + size_; }
  explicit operator bool() const { return data_ != nullptr; }

 private:
  std::int64_t bytes() const { return size_ * static_cast<std::int64_t>(sizeof(T)); }
  void swap(array& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    std::swap(use_, other.use_);
  }

  T* data_ = nullptr;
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
