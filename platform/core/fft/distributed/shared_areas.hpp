#pragma once

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/random.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <array>
#include <cstdint>
#include <cstdio>

#include "blas/round_up.hpp"
#include "platform/core/processes/agreement.hpp"
#include "threading/work_array.hpp"

namespace nuq::fft {

// An area of memory for each process of a group, which all of them see. Only processes of one machine can have that.
class shared_areas {
 public:
  shared_areas() = default;
  ~shared_areas() { release(); }
  shared_areas(const shared_areas&) = delete;
  shared_areas& operator=(const shared_areas&) = delete;

  // All get them, or nobody does.
  bool make(const distributed::group& processes, std::size_t bytes_each) {
    const std::size_t page = getpagesize(), each = round_up(bytes_each, page);
    whole_ = each * processes.size();
    areas_ = make_work<char*>(processes.size());
    // A file without a place on disk. Its name goes as soon as all have opened it, so that no crash leaves it behind.
    std::int64_t key = 0;
    int file = processes.rank() == 0 ? create(key) : -1;
    processes.broadcast(&key, 1);
    if (processes.rank() != 0 && key != 0) file = shm_open(name_of(key).data(), O_RDWR, 0);
    void* const start = file >= 0 && areas_ ? mmap(nullptr, whole_, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0) : MAP_FAILED;
    if (start == MAP_FAILED) areas_.reset();
    for (int i = 0; areas_ && i < processes.size(); ++i) areas_[i] = static_cast<char*>(start) + i * each;
    const bool have_all = distributed::all_have(processes, areas_ != nullptr);
    if (processes.rank() == 0 && key != 0) shm_unlink(name_of(key).data());
    if (file >= 0) close(file);
    if (!have_all) release();
    return have_all;
  }

  explicit operator bool() const { return areas_ != nullptr; }
  void* of(int rank) const { return areas_[rank]; }

 private:
  static std::array<char, 32> name_of(std::int64_t key) {
    std::array<char, 32> name;
    std::snprintf(name.data(), name.size(), "/nuq-%016llx", static_cast<unsigned long long>(key));
    return name;
  }

  // With all its memory: where that ran out later, the process would be killed.
  int create(std::int64_t& key) const {
    if (getrandom(&key, sizeof key, 0) != sizeof key) key = 0;
    const int file = key != 0 ? shm_open(name_of(key).data(), O_RDWR | O_CREAT | O_EXCL, 0600) : -1;
    if (file >= 0 && leaves_room(file) && posix_fallocate(file, 0, static_cast<off_t>(whole_)) == 0) return file;
    if (file >= 0) {
      shm_unlink(name_of(key).data());
      close(file);
    }
    key = 0;
    return -1;
  }

  // Half of what is free stays for others: many get the memory of their files only as they write, and a full system kills them
  // then, OpenMP programs even at their start.
  bool leaves_room(int file) const {
    struct statvfs system;
    return fstatvfs(file, &system) == 0 && whole_ <= system.f_bavail * system.f_frsize / 2;
  }

  void release() {
    if (areas_) munmap(areas_[0], whole_);
    areas_.reset();
  }

  work_array<char*> areas_;
  std::size_t whole_ = 0;  // bytes
};

}  // namespace nuq::fft
