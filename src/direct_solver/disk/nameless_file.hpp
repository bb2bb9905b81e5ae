#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <cstdlib>

#include "platform/core/test_controls.h"

namespace nuq::solver {

// What went wrong with a file. A user's folder or disk explains all but the last, which says that a buffer is too small.
namespace transfer {
enum : int { done = 0, no_file = -20, no_room = -21, not_written = -22, not_read = -23, no_window = -24 };
}
constexpr bool is_transfer_error(std::int64_t status) { return status <= transfer::no_file && status >= transfer::no_window; }

// A file that has no name: nothing can clash with it or stay behind, even when the process is killed. Many threads may read and
// write at a time. The first error stays, and every later transfer answers with it.
//
// Only the process that made a file writes to it. A forked child may read what was there when it came: a word before all data
// tells it when the owner has begun to change them.
class nameless_file {
 public:
  nameless_file() = default;
  nameless_file(const nameless_file&) = delete;
  ~nameless_file() { close(); }

  // Takes the whole room at once: a full disk shows before any work is done, not when the system writes out what it has already
  // accepted.
  [[nodiscard]] int reserve(const char* folder, std::int64_t bytes) {
    close();
    error_ = transfer::done;
    handle_ = beside_standard_channels(create(folder));
    owner_ = ::getpid();
    changes_ = 0;
    if (handle_ < 0) return fail(transfer::no_file);
    int result;
    do result = posix_fallocate(handle_, 0, data_begin + bytes);
    while (result == EINTR);
    return result == 0 && !test_wants_failure() ? transfer::done : fail(transfer::no_room);
  }
  void close() {
    if (handle_ >= 0) ::close(handle_);
    handle_ = -1;
  }

  bool is_own() const { return ::getpid() == owner_; }
  // The owner, before it changes what others may have read.
  [[nodiscard]] int begin_changes() {
    ++changes_;
    return write(&changes_, sizeof changes_, -data_begin);
  }

  [[nodiscard]] int write(const void* from, std::int64_t bytes, std::int64_t position) {
    if (!is_own()) return fail(transfer::not_written);
    const char* next = static_cast<const char*>(from);
    return transfer_all(bytes, position, transfer::not_written, [&](std::int64_t done, std::int64_t left, std::int64_t at) {
      return ::pwrite(handle_, next + done, static_cast<std::size_t>(left), at);
    });
  }
  [[nodiscard]] int read(void* to, std::int64_t bytes, std::int64_t position) {
    const int result = read_any(to, bytes, position);
    if (result != transfer::done || is_own()) return result;
    std::int64_t changes = 0;
    const int seen = read_any(&changes, sizeof changes, -data_begin);
    return seen == transfer::done && changes != changes_ ? fail(transfer::not_read) : seen;
  }
  // For data that nobody ever changes, of whichever process.
  [[nodiscard]] int copy_from(nameless_file& other, std::int64_t bytes) {
    char piece[1 << 15];
    int result = transfer::done;
    for (std::int64_t done = 0, length; done < bytes && result == transfer::done; done += length) {
      length = std::min<std::int64_t>(bytes - done, sizeof piece);
      result = other.read_any(piece, length, done);
      if (result == transfer::done) result = write(piece, length, done);
    }
    return result;
  }

  // Another attempt: the disk may have recovered.
  void forget_error() { error_ = transfer::done; }
  // A read will come: the system may fetch what isn't in its memory while others work.
  void announce(std::int64_t bytes, std::int64_t position) const {
    ::posix_fadvise(handle_, data_begin + position, bytes, POSIX_FADV_WILLNEED);
  }

  int error() const { return error_.load(std::memory_order_relaxed); }

 private:
  static constexpr std::int64_t data_begin = 4096;

  // The standard channels' numbers are free where a process has closed them, and what anybody prints would go into the file.
  static int beside_standard_channels(int handle) {
    if (handle < 0 || handle > STDERR_FILENO) return handle;
    const int other = ::fcntl(handle, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    ::close(handle);
    return other;
  }
  static int create(const char* folder) {
    int handle;
    do handle = ::open(folder, O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
    while (handle < 0 && errno == EINTR);  // network file systems let signals in
    if (handle >= 0) return handle;
    char name[PATH_MAX];  // some file systems can't do without one
    const int length = std::snprintf(name, sizeof name, "%s/nuq-XXXXXX", folder);
    if (length < 0 || length >= static_cast<int>(sizeof name)) return -1;
    const int named = ::mkostemp(name, O_CLOEXEC);
    if (named >= 0) ::unlink(name);
    return named;
  }

  int read_any(void* to, std::int64_t bytes, std::int64_t position) {
    char* next = static_cast<char*>(to);
    return transfer_all(bytes, position, transfer::not_read, [&](std::int64_t done, std::int64_t left, std::int64_t at) {
      return ::pread(handle_, next + done, static_cast<std::size_t>(left), at);
    });
  }

  // The system may move fewer bytes than asked. An end of the file where there should be more is an error.
  template <class Move>
  int transfer_all(std::int64_t bytes, std::int64_t position, int failure, Move&& move) {
    if (const int earlier = error(); earlier != transfer::done) return earlier;
    const bool comes_short = bytes > 0 && test_wants_failure();
    const std::int64_t end = comes_short ? bytes / 2 : bytes;
    for (std::int64_t done = 0; done < end;) {
      const ssize_t moved = move(done, end - done, data_begin + position + done);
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
  pid_t owner_ = -1;
  std::int64_t changes_ = 0;  // how often the owner began some, as far as this process knows
  std::atomic<int> error_ = transfer::done;
};

}  // namespace nuq::solver
