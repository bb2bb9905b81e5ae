#pragma once

#include <algorithm>

#include "blas/split.hpp"
#include "platform/core/services.h"
#include "threading/processor.hpp"

// The lowest and the highest of a matrix's row or column numbers.
namespace nuq {

template <class I>
struct index_span {
  I lowest, highest;
};

namespace detail {

template <class I>
[[gnu::always_inline]] inline index_span<I> widen(index_span<I> span, const I* indices, index_t count) {
  for (index_t i = 0; i < count; ++i) span = {std::min(span.lowest, indices[i]), std::max(span.highest, indices[i])};
  return span;
}
// Older processors can't take the least of several integers at once, which is four times slower.
template <class I>
[[gnu::target("arch=x86-64-v3")]] index_span<I> widen_wide(index_span<I> span, const I* indices, index_t count) {
  return widen(span, indices, count);
}

}  // namespace detail

// The span that also holds `count` more indices.
template <class I>
index_span<I> widened(index_span<I> span, const I* indices, index_t count) {
  if (count >= 64 && nuq_core_runs_class(processor::avx2)) return detail::widen_wide(span, indices, count);
  return detail::widen(span, indices, count);
}

}  // namespace nuq
