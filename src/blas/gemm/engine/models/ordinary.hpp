#pragma once

#include <algorithm>

#include "blas/gemm/engine/models/split_3d.hpp"
#include "blas/gemm/engine/models/split_k.hpp"

// The models of ordinary processors. They ask in turn: does the product do without shared copies, is it large enough for
// look-ahead, is it better cut along k? What remains is a split of C's rows or columns, or a grid.
namespace nuq::models {

inline void set_lookahead(int group, int width_divisor, index_t panel_height, thread_info* ti) {
  ti->partition = partition_lookahead;
  ti->copy = copy_lookahead;
  ti->rounding = 0;
  ti->lookahead_group = group;
  ti->lookahead_divisor = width_divisor;
  ti->panel_height = panel_height;
  ti->lookahead_height = 0;
  ti->group_layout = 0;
  ti->a_sharers = ti->team;
}

// What a model says of products that get neither look-ahead nor the other special forms.
struct plain_limits {
  index_t width;  // columns that suit one thread; from more than half of it on, a split of n is good enough
  index_t rows_a_thread;
  index_t shared_a_columns;
  bool whole_rows;  // op(B) is narrow enough for every thread to take all of it

  bool suits(index_t columns) const { return columns > width / 2 && columns <= width; }
};

inline void share_plainly(const cost_constants& type, const product_shape& s, const plain_limits& limits, thread_info* ti) {
  const index_t team = ti->team;
  ti->copy = copy_none;
  if (!ti->reproducible && gains_by_split_k(type, s, ti->team)) {
    ti->partition = partition_k;
    ti->grid_rows = ti->grid_columns = 1;
    ti->grid_depth = ti->team;
    return;
  }
  if (s.m >= 1000 && s.n >= limits.shared_a_columns) {
    ti->partition = partition_n;
    ti->copy = copy_shared_a;
    ti->a_sharers = ti->team;
    return;
  }
  if (wants_whole_columns(s, team)) {
    ti->partition = partition_n;
    return;
  }
  if (s.m >= type.tall && !limits.whole_rows && !limits.suits(s.n / team)) {
    index_t rows = 1, columns = team;
    while (columns % 2 == 0 && rows < 4 && s.m / rows >= type.tall &&
           !(s.n / team <= limits.width && s.n / columns > limits.width / 2)) {
      rows *= 2;
      columns /= 2;
    }
    ti->partition = partition_grid;
    ti->grid_rows = static_cast<std::int32_t>(rows);
    ti->grid_columns = static_cast<std::int32_t>(columns);
    return;
  }
  const bool enough_rows = s.m / team >= limits.rows_a_thread || s.n < type.columns_a_thread * team;
  ti->partition = s.n < s.m && enough_rows ? partition_m : partition_n;
}

// C must fit into memory several times, and k be long in comparison with it.
inline bool may_split_k(const cost_constants& type, const product_shape& s, const thread_info& ti) {
  constexpr index_t memory = 100 << 20;
  return !ti.reproducible && ti.split_k_allowed == 2 && ti.team % 2 == 0 && s.m * s.n < memory / type.bytes &&
         s.k >= 8 * std::min(s.m, s.n);
}

inline bool is_large(const product_shape& s) { return s.m >= 1304 && s.n >= 16 && s.k >= 1304; }

inline void choose_for_avx2(const cost_constants& type, const product_shape& s, thread_info* ti) {
  if (prefers_split_3d_on_avx2(type, s, *ti)) return size_split_3d_on_avx2(type, s, ti);
  const index_t width = 1536 / type.bytes, team_width = width * ti->team, panel_height = 64000 / type.bytes;
  if (s.m > 2000 && s.k > 1536) {
    if (s.n > team_width && ti->team % 2 == 0) return set_lookahead(2, 1, panel_height, ti);
    if (s.n <= team_width && (4 * s.n > team_width || s.n >= 4000) && ti->team % 4 == 0) {
      return set_lookahead(4, 2 * s.n < team_width + 8 * width ? 2 : 1, panel_height, ti);
    }
  }
  ti->rounding = 0;
  if (is_large(s) && s.k >= std::max(s.m, s.n) && may_split_k(type, s, *ti)) return split_k_on_grid(type, s, false, ti);
  share_plainly(type, s, {width, type.rows_a_thread, 4000, s.n <= width && s.m / ti->team >= type.tall / 2}, ti);
}

inline void choose_for_avx512(const cost_constants& type, const product_shape& s, const processor& cpu, thread_info* ti) {
  if (prefers_split_3d_on_avx512(type, s, *ti)) return size_split_3d_on_avx512(type, s, cpu, ti);
  const index_t team = ti->team, usual_team = std::max<index_t>(team, 8);
  // Threads that take tiles by themselves are up to a fifth faster than groups, which meet twice for each tile. With little of
  // op(B) for each they are slower than a plain split.
  const bool deep = s.k >= 3072 / type.bytes, high = s.m >= 1536 / type.bytes;
  const bool wide = s.n > type.avx512.lookahead_columns * usual_team;
  const bool enough = s.n * s.k * type.bytes > 700'000 * usual_team;
  if (deep && high && wide && enough) return set_lookahead(1, 2, 6144 / type.bytes, ti);
  ti->rounding = 0;
  if ((is_large(s) || s.n * team < 8 * s.k) && may_split_k(type, s, *ti)) return split_k_on_grid(type, s, s.n >= s.m, ti);
  const index_t shared_a_columns = type.avx512.shared_a_columns ? type.avx512.shared_a_columns * team : 4000;
  share_plainly(type, s, {type.avx512.width, 2 * type.rows_a_thread, shared_a_columns, false}, ti);
}

}  // namespace nuq::models
