// One allocator behind both name pairs. In front of a block stand two words that its users read: the size in bytes plus 24
// at -16, and zeros at -8; the start of the underlying block stands at -24.

#include <sys/mman.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <new>

#include "platform/core/services.h"
#include "platform/core/services/kept_blocks.hpp"
#include "platform/core/services/test_failures.hpp"
#include "platform/core/test_controls.h"

namespace nuq {
namespace {

// Hands out aligned blocks with a header in front and passes large ones through a store of kept
// blocks. allocate takes the underlying memory from new_block; release finds it again through the
// header, so either name pair can give back what the other allocated. The header is read without a
// check: release, realloc and nuq_serv_block_size need null or a block that came from here.
constexpr std::size_t header_bytes = 24;

struct block_header {
  void* start;
  std::int64_t size_word;
  std::int64_t zeros;
};
static_assert(sizeof(block_header) == header_bytes);

block_header* header_of(void* block) { return static_cast<block_header*>(block) - 1; }

// Touching 64 MB for the first time takes 6 ms with large pages and 34 ms without. They have this size.
constexpr std::size_t large_pages_from = std::size_t{2} << 20;

void* new_block(std::size_t bytes) {
  if (bytes < smallest_kept_block) return std::malloc(bytes);
  if (void* kept = take_kept_block(bytes)) return kept;
  void* start = std::malloc(bytes);
  // Only fresh memory gets the advice, before the caller first touches it.
  if (start && bytes >= large_pages_from) advise_pages(start, bytes, MADV_HUGEPAGE);
  return start;
}

void* allocate(std::size_t bytes, std::size_t alignment) {
  if (test_wants_failure(bytes)) return nullptr;
  alignment = std::max<std::size_t>(alignment, 16);
  std::size_t whole;
  // The sum holds the header and the largest shift that alignment can need; a size that overflows
  // it fails like a lack of memory.
  if (__builtin_add_overflow(bytes, header_bytes + alignment, &whole)) return nullptr;
  char* start = static_cast<char*>(new_block(whole));
  if (!start) return nullptr;
  const std::uintptr_t first = reinterpret_cast<std::uintptr_t>(start) + header_bytes;
  // With start at 4096 and an alignment of 64, first is 4120 and the block 4160, its header at
  // 4136.
  void* block = reinterpret_cast<void*>((first + alignment - 1) / alignment * alignment);
  *header_of(block) = {start, static_cast<std::int64_t>(bytes) + 24, 0};
  __atomic_add_fetch(&nuq_core_test_controls()->allocations, 1, __ATOMIC_RELAXED);
  return block;
}

void release(void* block) {
  if (!block) return;
  __atomic_sub_fetch(&nuq_core_test_controls()->allocations, 1, __ATOMIC_RELAXED);
  void* start = header_of(block)->start;
  // This compares the bytes asked for, which are fewer than the whole that new_block compared, so
  // a block that is kept is at least smallest_kept_block long.
  if (nuq_serv_block_size(block) < smallest_kept_block) return std::free(start);
  keep_block(start);
}

}  // namespace
}  // namespace nuq

extern "C" {

void* nuq_serv_allocate(size_t bytes, size_t alignment) { return nuq::allocate(bytes, alignment); }
void* nuq_serv_malloc(size_t bytes, size_t alignment) { return nuq::allocate(bytes, alignment); }
void nuq_serv_deallocate(void* block) { nuq::release(block); }
void nuq_serv_free(void* block) { nuq::release(block); }

void* nuq_serv_calloc(size_t count, size_t size, size_t alignment) {
  size_t bytes;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* block = nuq::allocate(bytes, alignment);
  // A kept block still holds its former contents, so malloc's fresh pages can't be relied on for
  // zeros.
  if (block) std::memset(block, 0, bytes);
  return block;
}

size_t nuq_serv_block_size(const void* block) { return block ? nuq::header_of(const_cast<void*>(block))->size_word - 24 : 0; }

// Moves the contents each time, even to a smaller size, and the new block is aligned to 128
// whatever the old one had. On failure the old block stays valid and remains the caller's.
void* nuq_serv_realloc(void* block, size_t bytes) {
  void* larger = nuq::allocate(bytes, 128);
  if (!larger || !block) return larger;
  std::memcpy(larger, block, std::min(bytes, nuq_serv_block_size(block)));
  nuq::release(block);
  return larger;
}

int nuq_serv_get_fast_mm_status() { return nuq::most_kept_bytes == 0; }

}  // extern "C"
