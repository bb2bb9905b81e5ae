#pragma once

#include "platform/core/solver/supernode/panel.hpp"

namespace nuq::test {

// A factor's row lists as the solves for one vector take them: below the diagonal blocks a number for each scalar row.
template <class I>
struct scalar_rows {
  std::vector<I> rows;
  std::vector<std::int64_t> start{1};

  template <class T>
  explicit scalar_rows(const solver::factor<T, I>& all) {
    for (I s = 1; s <= all.count; ++s) {
      const solver::panel<T, I> p = solver::panel_of(all, s);
      rows.insert(rows.end(), p.column_count, I(-1));
      for (I i = p.column_count; i < p.row_count; ++i) {
        for (std::int64_t r = 0; r < all.shape.in(p.rows[i]); ++r) {
          rows.push_back(static_cast<I>(all.shape.before(p.rows[i]) + r + 1));
        }
      }
      start.push_back(static_cast<std::int64_t>(rows.size()) + 1);
    }
  }
};

}  // namespace nuq::test
