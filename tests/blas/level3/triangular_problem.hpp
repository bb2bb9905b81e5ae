/*
 * Builds triangular systems whose answer is known and runs any product or solve on them. A
 * triangular_pair makes A, X and Y from a triangular_case, with xgemm on a full copy of A as the
 * reference. Its two measuring methods then turn X into Y or Y back into X through whatever
 * routine they are given. check_routines applies them to the public drivers, and check_driver to
 * an inner driver that routine_on wraps in the same signature.
 */
#pragma once

#include "blas/drivers.hpp"
#include "blas/level3/triangle_problem.hpp"
#include "blas/level3/triangular/problem.hpp"

namespace nuq::test {

struct triangular_case {
  const char* name;
  char side;
  char uplo;
  char transa;
  char diag;
  index_t m;
  index_t n;
  int alpha = 2;
};

// Y = alpha * op(A) * X, or alpha * X * op(A), known exactly: the product must make Y of X, and the solve X of Y. Whatever of A
// may not be read is NaN.
template <class T>
class triangular_pair {
 public:
  explicit triangular_pair(const triangular_case& s)
      : s_(s),
        order_(s.side == 'L' ? s.m : s.n),
        lda_(order_ + 3),
        ldb_(s.m + 5),
        alpha_(make_value<T>(s.alpha, s.alpha > 1 ? 1 : 0)),
        a_(whole_numbers<T>(lda_ * order_, 1)),
        x_(whole_numbers<T>(ldb_ * s.n, 2)),
        y_(x_) {
    // Starts as zeros and receives only what the routine may use of A, so a general product with
    // it equals the triangular one.
    std::vector<T> full(lda_ * order_);
    for (index_t j = 0; j < order_; ++j) {
      for (index_t i = 0; i < lda_; ++i) {
        T& element = a_[i + j * lda_];
        if (i == j) {
          // The stored diagonal runs -1, 2, 2, -1 and so on, never near zero, which keeps the
          // solve well defined. For a unit diagonal the full copy has 1 and the stored A gets NaN.
          element = full[i + j * lda_] = s.diag == 'U' ? T{1} : T(i % 3 ? 2 : -1);
          if (s.diag == 'U') element = not_a_number<T>;
        } else if (i < order_ && (i < j) == (s.uplo == 'U')) {
          element /= real_of<T>(1024);  // so that a large system stays easy to solve
          // Row 3 of column 1 is kept for 'L', since false == false, and dropped for 'U'. Rows
          // from order_ on are padding and become NaN as well.
          full[i + j * lda_] = element;
        } else {
          element = not_a_number<T>;
        }
      }
    }
    // Beta is zero, so Y's old content does not enter. The padding of Y keeps the values copied
    // from X, and comparing whole arrays therefore also finds writes below row m.
    const T zero{};
    if (s.side == 'L')
      xgemm(&s.transa, "N", &s.m, &s.n, &s.m, &alpha_, full.data(), &lda_, x_.data(), &ldb_, &zero, y_.data(), &ldb_);
    else
      xgemm("N", &s.transa, &s.m, &s.n, &s.n, &alpha_, x_.data(), &ldb_, full.data(), &lda_, &zero, y_.data(), &ldb_);
  }

  template <class Trmm>
  index_t wrong_products(const Trmm& trmm) const {
    std::vector<T> b = x_;
    call(trmm, alpha_, b.data());
    return different_elements(b, y_);
  }

  // The largest difference, in units of rounding error.
  template <class Trsm>
  double error_of_solution(const Trsm& trsm) const {
    std::vector<T> b = y_;
    // Y holds alpha times the product, so solving with 1 / alpha gives back X itself. Alpha must
    // not be zero here.
    call(trsm, T{1} / alpha_, b.data());
    double worst = 0;
    for (std::size_t i = 0; i < b.size(); ++i) {
      const double difference = std::abs(b[i] - x_[i]);
      if (!(difference <= worst)) worst = difference;
    }
    return worst / std::numeric_limits<real_of<T>>::epsilon();
  }

 private:
  template <class Routine>
  void call(const Routine& routine, const T& alpha, T* b) const {
    routine(&s_.side, &s_.uplo, &s_.transa, &s_.diag, &s_.m, &s_.n, &alpha, a_.data(), &lda_, b, &ldb_);
  }

  // Initialised in this order, which matters: the leading dimensions need order_, the arrays need
  // those, and y_ copies x_.
  triangular_case s_;
  index_t order_, lda_, ldb_;
  T alpha_;
  std::vector<T> a_, x_, y_;
};

// The differences are absolute: for float, 200 * 2^-23 allows about 2.4e-5.
inline constexpr double few_roundings = 200;

template <class T>
void check_routines(const triangular_pair<T>& p) {
  EXPECT_EQ(p.wrong_products(driver::trmm), 0);
  EXPECT_LT(p.error_of_solution(driver::trsm), few_roundings);
}

// A routine that leaves its work to driver(problem, threads).
template <operation_code operation, class T, class Driver>
auto routine_on(const Driver& driver) {
  // Holds the driver by reference, so the driver must outlive the routine returned.
  return [&driver](const char* side, const char* uplo, const char* transa, const char* diag, const index_t* m, const index_t* n,
                   const T* alpha, const T* a, const index_t* lda, T* b, const index_t* ldb) {
    thread_info ti;
    initialize_thread_info(&ti, 6, 3, 3);
    driver(make_triangular_problem<operation, T>(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb), ti);
  };
}

template <class T, class Driver>
void check_driver(const triangular_case& s, const Driver& driver) {
  const triangular_pair<T> p(s);
  EXPECT_EQ(p.wrong_products(routine_on<op_trmm, T>(driver)), 0);
  EXPECT_LT(p.error_of_solution(routine_on<op_trsm, T>(driver)), few_roundings);
}

// Every combination of the option letters.
template <class Check>
void for_all_letters(const Check& check) {
  // Makes 2 * 2 * 3 * 2 = 24 calls.
  for (char side : {'L', 'R'})
    for (char uplo : {'U', 'L'})
      for (char trans : {'N', 'T', 'C'})
        for (char diag : {'U', 'N'}) {
          SCOPED_TRACE(testing::Message() << side << uplo << trans << diag);
          check(side, uplo, trans, diag);
        }
}

}  // namespace nuq::test
