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

template <auto handle, class Places>
struct listed;
template <auto handle, std::size_t... i>
struct listed<handle, std::index_sequence<i...>> {
  template <std::size_t>
  using address = void*;
  static void run(address<i>... arguments) {
    void* const all[] = {arguments...};
    handle(all);
  }
};

// Such a function that hands over all its addresses as one list: handle(void* const*).
template <std::size_t count, auto handle>
constexpr addresses<count>* from_list() {
  return listed<handle, std::make_index_sequence<count>>::run;
}

}  // namespace nuq::family
