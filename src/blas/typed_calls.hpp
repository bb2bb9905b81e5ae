#pragma once

#include <cstddef>
#include <tuple>
#include <type_traits>
#include <utility>

// Families of C functions that differ by element type, callable under one name: the arguments choose the function. The letter
// lengths that end the argument lists of kernels are supplied here.
namespace nuq::detail {

template <class... Args>
constexpr std::size_t trailing_ints() {
  constexpr bool is_int[] = {std::is_same_v<Args, int>..., false};
  std::size_t count = 0;
  while (count < sizeof...(Args) && is_int[sizeof...(Args) - 1 - count]) ++count;
  return count;
}

template <auto* stub, class Leading, class Lengths>
struct call_without_lengths;
template <auto* stub, class Result, class... Args, std::size_t... length>
struct call_without_lengths<stub, Result(Args...), std::index_sequence<length...>> {
  Result operator()(Args... args) const { return stub(args..., ((void)length, 1)...); }
};

template <class Result, class Arguments, class Indices>
struct leading;
template <class Result, class Arguments, std::size_t... i>
struct leading<Result, Arguments, std::index_sequence<i...>> {
  using type = Result(std::tuple_element_t<i, Arguments>...);
};

template <auto* stub, class Function = std::remove_pointer_t<decltype(stub)>>
struct kernel_call;
template <auto* stub, class Result, class... Args>
struct kernel_call<stub, Result(Args...)>
    : call_without_lengths<stub,
                           typename leading<Result, std::tuple<Args...>,
                                            std::make_index_sequence<sizeof...(Args) - trailing_ints<Args...>()>>::type,
                           std::make_index_sequence<trailing_ints<Args...>()>> {};

template <auto*... stubs>
struct kernel_family : kernel_call<stubs>... {
  using kernel_call<stubs>::operator()...;
};

}  // namespace nuq::detail
