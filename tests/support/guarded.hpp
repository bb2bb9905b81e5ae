#pragma once

#include <sys/mman.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>

// An array that ends where unmapped memory begins, or begins where it ends: a step outside is a crash.
namespace nuq::test {

template <class T>
class guarded {
 public:
  explicit guarded(std::int64_t count, bool behind_the_gap = false, T value = T{1}) {
    const std::size_t used = (count * sizeof(T) + page - 1) / page * page;
    bytes_ = used + page;
    memory_ = static_cast<char*>(mmap(nullptr, bytes_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    mprotect(memory_ + (behind_the_gap ? 0 : used), page, PROT_NONE);
    data_ = behind_the_gap ? reinterpret_cast<T*>(memory_ + page) : reinterpret_cast<T*>(memory_ + used) - count;
    std::fill_n(data_, count, value);
  }
  ~guarded() { munmap(memory_, bytes_); }
  guarded(const guarded&) = delete;
  guarded& operator=(const guarded&) = delete;

  T* data() const { return data_; }

 private:
  static constexpr std::size_t page = 4096;
  char* memory_;
  std::size_t bytes_;
  T* data_;
};

}  // namespace nuq::test
