#pragma once

#include <gtest/gtest.h>

#include "direct_solver/matrices.hpp"
#include "platform/core/solver/analysis/analyse.hpp"
#include "platform/core/solver/analysis/prepare_pivots.hpp"

// Test matrices in the forms that the solver's core takes.
namespace nuq::test {

// How a matrix is stored: each number by itself, blocks of one size, or rows that the factor keeps together.
enum class storage { scalar, kept_together, blocks_of_2, blocks_that_differ };

template <class T, class I>
struct stored_matrix {
  sparse_matrix<T, I> scalars;  // from 0, to check solutions
  std::vector<I> start, columns, group;
  std::vector<T> values;
  I order;
  std::int64_t block_size = 1;
  bool stores_blocks = false;

  stored_matrix(const pattern& rows, int kind, storage form) : scalars(make(rows, kind, form)) {
    if (form == storage::blocks_of_2) {
      store_blocks(2);
      return;
    }
    const sparse_matrix<T, I> from_one = scalars.one_based();
    start = from_one.row_start;
    columns = from_one.columns;
    values = from_one.values;
    order = scalars.n;
    if (form == storage::scalar) return;
    stores_blocks = form == storage::blocks_that_differ;
    for (std::size_t v = 0; v < rows.size(); ++v) group.insert(group.end(), width(v), static_cast<I>(v + 1));
  }

  solver::matrix_pattern<I> pattern_view() const {
    solver::matrix_pattern<I> a;
    a.kind = static_cast<solver::matrix_kind>(scalars.kind);
    a.order = order;
    a.start = start.data();
    a.columns = columns.data();
    a.block_size = block_size;
    a.group = group.empty() ? nullptr : group.data();
    a.group_count = group.empty() ? 0 : group.back();
    a.stores_blocks = stores_blocks;
    return a;
  }

 private:
  static std::int64_t width(std::int64_t v) { return 1 + v % 3; }
  static sparse_matrix<T, I> make(const pattern& rows, int kind, storage form) {
    if (form == storage::scalar) return make_matrix<T, I>(rows, kind);
    return make_matrix<T, I>(in_blocks(rows, [&](std::int64_t v) { return form == storage::blocks_of_2 ? 2 : width(v); }),
                             kind);
  }

  // Blocks by column; of a symmetric matrix those of the upper triangle, the diagonal ones whole.
  void store_blocks(I b) {
    block_size = b;
    order = scalars.n / b;
    std::vector<std::vector<std::pair<I, T>>> by_row(scalars.n);
    for_each_entry(scalars, [&](I i, I j, T value) { by_row[i].emplace_back(j, value); });
    start = {1};
    for (I block = 0; block < order; ++block) {
      std::vector<I> place(order, -1);
      for (I r = 0; r < b; ++r) {
        for (const auto& [j, value] : by_row[block * b + r]) {
          if (stores_upper_triangle(scalars.kind) && j / b < block) continue;
          I& k = place[j / b];
          if (k < 0) {
            k = static_cast<I>(columns.size());
            columns.push_back(j / b + 1);
            values.resize(values.size() + b * b);
          }
          values[(k * b + j % b) * b + r] = value;
        }
      }
      start.push_back(static_cast<I>(columns.size()) + 1);
    }
  }
};

// With what a call of the solver does first where pivots can't be relied on.
template <class T, class I>
int analyse_scaled(solver::solver_record<I>& record, solver::matrix_pattern<I> matrix, const T* values,
                   const solver::analysis_settings& settings) {
  solver::array<I> group;
  const int error = solver::prepare_pivots(record, matrix, group, values, true);
  return error != solver::status::done ? error : solver::analyse(record, matrix, settings);
}

}  // namespace nuq::test
