#pragma once

#include <cstdint>
#include <limits>
#include <type_traits>

// Element types of the graph domain, for drivers and kernels: their codes, and how a value becomes one of another type. Every
// product converts its operands here, so that all ways to one result agree.
namespace nuq::graph {

// One byte, set when it isn't 0. Not `bool`: callers' bytes may hold other numbers than 0 and 1, and count as those.
enum class bl : std::uint8_t {};

// The types by the tokens that stand for them in exported names.
namespace token {
using i32 = std::int32_t;
using i64 = std::int64_t;
using fp32 = float;
using fp64 = double;
using bl = graph::bl;
}  // namespace token

// Codes that records hold: of indices (1, 2) and of values.
template <class T> inline constexpr std::uint32_t type_code = 0;
template <> inline constexpr std::uint32_t type_code<std::int32_t> = 1;
template <> inline constexpr std::uint32_t type_code<std::int64_t> = 2;
template <> inline constexpr std::uint32_t type_code<float> = 3;
template <> inline constexpr std::uint32_t type_code<double> = 4;

// Bytes of an element in an array, 0 for an unknown code.
constexpr std::uint32_t element_size(std::uint32_t value_type) {
  constexpr std::uint32_t sizes[] = {1, 4, 8, 4, 8};
  return value_type < 5 ? sizes[value_type] : 0;
}

// body(T{}) with the type of a pointer or index array.
template <class Body>
constexpr auto with_index_type(std::uint32_t index_type, Body&& body) {
  return index_type == type_code<std::int32_t> ? body(std::int32_t{}) : body(std::int64_t{});
}

// body(T{}) with the type of a values array.
template <class Body>
constexpr decltype(auto) with_value_type(std::uint32_t value_type, Body&& body) {
  switch (value_type) {
    case type_code<std::int32_t>: return body(std::int32_t{});
    case type_code<std::int64_t>: return body(std::int64_t{});
    case type_code<float>: return body(float{});
    case type_code<double>: return body(double{});
    default: return body(bl{});
  }
}

// Tables of functions count value types in another order: int32, int64, fp32, fp64, bool.
constexpr int sub_code(std::uint32_t value_type) {
  if (value_type == 0) return 4;
  return value_type < 5 ? static_cast<int>(value_type) - 1 : 0;
}

// Integers wrap; a floating-point number that has no integer of the wanted type, NaN included, gives the lowest one.
template <class R, class T>
constexpr R convert(T value) {
  if constexpr (std::is_same_v<T, bl>) {
    return static_cast<R>(static_cast<std::uint8_t>(value));
  } else if constexpr (std::is_floating_point_v<T> && std::is_integral_v<R>) {
    constexpr R lowest = std::numeric_limits<R>::min();
    constexpr T end = -static_cast<T>(lowest);
    return value > static_cast<T>(lowest) - 1 && value < end ? static_cast<R>(value) : lowest;
  } else {
    return static_cast<R>(value);
  }
}

// Whether a mask's value lets its entry through; NaN does.
template <class T>
constexpr bool is_set(T value) {
  return value != T{};
}

}  // namespace nuq::graph
