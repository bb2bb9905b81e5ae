#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

// Function types of kernels that are known by the number of their arguments alone: so many addresses, then `Tail`.
namespace nuq::family {
namespace detail {

template <class Result, class... Tail, std::size_t... i>
std::type_identity<Result(decltype((void)i, static_cast<void*>(nullptr))..., Tail...)> of_addresses(std::index_sequence<i...>);

}  // namespace detail

template <std::size_t count, class Result = void, class... Tail>
using addresses = typename decltype(detail::of_addresses<Result, Tail...>(std::make_index_sequence<count>()))::type;

// Hands over all addresses as one list: handle(void* const*).
template <auto handle>
void as_list(auto*... addresses) {
  void* const all[] = {addresses...};
  handle(all);
}
template <std::size_t count, auto handle>
constexpr addresses<count>* from_list() {
  return as_list<handle>;
}

}  // namespace nuq::family
