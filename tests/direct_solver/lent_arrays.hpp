#pragma once

#include <memory>

#include "platform/core/solver/records.hpp"
#include "support/guarded.hpp"

// Arrays as callers lend them to exported steps: each as long as the step may read it, and behind that there is no memory.
namespace nuq::test {

class lent_arrays {
 public:
  template <class V>
  V* copy(const V* from, std::int64_t count) {
    V* const to = room<V>(count);
    std::copy_n(from, count, to);
    return to;
  }
  template <class V>
  V* copy(const solver::array<V>& from) {
    return copy(from.data(), from.size());
  }
  template <class V>
  V* room(std::int64_t count) {
    const auto lent = std::make_shared<guarded<V>>(count);
    kept_.push_back(lent);
    return lent->data();
  }

 private:
  std::vector<std::shared_ptr<void>> kept_;
};

// A factor for solves. Nobody tells them where the last row list ends, and of blocks that differ in size they know the list's
// length only from the panel's height.
template <class T, class I>
class lent_factor : lent_arrays {
  using position = solver::position;
  const solver::solver_record<I>& from_;
  bool is_lu_ = solver::is_unsymmetric(from_.kind), has_pivots_ = !solver::is_positive(from_.kind),
       varies_ = static_cast<bool>(from_.block_start);

 public:
  explicit lent_factor(const solver::solver_record<I>& from) : from_(from) {}

  I* first_column = copy(from_.first_column);
  position* row_start = copy(from_.row_start.data(), from_.supernode_count);
  I* rows = copy(from_.rows);
  position* column_start = copy(from_.column_start.data(), varies_ ? 0 : from_.order + std::int64_t{1});
  T* l = copy(from_.factored.values.template values<T>(), from_.value_count);
  position* u_column_start = copy(from_.u_column_start.data(), is_lu_ ? from_.order : 0);
  T* u = copy(from_.factored.u_values.template values<T>(), is_lu_ ? from_.u_value_count : 0);
  I* pivots = copy(from_.factored.pivots.data(), has_pivots_ ? from_.scalar_order : 0);
  I* column_pivots = copy(from_.factored.column_pivots.data(), is_lu_ ? from_.scalar_order : 0);
  I* column_supernode = copy(from_.column_supernode);
  I* tree = copy(from_.tree);
  position* value_start = copy(from_.block_value_start);
  position* row_offset = copy(from_.block_row_offset);
  position* block_start = copy(from_.block_start);
};

}  // namespace nuq::test
