#pragma once

#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "lapack/common/routine.hpp"
#include "platform/core/lapack/routines.hpp"

// The four factorizations that leave Q as reflectors, and the unthreaded routines for each: those that make Q, those that apply
// it, the first of each pair for the whole job and the second reflector by reflector.
//
// A reflector's vector is a line of A, a column or a row, with its places counted along that line. Forward ones have their 1 at
// the place of their own number and zeros before it; of backward ones the last ends at the last place. The Q of rows is the
// adjoint of the one that the adjoint of A has by columns.
namespace nuq {

struct qr_form {
  static constexpr bool is_forward = true, by_columns = true;
  static constexpr auto xgenerate = core::xungqr;
  static constexpr auto generate_unblocked = core::ung2r;
  static constexpr auto xapply = core::xunmqr;
  static constexpr auto apply_unblocked = core::unm2r;
  template <class T>
  static constexpr routine<T> generating{"ORGQR", "UNGQR"};
  template <class T>
  static constexpr routine<T> applying{"ORMQR", "UNMQR"};
};
struct ql_form {
  static constexpr bool is_forward = false, by_columns = true;
  static constexpr auto xgenerate = core::xungql;
  static constexpr auto generate_unblocked = core::ung2l;
  static constexpr auto xapply = core::xunmql;
  static constexpr auto apply_unblocked = core::unm2l;
  template <class T>
  static constexpr routine<T> generating{"ORGQL", "UNGQL"};
  template <class T>
  static constexpr routine<T> applying{"ORMQL", "UNMQL"};
};
struct rq_form {
  static constexpr bool is_forward = false, by_columns = false;
  using of_adjoint = ql_form;
  static constexpr auto xgenerate = core::xungrq;
  static constexpr auto generate_unblocked = core::ungr2;
  static constexpr auto xapply = core::xunmrq;
  static constexpr auto apply_unblocked = core::unmr2;
  template <class T>
  static constexpr routine<T> generating{"ORGRQ", "UNGRQ"};
  template <class T>
  static constexpr routine<T> applying{"ORMRQ", "UNMRQ"};
};
struct lq_form {
  static constexpr bool is_forward = true, by_columns = false;
  using of_adjoint = qr_form;
  static constexpr auto xgenerate = core::xunglq;
  static constexpr auto generate_unblocked = core::ungl2;
  static constexpr auto xapply = core::xunmlq;
  static constexpr auto apply_unblocked = core::unml2;
  template <class T>
  static constexpr routine<T> generating{"ORGLQ", "UNGLQ"};
  template <class T>
  static constexpr routine<T> applying{"ORMLQ", "UNMLQ"};
};

// Below this order reflectors are taken one by one.
template <class T>
inline constexpr index_t smallest_blocked_order = sizeof(real_of<T>) == sizeof(float) ? 32 : 48;

// The k reflectors of A in blocks of nb, the last one shorter, each with its triangular factor T.
template <class T, class Form>
struct reflector_blocks {
  const T* a;
  index_t lda;
  const T* tau;
  index_t length, k, nb;  // length: of a line
  T* t;                   // k x nb elements

  static constexpr const char* direct = Form::is_forward ? "F" : "B";
  static constexpr const char* storev = Form::by_columns ? "C" : "R";

  struct block {
    index_t first, count;  // reflectors
    range places;          // that they change
    T* t;
  };
  index_t count() const { return quotient_up(k, nb); }
  block operator[](index_t number) const {
    const index_t first = number * nb, size = std::min(nb, k - first);
    const range places = Form::is_forward ? range{first, length - first} : range{0, length - k + first + size};
    return {first, size, places, t + first * nb};
  }

  // `line` is that of the first reflector.
  const T* vectors(const block& b, index_t line) const {
    return Form::by_columns ? a + b.places.start + line * lda : a + line + b.places.start * lda;
  }
  void join(const block& b, index_t line) const {
    core::larft(direct, storev, &b.places.length, &b.count, vectors(b, line), &lda, tau + b.first, b.t, &nb);
  }
};

}  // namespace nuq
