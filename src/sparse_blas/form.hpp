#pragma once

#include <string_view>

namespace nuq {

// What a classic sparse routine does, as the letters in its name say it (kernels/grammar.h). As a template argument it lets
// one template stand for every name that a row of the table makes.
struct form {
  int base = 0;          // of the stored indices
  char operation = 'n';  // n: A, t: transposed, c: transposed and conjugated, s: conjugated
  char kind = 'g';       // g: general, s: symmetric, h: Hermitian, a: antisymmetric, t: triangular, d: diagonal
  bool upper = false;    // which triangle counts
  bool unit = false;     // the diagonal is taken as ones
  char layout = 'f';     // of dense matrices, c: by rows, f: by columns
  friend constexpr bool operator==(const form&, const form&) = default;
};

// Of "dcsr0nslnc", with or without what follows. Names outside the grammar have no form.
constexpr form parse(std::string_view name) {
  if (name.size() < 10 || (name[4] != '0' && name[4] != '1')) return {};
  return {name[4] - '0', name[5], name[6], name[7] == 'u', name[8] == 'u', name[9]};
}

// The form's place in a table of functions.
inline constexpr int form_slots = 2 * 4 * 6 * 2 * 2 * 2;
constexpr int slot(const form& f) {
  int place = f.base;
  place = place * 4 + static_cast<int>(std::string_view("ntcs").find(f.operation));
  place = place * 6 + static_cast<int>(std::string_view("gshatd").find(f.kind));
  place = place * 2 + f.upper;
  place = place * 2 + f.unit;
  return place * 2 + (f.layout == 'f');
}

}  // namespace nuq
