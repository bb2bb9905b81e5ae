#pragma once

#include "blas/scalar.hpp"

// Products of narrow elements. A tag stands for the three element types wherever other products have one element type.
namespace nuq {

struct bf16bf16f32 {};
struct s16s16s32 {};
struct s8u8s32 {};

template <class T>
inline constexpr bool is_low_precision =
    std::is_same_v<T, bf16bf16f32> || std::is_same_v<T, s16s16s32> || std::is_same_v<T, s8u8s32>;

// The type of alpha and beta.
template <class T>
using scalar_of = std::conditional_t<is_low_precision<T>, float, T>;

// The element types of a product's three matrices.
template <class T>
struct elements {
  using a = T;
  using b = T;
  using c = T;
};
template <>
struct elements<bf16bf16f32> {
  using a = std::uint16_t;
  using b = std::uint16_t;
  using c = float;
};
template <>
struct elements<s16s16s32> {
  using a = std::int16_t;
  using b = std::int16_t;
  using c = std::int32_t;
};
template <>
struct elements<s8u8s32> {
  using a = std::int8_t;
  using b = std::uint8_t;
  using c = std::int32_t;
};

}  // namespace nuq
