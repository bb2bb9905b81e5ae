#pragma once

#include <cstdint>
#include <cstring>

namespace nuq::graph {

// A line of up to four entries. All are compared with those of another such line at once: no processor foresees where lines of
// a few entries end.
template <class I>
class few_entries {
 public:
  static constexpr std::int64_t most = 4;

  few_entries(const I* indices, std::int64_t length) {
    for (std::int64_t k = 0; k < most; ++k) {
      const I index = k < length ? indices[k] : I{-1};
      each_[k] = four{index, index, index, index};
    }
  }
  // At least `most` indices stand before the other line's end, of this line or of those before.
  std::int64_t count_common(const I* end, std::int64_t length) const {
    four other;
    std::memcpy(&other, end - most, sizeof other);
    const four same = (other == each_[0]) + (other == each_[1]) + (other == each_[2]) + (other == each_[3]);
    const four from_end{4, 3, 2, 1}, common = same & (from_end <= static_cast<I>(length));
    return -(common[0] + common[1] + common[2] + common[3]);
  }

 private:
  typedef I four __attribute__((vector_size(most * sizeof(I))));
  four each_[most];
};

}  // namespace nuq::graph
