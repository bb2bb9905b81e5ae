// Other storages for CSR matrices, and CSR for theirs. Sizes are counted before anything is filled, so that a result never goes
// beyond its arrays.

#include "platform/kernels/registry.hpp"
#include "sparse_blas/kernels/stubs.hpp"
#include "sparse_handle/storage/services.hpp"
#include "threading/work_array.hpp"

namespace nuq::sparse {
namespace {

// The integers that tell a converter what to do.
enum control { direction, base_of_rows, base_of_others, upper_triangle, capacity, selection };
// Negative means that nothing could be done for want of memory. With `entries_left_out` the result
// is complete except for the entries that have no place in it.
enum : int { converted = 0, does_not_fit = 1, entries_left_out = 2, no_memory = -1 };

// New lines of the lengths that stand behind each pointer. False if they have more than `room` elements.
template <class I>
bool make_pointers(index_t lines, I base, index_t room, I* pointers) {
  // The sum is kept in index_t, so that the comparison with the room holds even where it exceeds
  // the range of I. Lengths 2, 0, 3 at base 1 become 1, 3, 3, 6, which needs room for 5. The
  // pointers are written to the end even if the answer is false.
  index_t next = base;
  pointers[0] = base;
  for (index_t i = 0; i < lines; ++i) {
    next += pointers[i + 1];
    pointers[i + 1] = static_cast<I>(next);
  }
  return next - base <= room;
}

// CSR rows of what each(f) tells f(row, column, value), twice the same. Zeros are only padding in the other storages.
template <class T, class I, class Each>
int make_rows(const I* job, index_t m, T* a, I* ja, I* ia, const Each& each) {
  const I base = job[base_of_rows];
  std::fill_n(ia, m + 1, I{});
  // Each row is counted one place further on, where `make_pointers` expects the lengths.
  each([&](index_t row, index_t, T value) { ia[row + 1] += value != T{}; });
  if (!make_pointers(m, base, job[capacity], ia)) return does_not_fit;
  each([&](index_t row, index_t column, T value) {
    if (value == T{}) return;
    // The start of each row serves as its write position, so rows may come in any order and mixed
    // with each other.
    const index_t place = ia[row]++ - base;
    ja[place] = static_cast<I>(column) + base;
    a[place] = value;
  });
  // Starts 0, 2, 3 have become 2, 3, 3 after filling, and moving them up by one restores 0, 2, 3.
  // The ranges overlap, so the copy has to run from the back.
  std::copy_backward(ia, ia + m, ia + m + 1);  // each start has moved to the next one's place
  ia[0] = base;
  return converted;
}

// Hands out rows and columns counted from 0, whatever the base. Equal positions and stored zeros
// are passed on as they are, and it is for f to add or skip them.
template <class T, class I, class F>
void for_each_entry(const I* job, index_t m, const T* a, const I* ja, const I* ia, const F& f) {
  const index_t base = job[base_of_rows];
  for (index_t row = 0; row < m; ++row)
    for (index_t p = ia[row] - base; p < ia[row + 1] - base; ++p) f(row, ja[p] - base, a[p]);
}

// In rising order, into `distances` if there is room for all.
template <class T, class I>
bool find_diagonals(const I* job, index_t m, const T* a, const I* ja, const I* ia, I* marks, I* distances, I* count) {
  // Distances run from 1 - m to m - 1 and are shifted to begin at 0: for m = 3, the entry in row 2
  // and column 0 marks place 0, and the main diagonal is place 2.
  for_each_entry(job, m, a, ja, ia, [&](index_t row, index_t column, T) { marks[column - row + m - 1] = 1; });
  const I room = *count;
  *count = 0;
  for (index_t d = 0; d < 2 * m - 1; ++d) {
    if (marks[d] == 0) continue;
    // Counting goes on after the room is used up, so that `count` returns the number needed even
    // when the answer is false.
    if (*count < room) distances[*count] = static_cast<I>(d - m + 1);
    ++*count;
  }
  return *count <= room;
}

template <class T, class I>
int to_diagonals(const I* job, index_t m, const T* a, const I* ja, const I* ia, T* values, index_t ld, I* distances, I* count,
                 T* rest_a, I* rest_ja, I* rest_ia) {
  const work_array<I> numbers = make_work<I>(2 * m);  // of the diagonal at a distance, from 1
  if (!numbers) return no_memory;
  std::fill_n(numbers.get(), 2 * m, I{});
  const bool finds = job[selection] != 0;
  if (finds && !find_diagonals(job, m, a, ja, ia, numbers.get(), distances, count)) return does_not_fit;
  for (I d = 0; d < *count; ++d) {
    // A distance outside the matrix gets no number, but its column of values is still cleared.
    // Where the diagonals were just searched for, the numbers replace the marks.
    if (std::abs(index_t{distances[d]}) < m) numbers[distances[d] + m - 1] = d + 1;
    std::fill_n(values + d * ld, m, T{});
  }
  bool is_all = true;
  for_each_entry(job, m, a, ja, ia, [&](index_t row, index_t column, T value) {
    const index_t number = numbers[column - row + m - 1];
    // An element keeps the index of its row within its diagonal, so the places of a diagonal that
    // lie outside the matrix stay zero. Equal positions add up.
    if (number > 0)
      values[(number - 1) * ld + row] += value;
    else
      is_all = false;
  });
  // A search has found every diagonal with an entry, so nothing can be left over.
  if (finds) return converted;
  if (!rest_ia) return is_all ? converted : entries_left_out;
  // What has no diagonal goes to a CSR matrix of its own, which keeps the base and the order of
  // the entries but drops zeros.
  return make_rows(job, m, rest_a, rest_ja, rest_ia, [&](const auto& f) {
    for_each_entry(job, m, a, ja, ia, [&](index_t row, index_t column, T value) {
      if (numbers[column - row + m - 1] == 0) f(row, column, value);
    });
  });
}

template <class T, class I>
void csr_dia(const I* job, const I* m, T* a, I* ja, I* ia, T* values, const I* ld, I* distances, I* count, T* rest_a,
             I* rest_ja, I* rest_ia, I* status) {
  if (job[direction] == 0) {
    *status = to_diagonals<T, I>(job, *m, a, ja, ia, values, *ld, distances, count, rest_a, rest_ja, rest_ia);
    return;
  }
  *status = make_rows(job, *m, a, ja, ia, [&](const auto& f) {
    // The bounds keep both row and column inside the matrix: for m = 4, distance -1 covers rows 1
    // to 3 and distance 2 rows 0 and 1. A row receives its entries in the order of the distances,
    // so its columns rise only if those do.
    for (index_t d = 0; d < *count; ++d)
      for (index_t row = std::max<index_t>(0, -distances[d]); row < std::min<index_t>(*m, *m - distances[d]); ++row)
        f(row, row + distances[d], values[d * *ld + row]);
  });
}

// A line is a row of a lower triangle or a column of an upper one, from its first entry to the diagonal.
template <class T, class I>
int to_skyline(const I* job, index_t m, const T* a, const I* ja, const I* ia, T* values, I* pointers) {
  const auto for_each_of_triangle = [&](const auto& f) {
    for_each_entry(job, m, a, ja, ia, [&](index_t row, index_t column, T value) {
      const index_t line = job[upper_triangle] ? column : row, length = line - (job[upper_triangle] ? row : column) + 1;
      if (length > 0) f(line, length, value);
    });
  };
  // Starting from 1 reserves a place for each diagonal element, even if the matrix has no entry
  // there.
  std::fill_n(pointers, m + 1, I{1});
  for_each_of_triangle(
      [&](index_t line, index_t length, T) { pointers[line + 1] = std::max(pointers[line + 1], static_cast<I>(length)); });
  const I base = job[base_of_others];
  if (!make_pointers(m, base, job[capacity], pointers)) return does_not_fit;
  // The values are touched only now that their number is known to fit.
  std::fill_n(values, pointers[m] - base, T{});
  // Lines are aligned at their ends: the diagonal, of length 1, is the last element, and an entry
  // of length 4 stands three places before it.
  for_each_of_triangle([&](index_t line, index_t length, T value) { values[pointers[line + 1] - base - length] += value; });
  return converted;
}

template <class T, class I>
void csr_sky(const I* job, const I* m, T* a, I* ja, I* ia, T* values, I* pointers, I* status) {
  if (job[direction] == 0) {
    *status = to_skyline<T, I>(job, *m, a, ja, ia, values, pointers);
    return;
  }
  *status = make_rows(job, *m, a, ja, ia, [&](const auto& f) {
    for (index_t line = 0; line < *m; ++line)
      for (index_t p = pointers[line], end = pointers[line + 1]; p < end; ++p) {
        const index_t index = line + 1 - (end - p);
        // In an upper triangle the line is the column, so the rows come mixed, which `make_rows`
        // allows. The base of the values is read from the first pointer, not from the job.
        job[upper_triangle] ? f(index, line, values[p - pointers[0]]) : f(line, index, values[p - pointers[0]]);
      }
  });
}

// Dense matrices stand by rows where indices count from 0, and by columns where they count from 1, as in products.
template <class T, class I>
void dense_csr(const I* job, const I* m, const I* n, T* dense, const I* ld, T* a, I* ja, I* ia, I* status) {
  // With a leading dimension of 5, row 1 and column 2 are at place 7 by rows and at 11 by columns.
  const auto element = [&](index_t row, index_t column) -> T& {
    return dense[job[base_of_rows] == 0 ? row * *ld + column : row + column * *ld];
  };
  const auto for_each_element = [&](const auto& f) {
    for (index_t row = 0; row < *m; ++row)
      for (index_t column = 0; column < *n; ++column) f(row, column, element(row, column));
  };
  *status = converted;
  if (job[direction] == 0) {
    *status = make_rows(job, *m, a, ja, ia, for_each_element);
    return;
  }
  // Clears just the m by n elements, not the gaps that a larger leading dimension leaves. It must
  // come first, because the entries are added and equal positions sum up.
  for_each_element([&](index_t row, index_t column, T) { element(row, column) = T{}; });
  for_each_entry(job, *m, a, ja, ia, [&](index_t row, index_t column, T value) { element(row, column) += value; });
}

// Gives a converter that returns its status the form of the others, which write it through their
// last argument. The function is a template argument, so each one yields a kernel with its own
// address.
template <auto* convert, class T, class I>
void csr_bsr(const I* job, const I* m, const I* lb, const I* stride, T* a, I* ja, I* ia, T* values, I* columns, I* pointers,
             I* status) {
  *status = convert(job, m, lb, stride, a, ja, ia, values, columns, pointers);
}

// The letter of the type is pasted into the name, so s with the first prefix yields
// nuq_spblas_nuq_scsrdia. The list ends in a comma, so that the lists can follow each other in the
// initializer below.
#define NUQ_CONVERTERS_OF(prefix, t, T, w, I)                                                                                  \
  NUQ_KERNEL(prefix##t##csrcoo, nuq_sparse_##t##_csrcoo_##w),                                                                  \
      NUQ_KERNEL(prefix##t##csrbsr, csr_bsr<nuq_sparse_##t##_csrbsr_##w, T, I>), NUQ_KERNEL(prefix##t##csrdia, csr_dia<T, I>), \
      NUQ_KERNEL(prefix##t##csrsky, csr_sky<T, I>), NUQ_KERNEL(prefix##t##dnscsr, dense_csr<T, I>),
// Each type is registered twice, with integers of 64 bits and, under the lp64 prefix, of 32 bits.
#define NUQ_CONVERTERS(t, T)                                 \
  NUQ_CONVERTERS_OF(nuq_spblas_nuq_, t, T, i8, std::int64_t) \
  NUQ_CONVERTERS_OF(nuq_spblas_lp64_nuq_, t, T, i4, std::int32_t)
const kernel_rows kernels{NUQ_CONVERTERS(s, float) NUQ_CONVERTERS(d, double) NUQ_CONVERTERS(c, cfloat)
                              NUQ_CONVERTERS(z, cdouble)};

}  // namespace
}  // namespace nuq::sparse
