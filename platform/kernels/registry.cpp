#include "platform/kernels/registry.hpp"

#include <nuq/export.h>

#include <string_view>
#include <unordered_map>

namespace nuq {
namespace {

// Filled by the library's initialisers, read only afterwards. Never released: threads may look for kernels while the process
// ends.
std::unordered_map<std::string_view, void*>& table() {
  static auto* const rows = new std::unordered_map<std::string_view, void*>;
  return *rows;
}

}  // namespace

kernel_rows::kernel_rows(std::initializer_list<kernel_row> rows) {
  for (const kernel_row& row : rows) table().emplace(row.stub, row.function);
}

}  // namespace nuq

// The kernel behind the stub of that name, or null.
extern "C" NUQ_VISIBLE void* nuq_kernels_find(const char* stub) {
  const auto row = nuq::table().find(stub);
  return row == nuq::table().end() ? nullptr : row->second;
}
