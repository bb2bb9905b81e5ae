#pragma once

#include "sparse_blas/drivers/frame.hpp"
#include "sparse_blas/operands.hpp"
#include "threading/work_array.hpp"

// Products with operands by rows, whose entries add to rows of c anywhere. Threads that share out a few columns would write the
// same cache lines. But in most matrices that come from a grid, neighbouring rows reach only a stretch of c: then each thread
// takes rows. Every other part of them runs first, then those between, so that no two parts meet in c at one time.
namespace nuq::sparse_driver {

struct part_of_rows {
  range rows;
  index_t lowest, highest;  // rows of c that it adds to; none where highest < lowest
  index_t longest;          // row, in entries
};

template <class I>
part_of_rows examine(const form& f, range rows, const I* columns, const I* starts) {
  part_of_rows part{rows, std::numeric_limits<I>::max(), -1, 0};
  if (f.kind != 'g' && rows.length > 0) part.lowest = rows.start, part.highest = rows.end() - 1;
  for (index_t r = rows.start; r < rows.end(); ++r) part.longest = std::max(part.longest, index_t{starts[r + 1]} - starts[r]);
  if (adds_to_own_rows(f)) return part;
  const index_t end = index_t{starts[rows.end()]} - starts[0];
  for (index_t e = index_t{starts[rows.start]} - starts[0]; e < end; ++e) {
    part.lowest = std::min(part.lowest, index_t{columns[e]} - f.base);
    part.highest = std::max(part.highest, index_t{columns[e]} - f.base);
  }
  return part;
}

inline bool alternate_parts_are_apart(const part_of_rows* all, index_t parts) {
  index_t reached[2] = {-1, -1};
  for (index_t p = 0; p < parts; ++p) {
    if (all[p].highest < all[p].lowest) continue;
    if (all[p].lowest <= reached[p % 2]) return false;
    reached[p % 2] = all[p].highest;
  }
  return true;
}

// True when the product was done this way.
template <class T, class I>
bool by_alternate_rows(const form& f, index_t threads, family::spblas::csr_mm_range<T, I>* kernel,
                       NUQ_ARGS_csr_mm_range(T, I)) {
  if (threads <= 1 || !split::one_pointer(starts, ends)) return false;
  const index_t parts = 2 * threads;
  const work_array<part_of_rows> all = make_work<part_of_rows>(parts);
  if (!all) return false;
  run_parts(static_cast<int>(threads), parts,
            [&](long part) { all[part] = examine(f, split::rows_by_entries(starts, *m, parts, part), columns, starts); });
  if (!alternate_parts_are_apart(all.get(), parts)) return false;

  // The kernel gets a few rows as a matrix of their own. Its diagonal begins at the first of them, from which it must see the
  // columns.
  index_t room = 2048;
  for (index_t p = 0; p < parts; ++p) room = std::max(room, all[p].longest);
  const work_array<I> seen_columns = make_work<I>(threads * room);
  if (!seen_columns) return false;
  const auto multiply = [&](range rows, I* seen) {
    const I first = 1;
    const T one{1};
    for (index_t r = rows.start, next; r < rows.end(); r = next) {
      for (next = r + 1; next < rows.end() && index_t{starts[next + 1]} - starts[r] <= room;) ++next;
      const index_t entry = index_t{starts[r]} - starts[0], entries = index_t{starts[next]} - starts[r];
      for (index_t e = 0; e < entries; ++e) seen[e] = static_cast<I>(columns[entry + e] - r);
      const I height = static_cast<I>(next - r), width = static_cast<I>(*k - r);
      kernel(&first, n, &height, n, &width, alpha, values + entry, seen, starts + r, starts + r + 1, b + r * *ldb, ldb,
             c + r * *ldc, ldc, &one);
    }
  };
  sparse_operands::scale({is_transposed(f) ? *k : *m, *n}, *beta, c, *ldc);
  for (const int turn : {0, 1})
    run_parts(static_cast<int>(threads), threads,
              [&](long pair) { multiply(all[2 * pair + turn].rows, &seen_columns[pair * room]); });
  return true;
}

}  // namespace nuq::sparse_driver
