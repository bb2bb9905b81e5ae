#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "platform/core/services.h"

// Work buffers from the core layer's allocator, which free themselves. A missing one is null: the caller takes the way
// that needs no buffer.
namespace nuq {

struct core_free {
  void operator()(void* block) const { nuq_serv_deallocate(block); }
};

template <class T>
using work_array = std::unique_ptr<T[], core_free>;

// Elements are left as they are: T must be trivial. A count that no memory could hold gives null too.
template <class T>
work_array<T> make_work(std::int64_t count, std::size_t alignment = 128) {
  std::size_t bytes;
  if (count < 0 || __builtin_mul_overflow(static_cast<std::size_t>(count), sizeof(T), &bytes)) return nullptr;
  return work_array<T>(static_cast<T*>(nuq_serv_allocate(bytes, alignment)));
}

}  // namespace nuq
