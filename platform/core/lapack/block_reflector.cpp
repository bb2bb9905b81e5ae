// Applies a block of k reflectors, I - V T V^H or its conjugate transpose, from one side to C. LAPACK's own version would
// multiply on the calling thread; this one goes through the threaded products, which take nearly all of the time.
//
// V holds a unit triangle V1, first or last, and a full part V2, by columns or, conjugated, by rows. The work array W is
// C^H V or C V. V1's diagonal and other half hold foreign data.

#include <nuq/transposition.h>

#include <algorithm>

#include "blas/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

using driver::gemm, driver::trmm;
constexpr detail::kernel_family<nuq_trans_nuq_somatcopy, nuq_trans_nuq_domatcopy, nuq_trans_nuq_comatcopy,
                                nuq_trans_nuq_zomatcopy>
    copy;

// The k rows (from the left) or columns of C that meet V1, as columns of W: conjugated when they are rows.
template <class T, class Visit>
void with_first_part(bool left, T* c1, index_t ldc, T* w, index_t ldw, index_t length, index_t k, Visit visit) {
  for (index_t column = 0; column < k; ++column) {
    for (index_t row = 0; row < length; ++row) {
      visit(left ? c1[column + row * ldc] : c1[row + column * ldc], w[row + column * ldw]);
    }
  }
}

template <class T>
void larfb(const char* side, const char* trans, const char* direct, const char* storev, const index_t* m, const index_t* n,
           const index_t* k, const T* v, const index_t* ldv, const T* t, const index_t* ldt, T* c, const index_t* ldc, T* work,
           const index_t* ldwork) {
  if (*m <= 0 || *n <= 0) return;
  const bool left = same_letter(side, 'L'), forward = same_letter(direct, 'F'), by_columns = same_letter(storev, 'C');
  const index_t order = left ? *m : *n, length = left ? *n : *m, rest = order - *k;
  const index_t v_step = by_columns ? 1 : *ldv, c_step = left ? 1 : *ldc;
  const index_t first1 = forward ? 0 : rest, first2 = forward ? *k : 0;
  const T *v1 = v + first1 * v_step, *v2 = v + first2 * v_step;
  T *c1 = c + first1 * c_step, *c2 = c + first2 * c_step;
  const T one = 1, minus_one = -1;
  const char* const as_stored = "N";
  const char* const transposed = "C";
  const char* const v_itself = by_columns ? as_stored : transposed;
  const char* const v_adjoint = by_columns ? transposed : as_stored;
  const char* const v1_half = by_columns == forward ? "L" : "U";
  const char* const t_half = forward ? "U" : "L";
  // From the left W is the adjoint of what T multiplies.
  const char* const t_form = same_letter(trans, 'N') == left ? transposed : as_stored;
  // W (I - V T V^H), of which V1 and T are triangles.
  const auto multiply_by_triangles = [&](index_t lines, T alpha, T* w, index_t ldw) {
    trmm("R", v1_half, v_itself, "U", &lines, k, &one, v1, ldv, w, &ldw);
    trmm("R", t_half, t_form, "N", &lines, k, &one, t, ldt, w, &ldw);
    trmm("R", v1_half, v_adjoint, "U", &lines, k, &alpha, v1, ldv, w, &ldw);
  };

  // Without V2 the block is a small matrix, and C a single product with it.
  constexpr index_t many = 4;  // times as many lines
  if (rest == 0 && length > many * *k) {
    if (const work_array<T> memory = make_work<T>(*k * *k)) {
      T* const block = memory.get();
      std::fill_n(block, *k * *k, T{});
      const auto add_one = [&] {
        for (index_t i = 0; i < *k; ++i) block[i * (*k + 1)] += one;
      };
      add_one();
      multiply_by_triangles(*k, minus_one, block, *k);
      add_one();
      const T zero = 0;
      if (left) {
        copy('C', 'T', *k, *n, T{1}, c, *ldc, work, *n);
        gemm("C", "T", k, n, k, &one, block, k, work, n, &zero, c, ldc);
      } else {
        core::xlacpy("A", m, k, c, ldc, work, ldwork);
        gemm("N", "N", m, k, k, &one, work, ldwork, block, k, &zero, c, ldc);
      }
      return;
    }
  }

  with_first_part(left, c1, *ldc, work, *ldwork, length, *k, [=](T& in_c, T& in_w) { in_w = left ? conjugate(in_c) : in_c; });
  trmm("R", v1_half, v_itself, "U", &length, k, &one, v1, ldv, work, ldwork);
  if (rest > 0) {
    gemm(left ? transposed : as_stored, v_itself, &length, k, &rest, &one, c2, ldc, v2, ldv, &one, work, ldwork);
  }
  trmm("R", t_half, t_form, "N", &length, k, &one, t, ldt, work, ldwork);
  if (rest > 0 && left) {
    gemm(v_itself, transposed, &rest, &length, k, &minus_one, v2, ldv, work, ldwork, &one, c2, ldc);
  } else if (rest > 0) {
    gemm(as_stored, v_adjoint, &length, &rest, k, &minus_one, work, ldwork, v2, ldv, &one, c2, ldc);
  }
  trmm("R", v1_half, v_adjoint, "U", &length, k, &one, v1, ldv, work, ldwork);
  with_first_part(left, c1, *ldc, work, *ldwork, length, *k, [=](T& in_c, T& in_w) { in_c -= left ? conjugate(in_w) : in_w; });
}

}  // namespace
}  // namespace nuq

#define NUQ_LARFB(letter, T)                                                                                                 \
  extern "C" void nuq_lapack_##letter##larfb(const char* side, const char* trans, const char* direct, const char* storev,    \
                                             nuq::family::ints m, nuq::family::ints n, nuq::family::ints k, const T* v,      \
                                             nuq::family::ints ldv, const T* t, nuq::family::ints ldt, T* c,                 \
                                             nuq::family::ints ldc, T* work, nuq::family::ints ldwork, int, int, int, int) { \
    nuq::larfb(side, trans, direct, storev, m, n, k, v, ldv, t, ldt, c, ldc, work, ldwork);                                  \
  }
NUQ_LARFB(s, float)
NUQ_LARFB(d, double)
NUQ_LARFB(c, nuq::cfloat)
NUQ_LARFB(z, nuq::cdouble)
