#pragma once

#include <cstddef>

#include "graph/kernels/stubs.hpp"
#include "graph/names.hpp"

// One frame serves the products of all types: it needs no more than the sizes of their elements and the kernel, which gets each
// array from its part's first line or entry on.
namespace nuq::graph {

// A kernel of any types: addresses are passed alike.
using any_kernel = std::int64_t(std::int64_t first, std::int64_t last, void*, const void*, const void*, const void*,
                                const void*);

struct product_types {
  any_kernel* kernel;
  std::size_t pointer, index, value;  // bytes of an element
};

template <class P, class I, class V, class Kernel>
product_types types_of(Kernel* kernel) {
  return {reinterpret_cast<any_kernel*>(kernel), sizeof(P), sizeof(I), sizeof(V)};
}

inline const void* advanced(const void* array, std::int64_t elements, std::size_t size) {
  return static_cast<const std::byte*>(array) + elements * static_cast<std::int64_t>(size);
}

inline std::int64_t pointer_at(const void* pointers, std::int64_t line, std::size_t size) {
  return size == 4 ? static_cast<const std::int32_t*>(pointers)[line] : static_cast<const std::int64_t*>(pointers)[line];
}

}  // namespace nuq::graph
