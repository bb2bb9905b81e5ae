// Copies between a window of a packed triangle and an ordinary matrix. Only elements of the stored triangle take part, so
// that threads can pack neighbouring windows at the same time.

#include <algorithm>

#include "platform/core/lapack/routines.hpp"

namespace nuq {
namespace {

// copy(packed, full, count) for the stored part of each column of the window.
template <class Packed, class Full, class Copy>
void each_column(const char* uplo, Packed* ap, index_t n, index_t i, index_t j, index_t m, index_t p, Full* b, index_t ldb,
                 Copy copy) {
  const bool is_upper = same_letter(uplo, 'U');
  for (index_t column = j; column < j + p; ++column) {
    // Rows and columns count from 1, and both bounds are inclusive. The window's rows i to i + m -
    // 1 are cut at the diagonal: from above for a lower triangle, from below for an upper one.
    const index_t first = is_upper ? i : std::max(i, column);
    const index_t last = std::min(i + m - 1, is_upper ? column : n);
    // The window may lie partly or wholly in the other triangle. Without this, such a column would
    // pass a count of zero or less.
    if (first > last) continue;
    // Chosen so that adding row - 1 gives the element's place. For an upper triangle it is the
    // number of elements in earlier columns: column 3 has 3 before it, so row 2 is at 4. For a
    // lower one it is that number less column - 1, since column c begins at row c: with n = 4,
    // column 3 gives 5, and its first element, row 3, is at 7, behind columns of 4 and 3 elements.
    const index_t before = is_upper ? column * (column - 1) / 2 : (column - 1) * (2 * n - column) / 2;
    // In b the element keeps its place within the window, so a column cut at its top starts first
    // - i rows down.
    copy(ap + before + first - 1, b + (column - j) * ldb + (first - i), last - first + 1);
  }
}

// Elements of b that fall outside the stored triangle keep their old values; they are neither
// cleared nor mirrored.
template <class T>
void unpack(const char* uplo, const T* ap, const index_t* n, const index_t* i, const index_t* j, const index_t* m,
            const index_t* p, T* b, const index_t* ldb) {
  each_column(uplo, ap, *n, *i, *j, *m, *p, b, *ldb,
              [](const T* packed, T* full, index_t count) { std::copy_n(packed, count, full); });
}

// The inverse of unpack for the same window: it reads just those elements of b that unpack would
// write.
template <class T>
void pack(const char* uplo, T* ap, const index_t* n, const index_t* i, const index_t* j, const index_t* m, const index_t* p,
          const T* b, const index_t* ldb) {
  each_column(uplo, ap, *n, *i, *j, *m, *p, b, *ldb,
              [](T* packed, const T* full, index_t count) { std::copy_n(full, count, packed); });
}

}  // namespace
}  // namespace nuq

#define NUQ_PACKED(letter, T)                                                                                            \
  extern "C" void nuq_lapack_##letter##ppunpack(const char* uplo, const T* ap, nuq::family::ints n, nuq::family::ints i, \
                                                nuq::family::ints j, nuq::family::ints m, nuq::family::ints p, T* b,     \
                                                nuq::family::ints ldb, int) {                                            \
    nuq::unpack(uplo, ap, n, i, j, m, p, b, ldb);                                                                        \
  }                                                                                                                      \
  extern "C" void nuq_lapack_##letter##pppack(const char* uplo, T* ap, nuq::family::ints n, nuq::family::ints i,         \
                                              nuq::family::ints j, nuq::family::ints m, nuq::family::ints p, const T* b, \
                                              nuq::family::ints ldb, int) {                                              \
    nuq::pack(uplo, ap, n, i, j, m, p, b, ldb);                                                                          \
  }
NUQ_PACKED(s, float)
NUQ_PACKED(d, double)
NUQ_PACKED(c, nuq::cfloat)
NUQ_PACKED(z, nuq::cdouble)
