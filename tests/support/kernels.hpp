#pragma once

#include <map>
#include <string>
#include <string_view>

#include "tests/support/switches.hpp"

// Kernels of the test's own behind the dispatch stubs. A stub keeps the kernel that it finds at its first call.
namespace nuq::test {

inline std::map<std::string, void*, std::less<>>& kernels() {
  static std::map<std::string, void*, std::less<>> by_name;
  return by_name;
}

// `name` without domain and processor branch: "xdgemm". Null stands for a kernel that the library lacks.
template <class Function>
void set_kernel(const char* name, Function* function) {
  kernels()[name] = reinterpret_cast<void*>(function);
  controls().load_kernel = [](const char* wanted, void** kernel) {
    for (std::string_view name = wanted;; name.remove_prefix(name.find('_') + 1)) {
      if (const auto found = kernels().find(name); found != kernels().end()) {
        *kernel = found->second;
        return 1;
      }
      if (name.find('_') == name.npos) return 0;
    }
  };
}

}  // namespace nuq::test
