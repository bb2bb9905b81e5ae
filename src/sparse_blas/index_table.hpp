#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <utility>

#include "threading/work_array.hpp"

namespace nuq {

// Values by row or column, for few of very many: it needs memory for its entries only. Open addressing, with at least twice as
// many slots as entries.
template <class I, class T>
class index_table {
 public:
  static constexpr I free = -1;
  struct slot {
    I index;
    T value;
  };

  // Empties the table, and makes room. Free slots have the value `nothing`. False if memory is missing.
  bool clear(std::int64_t entries, T nothing) {
    const std::uint64_t wanted = std::bit_ceil(2 * static_cast<std::uint64_t>(std::max<std::int64_t>(entries, 1)));
    if (static_cast<std::int64_t>(wanted) > most_) {
      slots_ = make_work<slot>(static_cast<std::int64_t>(wanted));
      most_ = slots_ ? static_cast<std::int64_t>(wanted) : 0;
      if (!slots_) return false;
    }
    shift_ = 64 - std::countr_zero(wanted);
    std::fill_n(slots_.get(), wanted, slot{free, nothing});
    return true;
  }

  // Four times as many slots for the same entries.
  bool grow(T nothing) {
    index_table larger;
    if (!larger.clear(2 * slots(), nothing)) return false;
    for_each([&](const slot& entry) { larger[entry.index] = entry; });
    *this = std::move(larger);
    return true;
  }
  std::int64_t slots() const { return std::int64_t{1} << (64 - shift_); }

  // In no order.
  template <class Body>
  void for_each(const Body& body) const {
    for (std::int64_t i = 0; i < slots(); ++i)
      if (slots_[i].index != free) body(slots_[i]);
  }

  // The index's slot, or the free one where it belongs.
  slot& operator[](I index) const {
    const std::uint64_t last = ~std::uint64_t{0} >> shift_;
    // The upper bits of the product depend on all bits of the index.
    std::uint64_t place = static_cast<std::uint64_t>(index) * 0x9e3779b97f4a7c15u >> shift_;
    while (slots_[place].index != index && slots_[place].index != free) place = (place + 1) & last;
    return slots_[place];
  }

 private:
  work_array<slot> slots_;
  std::int64_t most_ = 0;
  int shift_ = 0;  // from a product of 64 bits to a slot
};

}  // namespace nuq
