// Where the entries of a symmetric matrix go in its factor. Every node gets the list of its neighbours in the factor's order,
// each with the place of the value that joins them; the lists are then walked side by side with the supernodes' row lists.

#include <algorithm>
#include <cstdlib>

#include "direct_solver/exports/analysis/structure.hpp"
#include "platform/core/solver/analysis/sorting.hpp"

namespace nuq {
namespace {

template <class I>
struct neighbour_lists {
  I n;
  const I *start, *columns, *permutation, *inverse;
  I *list_start, *node, *entry;

  // Entries of the node's own row count negative, but for its diagonal.
  void fill(I* cursor) const {
    std::fill_n(list_start, n + 1, I{0});
    for (I j = 0; j < n; ++j) {
      const I row = permutation[j];
      for (I e = start[row - 1]; e < start[row]; ++e) ++list_start[inverse[columns[e - 1] - 1]];
      list_start[j + 1] += start[row] - start[row - 1] - 1;
    }
    list_start[0] = 1;
    for (I j = 0; j < n; ++j) list_start[j + 1] += list_start[j];
    std::copy_n(list_start, n, cursor);
    for (I j = 0; j < n; ++j) {
      const I row = permutation[j], first = start[row - 1];
      add(cursor, j, j, first);
      for (I e = first + 1; e < start[row]; ++e) {
        const I other = inverse[columns[e - 1] - 1] - 1;
        add(cursor, other, j, e);
        add(cursor, j, other, -e);
      }
    }
  }

  void sort() const {
    for (I j = 0; j < n; ++j) {
      solver::sort_with(list_start[j + 1] - list_start[j], node + list_start[j] - 1, entry + list_start[j] - 1);
    }
  }

 private:
  void add(I* cursor, I to, I neighbour, I value) const {
    const I place = cursor[to]++ - 1;
    node[place] = neighbour + 1;
    entry[place] = value;
  }
};

// What the walk writes, one entry after the other.
template <class I>
struct map_writer {
  I *start, *source;
  std::int64_t* target;
  I* row;  // null: not wanted
  I next = 1;

  void add(std::int64_t place, I entry, I matrix_row) {
    target[next - 1] = entry < 0 ? -place : place;
    source[next - 1] = std::abs(entry);
    if (row != nullptr) row[next - 1] = matrix_row;
    ++next;
  }
};

template <class I>
void map_column(const neighbour_lists<I>& lists, I column, I first, const I* rows, std::int64_t column_place,
                map_writer<I>& map) {
  std::int64_t i = column - first;  // the row list begins with the supernode's own columns
  for (I k = lists.list_start[column - 1]; k < lists.list_start[column]; ++k) {
    const I neighbour = lists.node[k - 1];
    if (neighbour < column) continue;
    while (rows[i] != neighbour) ++i;
    map.add(column_place + i, lists.entry[k - 1], lists.permutation[neighbour - 1]);
  }
  map.start[column] = map.next;
}

template <class I>
void map_values(const neighbour_lists<I>& lists, I count, const I* first_column, const std::int64_t* row_start, const I* rows,
                const std::int64_t* column_start, I* cursor, map_writer<I> map) {
  if (lists.n < 1) {
    lists.list_start[0] = 1;
  } else {
    lists.fill(cursor);
    lists.sort();
  }
  map.start[0] = 1;
  for (I s = 0; s < count; ++s) {
    const I first = first_column[s];
    const std::int64_t height = row_start[s + 1] - row_start[s], place = column_start[first - 1];
    for (I column = first; column < first_column[s + 1]; ++column) {
      map_column(lists, column, first, rows + row_start[s] - 1, place + (column - first) * height, map);
    }
  }
}

}  // namespace
}  // namespace nuq

#define NUQ_VALUE_MAP(prefix, I)                                                                                               \
  extern "C" void prefix##invs_perm_mod_zarelo(const I* n, const I* start, const I* columns, const I* permutation,             \
                                               const I* inverse, const I* count, const I* first_column, const void*,           \
                                               const std::int64_t* row_start, const I* rows, const std::int64_t* column_start, \
                                               I* map_source, I* list_start, I* node, I* entry, I* work, I*, I*, I* map_start, \
                                               std::int64_t* map_target, I* map_row, const I* wants_rows) {                    \
    nuq::map_values<I>({*n, start, columns, permutation, inverse, list_start, node, entry}, *count, first_column, row_start,   \
                       rows, column_start, work, {map_start, map_source, map_target, *wants_rows != 0 ? map_row : nullptr});   \
  }
NUQ_FOR_EACH_SOLVER_WIDTH(NUQ_VALUE_MAP)
