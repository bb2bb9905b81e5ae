#pragma once

#include <algorithm>
#include <cmath>

#include "blas/scalar.hpp"

// Every way in which the BLAS cuts rows, columns or elements into parts. Each function answers for one part alone, so that
// a thread finds its share without asking the others. The parts follow each other without gaps; some may be empty.
namespace nuq {

struct range {
  index_t start;
  index_t length;
  constexpr index_t end() const { return start + length; }
  friend constexpr bool operator==(const range&, const range&) = default;
};

// Where a part of a vector begins. The pointer to a vector with a negative increment is its lowest address, which holds
// the last element, and the same is true of the part.
template <class T>
constexpr T* part_of(T* vector, index_t total, range part, index_t increment) {
  return vector + (increment < 0 ? part.end() - total : part.start) * increment;
}

// How the work of a column changes along the range: an upper triangle's columns grow, a lower triangle's shrink.
enum class slope { rising, falling };
constexpr slope column_slope(const char* uplo) { return same_letter(uplo, 'U') ? slope::rising : slope::falling; }

// A block of a range; empty behind its end.
constexpr range clipped(index_t start, index_t length, index_t total) {
  start = std::min(start, total);
  return {start, std::min(length, total - start)};
}

// Blocks of one length, of which the last in the range may be short, from either end on.
template <class Body>
void for_each_block(range whole, index_t length, bool backward, const Body& body) {
  const index_t count = (whole.length + length - 1) / length;
  for (index_t i = 0; i < count; ++i) {
    const index_t start = (backward ? count - 1 - i : i) * length;
    body(range{whole.start + start, std::min(length, whole.length - start)});
  }
}

namespace split {

// Chunks of one length, of which the last part takes whatever is left.
constexpr range chunks(index_t total, index_t parts, index_t part, index_t chunk) {
  const index_t start = std::min(part * chunk, total);
  return {start, part + 1 < parts ? std::min(chunk, total - start) : total - start};
}

// Lengths differ by one at most; the longer parts come first.
constexpr range balanced(index_t total, index_t parts, index_t part) {
  const index_t share = total / parts, longer = total % parts;
  return {part * share + std::min(part, longer), share + (part < longer ? 1 : 0)};
}

// Equal parts of whole granules, and a last one that may be much longer.
constexpr range last_takes_rest(index_t total, index_t parts, index_t part, index_t granule = 1) {
  return chunks(total, parts, part, total / parts / granule * granule);
}

// Equal parts, one longer than the exact share when the last part would become too long otherwise.
constexpr range even(index_t total, index_t parts, index_t part) {
  const index_t share = total / parts, last = total - share * (parts - 1);
  return chunks(total, parts, part, last > share + 1 ? share + 1 : share);
}

// The summation index of a product, for partial results that are added up afterwards.
constexpr range slice_of_k(index_t k, index_t parts, index_t part) {
  const index_t share = k / parts, last = k - share * (parts - 1);
  return chunks(k, parts, part, last > parts ? share + 1 : share);
}

// Parts are rounded up to whole granules, so that the last ones may be short or empty. The first granule began `skew`
// elements before the range: with the distance to the cache line's start there, all cuts lie between two lines.
constexpr range rounded_up(index_t total, index_t parts, index_t part, index_t granule, index_t skew = 0) {
  const index_t share = (total + skew + parts - 1) / parts;
  const range whole = chunks(total + skew, parts, part, (share + granule - 1) / granule * granule);
  const index_t start = std::max<index_t>(whole.start - skew, 0);
  return {start, whole.end() - skew - start};
}

// Whole granules for everyone; the first parts take one more, and the last of these also what is less than a granule.
constexpr range whole_granules(index_t total, index_t parts, index_t part, index_t granule) {
  const index_t share = total / parts / granule * granule, rest = total - share * parts;
  const index_t longer = std::max<index_t>(rest / granule, 1);
  if (part >= longer) return {part * share + rest, share};
  const index_t start = part * (share + granule);
  return {start, part + 1 < longer ? share + granule : longer * share + rest - start};
}

// Columns that hold equal numbers of elements, of a triangle (as many rows as columns) or of the trapezoid that a block of
// its rows cuts out: the triangle's columns and, at its high side, columns of all rows. Inner cuts are rounded down to
// whole granules.
inline range equal_areas(index_t rows, index_t columns, index_t parts, index_t part, slope work, index_t granule = 1) {
  if (rows < 1) return balanced(columns, parts, part);
  const index_t full = columns - rows;
  const index_t area = (full * rows + rows * (rows + 1) / 2) / parts;
  // Columns of 1, 2, 3, ... elements that hold so many together.
  const auto columns_of = [](index_t elements) {
    return static_cast<index_t>((std::sqrt(8.0 * static_cast<double>(elements) + 1) - 1) * 0.5);
  };
  const auto cut_before = [&](index_t next) {
    if (next == 0) return index_t{0};
    if (next == parts) return columns;
    const index_t left = next * area, right = (parts - next) * area;
    index_t cut = work == slope::rising ? columns_of(left) : left / rows;
    if (work == slope::rising && cut >= rows) cut = columns - right / rows;
    if (work == slope::falling && cut >= full) cut = columns - columns_of(right);
    return cut / granule * granule;
  };
  const index_t start = cut_before(part);
  return {start, cut_before(part + 1) - start};
}

// Diagonal blocks of whole fours, to be taken in pairs: thread t of T gets blocks t and 2T - 1 - t of 2T, one with a long
// strip beside it and one with a short strip. The blocks with the short strips take what the division leaves over.
constexpr range paired_block(index_t total, index_t blocks, index_t block, slope work) {
  if (work == slope::falling) {
    const range mirrored = paired_block(total, blocks, blocks - 1 - block, slope::rising);
    return {total - mirrored.end(), mirrored.length};
  }
  const index_t size = total / blocks / 4 * 4, rest = total - size * blocks;
  const index_t larger = rest / 4, odd = rest % 4;
  const index_t first_larger = odd ? 1 : 0;
  if (block < first_larger) return {0, size + odd};
  const index_t before = std::min(block - first_larger, larger);
  return {odd + block * size + 4 * before, size + (block - first_larger < larger ? 4 : 0)};
}

}  // namespace split
}  // namespace nuq
