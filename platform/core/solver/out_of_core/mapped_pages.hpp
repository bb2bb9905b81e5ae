#pragma once

#include <sys/mman.h>

#include "platform/core/solver/out_of_core/nameless_file.hpp"

namespace nuq::solver {

// A file without a name that is used like memory, and begins with zeros. The system keeps as much of it in memory as there is
// room for. All of it is reserved before: a full disk can't stop whoever writes there later.
class mapped_pages {
 public:
  mapped_pages() = default;
  mapped_pages(mapped_pages&& other) noexcept
      : data_(std::exchange(other.data_, nullptr)), bytes_(std::exchange(other.bytes_, 0)) {}
  mapped_pages& operator=(mapped_pages&& other) noexcept {
    release();
    data_ = std::exchange(other.data_, nullptr);
    bytes_ = std::exchange(other.bytes_, 0);
    return *this;
  }
  ~mapped_pages() { release(); }

  // A status of `transfer`.
  [[nodiscard]] int open(const char* folder, std::int64_t bytes) {
    release();
    bytes = bytes > 0 ? bytes : 1;
    nameless_file file;
    if (const int error = file.reserve(folder, bytes); error != transfer::done) return error;
    void* const data = file.map(bytes);
    if (data == MAP_FAILED) return transfer::no_room;
    data_ = data;
    bytes_ = bytes;
    return transfer::done;
  }
  void release() {
    if (data_ != nullptr) ::munmap(data_, static_cast<std::size_t>(bytes_));
    data_ = nullptr;
  }

  void* data() const { return data_; }

 private:
  void* data_ = nullptr;
  std::int64_t bytes_ = 0;
};

}  // namespace nuq::solver
