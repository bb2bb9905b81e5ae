#pragma once

namespace nuq {

// What a stored matrix stands for; callers pass it by value.
struct sparse_matrix_descriptor {
  int type;
  int fill;
  int diagonal;
};

}  // namespace nuq
