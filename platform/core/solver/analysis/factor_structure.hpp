/*
 * Turns an elimination order and its supernodes into the index arrays of a solver record:
 * permutations, panels, row lists and the starts of the factor's values. Groups are first laid out
 * as factor columns, then each supernode is cut into panels, which the record calls supernodes,
 * and the later steps give each panel its rows, parent and value positions. column_ and
 * panel_place_ carry places over into columns and panels between the steps. write_tree() needs
 * them and the record's column_supernode, so it comes after write(). Columns, rows and panels
 * count from 1 in the record, with 0 as the parent of a root.
 */
#pragma once

#include <algorithm>
#include <numeric>

#include "platform/core/solver/analysis/rows_below.hpp"
#include "platform/core/solver/analysis/separator_tree.hpp"

namespace nuq::solver {

// Writes the supernodes into the record, as all later phases read them: wide ones cut into panels, and groups of rows taken
// apart where the factor doesn't store them as blocks.
template <class I>
class factor_structure {
 public:
  // Keeps references only, so all arguments have to outlive this object.
  factor_structure(const matrix_pattern<I>& a, const row_groups<I>& groups, const elimination<I>& order,
                   const supernode_partition<I>& partition, const rows_below<I>& below, solver_record<I>& record)
      : a_(a), groups_(groups), order_(order), partition_(partition), below_(below), record_(record), memory_(record.memory) {}

  // Each step reads what earlier ones set, and the first allocation that fails ends the chain with
  // false and leaves the record partly filled. place_block_values() has to be last: it replaces
  // the value_count of place_values().
  bool write(const analysis_settings& settings) {
    return place_rows() && cut(settings) && list_rows() && place_values() && place_block_values();
  }

  // The dissection's ranges of places become ranges of supernodes.
  [[nodiscard]] bool write_tree() {
    using table = tree_table<I>;
    const I leaves = record_.part_count = order_.leaves, count = record_.supernode_count;
    const std::int64_t ways = 2 * std::int64_t{leaves} * tree_levels(leaves);
    if (!record_.tree.allocate(table::by_thread + ways, memory_)) return false;
    const auto write = [&](I pair, I first, I last) {
      record_.tree[2 * pair] = first;
      record_.tree[2 * pair + 1] = last;
    };
    // With one leaf order_.tree may be empty, so it isn't read: the last panel stands for the
    // separator, all before it for the leaf. If there is just one panel, the leaf is 1 to 0, an
    // empty range.
    if (leaves == 1) {
      write(0, 1, count - 1);
      write(1, count, count);
    } else {
      // Pairs below `leaves` are the leaves, pair `leaves` spans all separators, and those behind
      // it are single separators.
      for (I pair = 0; pair < 2 * leaves; ++pair) {
        const I first = order_.tree[2 * pair], last = order_.tree[2 * pair + 1];
        if (first <= last) {
          write(pair, supernode_at(first), supernode_at(last));
        } else {
          // An empty range can begin one place behind the last, which has no column to look up. It
          // gets a fixed pair whose last is below its first.
          write(pair, 2, 1);
        }
      }
    }
    write_ways(record_.dissection(), record_.tree.data() + table::by_thread);
    return true;
  }

 private:
  // The group's first column is enough, as cut() never ends a panel inside a group.
  I supernode_at(I place) const { return record_.column_supernode[column_[place - 1] - 1]; }
  bool in_blocks() const { return a_.stores_blocks; }
  I group_size(I place) const { return groups_.size(order_.node_at[place - 1]); }
  I columns_of(I place) const { return column_[place] - column_[place - 1]; }

  // column_[p - 1]: the factor's first column for the group at place p.
  bool place_rows() {
    if (!column_.allocate(order_.count + std::int64_t{1}, memory_) || !record_.permutation.allocate(a_.order, memory_) ||
        !record_.inverse_permutation.allocate(a_.order, memory_)) {
      return false;
    }
    // Groups of 2, 1 and 3 rows give 1, 3, 4, 7, or 1, 2, 3, 4 where each group is one block
    // column. The closing entry lets columns_of() work for the last place.
    column_[0] = 1;
    I next = 0;
    for (I place = 1; place <= order_.count; ++place) {
      column_[place] = column_[place - 1] + (in_blocks() ? 1 : group_size(place));
      for (I i = 0; i < group_size(place); ++i) {
        const I row = groups_.row(order_.node_at[place - 1], i);
        // Both permutations count the matrix's rows, even where the factor's columns are blocks.
        record_.permutation[next] = row;
        record_.inverse_permutation[row - 1] = ++next;
      }
    }
    record_.order = column_[order_.count] - 1;
    record_.scalar_order = a_.order * a_.block_size;
    record_.block_size = a_.block_size;
    if (!in_blocks()) return true;
    if (!record_.block_start.allocate(record_.order + std::int64_t{1}, memory_)) return false;
    record_.block_start[0] = 1;
    for (I place = 1; place <= order_.count; ++place) {
      record_.block_start[place] = record_.block_start[place - 1] + group_size(place);
    }
    return true;
  }

  // For places first to end - 1; a column with c nonzeros counts as c * c.
  double work(I first, I end) const {
    return std::accumulate(order_.nonzeros.data() + first - 1, order_.nonzeros.data() + end - 1, 0.0,
                           [](double sum, double nonzeros) { return sum + nonzeros * nonzeros; });
  }

  // Into equal parts, groups whole. cut_(place) = 1 where a panel begins.
  bool cut(const analysis_settings& settings) {
    // A place begins at most one panel, so this has room for all panels and the closing entry.
    if (!panel_place_.allocate(order_.count + std::int64_t{1}, memory_)) return false;
    // A separator with a tenth of the work gets several panels even if it is narrow: threads wait for each of them.
    const double heavy = 0.1 * work(1, order_.count + 1);
    I count = 0;
    for (I s = 0; s < partition_.count; ++s) {
      std::int64_t width = 0, done = 0;
      for (I place = partition_.first[s]; place < partition_.first[s + 1]; ++place) width += group_size(place);
      width *= a_.block_size;
      const bool in_leaf = order_.leaves == 1 || partition_.first[s] < order_.tree[2 * order_.leaves];
      std::int64_t panel_width = in_leaf ? settings.panel_width : std::min(settings.panel_width, settings.separator_width);
      // With a panel_width of 128, a heavy separator of 960 columns gets 960 / 12 = 80, hence 12
      // panels; one of 600 gets 50, raised to 64, hence 10.
      if (!in_leaf && work(partition_.first[s], partition_.first[s + 1]) > heavy)
        panel_width = std::clamp(width / 12, std::min<std::int64_t>(panel_width, 64), panel_width);
      const std::int64_t parts = std::max<std::int64_t>((width + panel_width - 1) / panel_width, 1);
      std::int64_t part = 0;
      for (I place = partition_.first[s]; place < partition_.first[s + 1]; ++place) {
        // A panel begins at the first group where `done` reaches the next mark. Width 10 in 3
        // parts has marks at 0, 3 and 6, so single columns make panels of 3, 3 and 4. Groups of 8
        // and 2 pass two marks at once and make only two panels. The mark at 0 starts a panel with
        // each supernode, so none spans two.
        if (done >= part * width / parts && part < parts) {
          panel_place_[count++] = place;
          ++part;
        }
        done += group_size(place) * a_.block_size;
      }
    }
    panel_place_[count] = order_.count + 1;
    record_.supernode_count = count;
    return true;
  }

  bool list_rows() {
    const I count = record_.supernode_count;
    if (!record_.first_column.allocate(count + std::int64_t{1}, memory_) ||
        !record_.row_start.allocate(count + std::int64_t{1}, memory_) ||
        !record_.column_supernode.allocate(record_.order, memory_) || !record_.parent.allocate(count, memory_, 0)) {
      return false;
    }
    position rows = 0;
    each_panel([&](I panel, I s) {
      record_.first_column[panel] = column_[panel_place_[panel] - 1];
      record_.row_start[panel] = rows + 1;
      // A panel's list runs from its first column to the end of the whole supernode, then takes
      // the rows below that. Columns 1 to 6 cut in half, with row 9 below, give 1 to 6, 9 and 4 to
      // 6, 9: row_start is 1, 8, 12.
      rows += column_[partition_.first[s + 1] - 1] - record_.first_column[panel];
      for (position i = below_.start[s]; i < below_.start[s + 1]; ++i) rows += columns_of(below_.places[i]);
    });
    record_.first_column[count] = record_.order + 1;
    record_.row_start[count] = rows + 1;
    if (!record_.rows.allocate(rows, memory_)) return false;

    I* next = record_.rows.data();
    const auto add = [&](I column, I end) {
      while (column < end) *next++ = column++;
    };
    // Has to walk exactly as the counting pass did, or the lists no longer fit row_start.
    each_panel([&](I panel, I s) {
      add(record_.first_column[panel], column_[partition_.first[s + 1] - 1]);
      for (position i = below_.start[s]; i < below_.start[s + 1]; ++i) {
        add(column_[below_.places[i] - 1], column_[below_.places[i]]);
      }
      std::fill(record_.column_supernode.data() + record_.first_column[panel] - 1,
                record_.column_supernode.data() + record_.first_column[panel + 1] - 1, panel + 1);
    });
    // The first row behind a panel's own columns names its parent: in the example rows[3] = 4,
    // which is in panel 2. Parents are later panels, so column_supernode must be complete before
    // this loop. Without such a row the parent stays 0.
    for (I panel = 0; panel < count; ++panel) {
      const position below = record_.row_start[panel] - 1 + record_.first_column[panel + 1] - record_.first_column[panel];
      if (below < record_.row_start[panel + 1] - 1) record_.parent[panel] = record_.column_supernode[record_.rows[below] - 1];
    }
    return true;
  }

  // visit(panel, its supernode), both from 0.
  template <class Visit>
  void each_panel(Visit&& visit) const {
    for (I panel = 0, s = 0; panel < record_.supernode_count; ++panel) {
      while (partition_.first[s + 1] <= panel_place_[panel]) ++s;
      visit(panel, s);
    }
  }

  bool place_values() {
    const bool has_u = is_unsymmetric(a_.kind);
    if (!record_.column_start.allocate(record_.order + std::int64_t{1}, memory_)) return false;
    if (has_u && !record_.u_column_start.allocate(record_.order + std::int64_t{1}, memory_)) return false;
    position next = 1, next_u = 1;
    record_.total_work = 0;
    for (I panel = 0; panel < record_.supernode_count; ++panel) {
      const I first = record_.first_column[panel], end = record_.first_column[panel + 1];
      const position height = record_.row_start[panel + 1] - record_.row_start[panel];
      // L columns take the panel's full height, diagonal part included, U columns only what lies
      // below the panel. With 7 rows and 3 columns, L columns begin at 1, 8, 15 and U columns,
      // without blocks, at 1, 5, 9.
      const position below = scalar_rows(panel, end - first) / a_.block_size;
      for (I column = first; column < end; ++column) {
        record_.column_start[column - 1] = next;
        next += height;
        if (!has_u) continue;
        record_.u_column_start[column - 1] = next_u;
        next_u += below * (in_blocks() ? record_.shape().in(column) : 1);
      }
      record_.total_work += height * (record_.shape().before(end) - record_.shape().before(first));
    }
    record_.column_start[record_.order] = next;
    if (has_u) record_.u_column_start[record_.order] = next_u;
    record_.value_count = (next - 1) * a_.block_size * a_.block_size;
    record_.u_value_count = (next_u - 1) * a_.block_size * a_.block_size;
    return true;
  }

  // Of a panel's list, from place `from` on.
  position scalar_rows(I panel, position from) const {
    const position begin = record_.row_start[panel] - 1 + from, end = record_.row_start[panel + 1] - 1;
    // Here all rows have the same size; blocks can differ, so theirs are added up one by one.
    if (!in_blocks()) return (end - begin) * a_.block_size;
    position sum = 0;
    for (position i = begin; i < end; ++i) sum += record_.shape().in(record_.rows[i]);
    return sum;
  }

  bool place_block_values() {
    if (!in_blocks()) return true;
    if (!record_.block_value_start.allocate(record_.order + std::int64_t{1}, memory_) ||
        !record_.block_row_offset.allocate(record_.rows.size(), memory_)) {
      return false;
    }
    position next = 1;
    for (I panel = 0; panel < record_.supernode_count; ++panel) {
      position height = 0;
      for (position i = record_.row_start[panel] - 1; i < record_.row_start[panel + 1] - 1; ++i) {
        // Offsets start again from 0 in each panel: row blocks of 2, 1 and 3 get 0, 2 and 3, and
        // the height is 6. A column block of 2 then takes 12 values.
        record_.block_row_offset[i] = height;
        height += record_.shape().in(record_.rows[i]);
      }
      for (I column = record_.first_column[panel]; column < record_.first_column[panel + 1]; ++column) {
        record_.block_value_start[column - 1] = next;
        next += height * record_.shape().in(column);
      }
    }
    record_.block_value_start[record_.order] = next;
    record_.value_count = next - 1;
    return true;
  }

  const matrix_pattern<I>& a_;
  const row_groups<I>& groups_;
  const elimination<I>& order_;
  const supernode_partition<I>& partition_;
  const rows_below<I>& below_;
  solver_record<I>& record_;
  memory_use& memory_;
  array<I> column_;
  // From 0: the place where each panel begins, rising, then order_.count + 1.
  array<I> panel_place_;
};

}  // namespace nuq::solver
