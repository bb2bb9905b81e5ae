#pragma once

#include "sparse_blas/drivers/frame.hpp"
#include "sparse_blas/operands.hpp"
#include "sparse_blas/span_of_indices.hpp"
#include "threading/work_array.hpp"

// Products with operands by rows, whose entries add to rows of c anywhere. Threads that share out a few columns would write the
// same cache lines. But in most matrices that come from a grid, neighbouring rows reach only a stretch of c: then each thread
// takes rows. Every other part of them runs first, then those between, so that no two parts meet in c at one time.
namespace nuq::sparse_driver {

// The threads for which such parts are long enough, as far as some rows tell. A look at all of them would cost small matrices
// more than threads save.
template <class I>
index_t threads_for_reach(const form& f, index_t threads, index_t m, index_t k, const I* columns, const I* starts) {
  if (adds_to_own_rows(f)) return threads;
  index_t reach = 0;
  for (index_t sample = 0; sample < 32; ++sample) {
    const range row = split::proportional(m, 32, sample);
    const index_t middle = split::proportional(k, 32, sample).start;
    if (row.length < 1) continue;
    const index_t end = index_t{starts[row.start + 1]} - starts[0];
    for (index_t e = index_t{starts[row.start]} - starts[0]; e < end; ++e)
      reach = std::max(reach, std::abs(index_t{columns[e]} - f.base - middle));
  }
  return std::min(threads, k / (4 * reach + 2));
}

struct part_of_rows {
  range rows;
  index_t lowest, highest;  // rows of c that it adds to; none where highest < lowest
  index_t longest;          // row, in entries
};

template <class I>
part_of_rows examine(const form& f, range rows, const I* columns, const I* starts) {
  if (rows.length < 1) return {rows, 0, -1, 0};
  index_t longest = 0;
  for (index_t r = rows.start; r < rows.end(); ++r) longest = std::max(longest, index_t{starts[r + 1]} - starts[r]);
  const index_t begin = index_t{starts[rows.start]} - starts[0], end = index_t{starts[rows.end()]} - starts[0];
  if (adds_to_own_rows(f) || begin == end) return {rows, rows.start, rows.end() - 1, longest};
  const auto [lowest, highest] = widened<I>({columns[begin], columns[begin]}, columns + begin, end - begin);
  const range own = f.kind == 'g' ? range{lowest - f.base, 1} : rows;  // a diagonal belongs to the others
  return {rows, std::min<index_t>(lowest - f.base, own.start), std::max<index_t>(highest - f.base, own.end() - 1), longest};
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
bool by_alternate_rows(const form& f, const sized_parts& work, family::spblas::csr_mm_range<T, I>* kernel, const I* m,
                       const I* n, const I* k, const T* alpha, const T* values, const I* columns, const I* starts,
                       const I* ends, const T* b, const I* ldb, T* c, const I* ldc, const T* beta) {
  if (work.parts <= 1 || !split::one_pointer(starts, ends)) return false;
  // Four regions and a look at all columns take as long as the shorter of these. Two threads win it back later than more do.
  const double shares = work.parts > 2 ? 6 : 60;
  if (time_for(bytes_of<T, I>(index_t{starts[*m]} - starts[0], *n)) < shares * nuq_core_least_share) return false;
  const index_t pairs = threads_for_reach(f, work.parts, *m, *k, columns, starts), parts = 2 * pairs;
  if (pairs < std::max<index_t>(2, *n * sizeof(T) / 64)) return false;  // more threads can share out the columns
  const work_array<part_of_rows> all = make_work<part_of_rows>(parts);
  if (!all) return false;
  // A team of another size would have to be formed anew.
  const auto for_each_pair = [&](const auto& body) {
    run_team(work.threads, [&](int rank, int size) {
      for (index_t pair = rank; pair < pairs; pair += size) body(pair);
    });
  };
  for_each_pair([&](index_t pair) {
    for (const index_t part : {2 * pair, 2 * pair + 1})
      all[part] = examine(f, split::rows_by_entries(starts, *m, parts, part), columns, starts);
  });
  if (!alternate_parts_are_apart(all.get(), parts)) return false;

  // The kernel gets a few rows as a matrix of their own. Its diagonal begins at the first of them, from which it must see the
  // columns.
  index_t room = 2048;
  for (index_t p = 0; p < parts; ++p) room = std::max(room, all[p].longest);
  const work_array<I> seen_columns = make_work<I>(pairs * room);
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
    for_each_pair([&](index_t pair) { multiply(all[2 * pair + turn].rows, &seen_columns[pair * room]); });
  return true;
}

}  // namespace nuq::sparse_driver
