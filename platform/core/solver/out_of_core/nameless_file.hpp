#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "platform/core/test_controls.h"

namespace nuq::solver {

// What went wrong with a file. A user's folder or disk explains all but the last, which says that a buffer is too small.
namespace transfer {
enum : int { done = 0, no_file = -20, no_room = -21, not_written = -22, not_read = -23, no_window = -24 };
}
constexpr bool is_transfer_error(std::int64_t status) { return status <= transfer::no_file && status >= transfer::no_window; }

// A file that has no name: nothing can clash with it or stay behind, even when the process is killed. Many threads may read and
// write at a time. The first error stays, and every later transfer answers with it.
class nameless_file {
 public:
  nameless_file() = default;
  nameless_file(nameless_file&& other) noexcept : handle_(std::exchange(other.handle_, -1)), error_(other.error_.load()) {}
  nameless_file& operator=(nameless_file&& other) noexcept {
    close();
    handle_ = std::exchange(other.handle_, -1);
    error_ = other.error_.load();
    return *this;
  }
  ~nameless_file() { close(); }

  // Takes the whole room at once: a full disk shows before any work is done, not when the system writes out what it has already
  // accepted.
  [[nodiscard]] int reserve(const char* folder, std::int64_t bytes) {
    close();
    error_ = transfer::done;
    handle_ = create(folder);
    if (handle_ < 0) return fail(transfer::no_file);
    if (bytes <= 0) return transfer::done;
    int result;
    do result = posix_fallocate(handle_, 0, bytes);
    while (result == EINTR);
    return result == 0 && !test_wants_failure() ? transfer::done : fail(transfer::no_room);
  }
  void close() {
    if (handle_ >= 0) ::close(handle_);
    handle_ = -1;
  }

  [[nodiscard]] int write(const void* from, std::int64_t bytes, std::int64_t position) {
    const char* next = static_cast<const char*>(from);
    return transfer_all(bytes, position, transfer::not_written, [&](std::int64_t done, std::int64_t left, std::int64_t at) {
      return ::pwrite(handle_, next + done, static_cast<std::size_t>(left), at);
    });
  }
  [[nodiscard]] int read(void* to, std::int64_t bytes, std::int64_t position) {
    char* next = static_cast<char*>(to);
    return transfer_all(bytes, position, transfer::not_read, [&](std::int64_t done, std::int64_t left, std::int64_t at) {
      return ::pread(handle_, next + done, static_cast<std::size_t>(left), at);
    });
  }

  // Another attempt: the disk may have recovered.
  void forget_error() { error_ = transfer::done; }
  // A read will come: the system may fetch what isn't in its memory while others work.
  void announce(std::int64_t bytes, std::int64_t position) const {
    ::posix_fadvise(handle_, position, bytes, POSIX_FADV_WILLNEED);
  }

  int error() const { return error_.load(std::memory_order_relaxed); }

 private:
  static int create(const char* folder) {
    const int handle = ::open(folder, O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
    if (handle >= 0) return handle;
    char name[PATH_MAX];  // some file systems can't do without one
    const int length = std::snprintf(name, sizeof name, "%s/nuq-XXXXXX", folder);
    if (length < 0 || length >= static_cast<int>(sizeof name)) return -1;
    const int named = ::mkostemp(name, O_CLOEXEC);
    if (named >= 0) ::unlink(name);
    return named;
  }

  // The system may move fewer bytes than asked. An end of the file where there should be more is an error.
  template <class Move>
  int transfer_all(std::int64_t bytes, std::int64_t position, int failure, Move&& move) {
    if (const int earlier = error(); earlier != transfer::done) return earlier;
    const bool comes_short = bytes > 0 && test_wants_failure();
    const std::int64_t end = comes_short ? bytes / 2 : bytes;
    for (std::int64_t done = 0; done < end;) {
      const ssize_t moved = move(done, end - done, position + done);
      if (moved < 0 && errno == EINTR) continue;
      if (moved <= 0) return fail(failure);
      done += moved;
    }
    return comes_short ? fail(failure) : transfer::done;
  }

  // Another thread may forget the error at any time, so the caller's answer doesn't come from `error_`.
  int fail(int error) {
    int earlier = transfer::done;
    return error_.compare_exchange_strong(earlier, error, std::memory_order_relaxed) ? error : earlier;
  }

  static bool test_wants_failure() {
    std::int64_t& left = nuq_core_test_controls()->fail_transfer;
    return __atomic_load_n(&left, __ATOMIC_RELAXED) > 0 && __atomic_sub_fetch(&left, 1, __ATOMIC_RELAXED) == 0;
  }

  int handle_ = -1;
  std::atomic<int> error_ = transfer::done;
};

}  // namespace nuq::solver
