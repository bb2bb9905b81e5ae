#pragma once

#include <string_view>

namespace nuq {

// The letters in the name of a classic sparse kernel (grammar.h). As a template argument they let one template stand for every
// name that a row of the table makes.
struct sparse_code {
  char base, operand, kind, triangle, diagonal, layout;
};

// Of "dcsr0nslnc__mvout", with or without what follows. Names outside the grammar have no code.
consteval sparse_code code_of(std::string_view name) {
  if (name.size() < 12 || name.substr(10, 2) != "__") return {};
  return {name[4], name[5], name[6], name[7], name[8], name[9]};
}

}  // namespace nuq
