#include "blas/level3/symmetric/engine.hpp"

#include "blas/level3/triangle_problem.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

// A product with a symmetric or Hermitian matrix, of which one triangle is stored; the other holds NaN.
template <class T, operation_code operation>
class symmetric_problem {
 public:
  struct shape {
    const char* name;
    char side;
    char uplo;
    index_t m;
    index_t n;
    int alpha = 2;
    int beta = 3;
  };

  explicit symmetric_problem(const shape& s)
      : s_(s),
        order_(s.side == 'L' ? s.m : s.n),
        lda_(order_ + 3),
        ldb_(s.m + 1),
        ldc_(s.m + 5),
        alpha_(make_value<T>(s.alpha, s.alpha)),
        beta_(make_value<T>(s.beta, s.beta)),
        a_(whole_numbers<T>(lda_ * order_, 1)),
        b_(whole_numbers<T>(ldb_ * s.n, 2)),
        c_(whole_numbers<T>(ldc_ * s.n, 3)),
        expected_(c_) {
    std::vector<T> full = a_;
    for (index_t j = 0; j < order_; ++j) {
      for (index_t i = 0; i < order_; ++i) {
        if (i == j) {
          if constexpr (operation == op_hemm) full[j + j * lda_].imag(0);
          continue;
        }
        if ((i < j) == (s.uplo == 'U')) continue;
        const T mirrored = a_[j + i * lda_];
        full[i + j * lda_] = operation == op_hemm ? conjugate(mirrored) : mirrored;
        a_[i + j * lda_] = not_a_number<T>;
      }
    }
    const T* const x = s.side == 'L' ? full.data() : b_.data();
    const T* const y = s.side == 'L' ? b_.data() : full.data();
    const index_t ldx = s.side == 'L' ? lda_ : ldb_, ldy = s.side == 'L' ? ldb_ : lda_;
    xgemm("N", "N", &s.m, &s.n, &order_, &alpha_, x, &ldx, y, &ldy, &beta_, expected_.data(), &ldc_);
    if (alpha_ == T{}) std::fill(b_.begin(), b_.end(), not_a_number<T>);
    if (beta_ != T{}) return;
    for (index_t j = 0; j < s.n; ++j) std::fill_n(&c_[j * ldc_], s.m, not_a_number<T>);
  }

  template <class Routine>
  index_t wrong_elements(const Routine& routine) const {
    std::vector<T> c = c_;
    routine(&s_.side, &s_.uplo, &s_.m, &s_.n, &alpha_, a_.data(), &lda_, b_.data(), &ldb_, &beta_, c.data(), &ldc_);
    return different_elements(c, expected_);
  }
  index_t wrong_elements() const {
    if constexpr (operation == op_hemm)
      return wrong_elements(driver::hemm);
    else
      return wrong_elements(driver::symm);
  }

 private:
  shape s_;
  index_t order_, lda_, ldb_, ldc_;
  T alpha_, beta_;
  std::vector<T> a_, b_, c_, expected_;
};

template <class T>
class SymmetricProduct : public testing::Test {};
TYPED_TEST_SUITE(SymmetricProduct, all_types);

template <class T, operation_code operation>
void agrees_with_plain_products() {
  using problem = symmetric_problem<T, operation>;
  for (char side : {'L', 'R'}) {
    for (char uplo : {'U', 'L'}) {
      for (const typename problem::shape& s : {
               typename problem::shape{"one kernel call", side, uplo, 16, 9},
               {"A cut by its order", side, uplo, side == 'L' ? 200 : 31, side == 'L' ? 31 : 200},
               {"all of A for each thread", side, uplo, side == 'L' ? 31 : 200, side == 'L' ? 200 : 31},
               {"fewer lines than threads", side, uplo, side == 'L' ? 5 : 18, side == 'L' ? 18 : 5},
               {"old values ignored", side, uplo, 100, 101, 2, 0},
               {"only scaled", side, uplo, 101, 100, 0, 3},
           }) {
        SCOPED_TRACE(testing::Message() << s.name << ", " << side << uplo);
        const problem p(s);
        const auto check = [&] { EXPECT_EQ(p.wrong_elements(), 0); };
        in_every_team(check);
        {
          const with strict(controls().cbwr_mode, 0x10000 | 1);
          in_every_team(check);
        }
        const with_kernel_interface older(1);
        in_every_team(check);
      }
    }
  }
}

TYPED_TEST(SymmetricProduct, AgreesWithPlainProducts) {
  agrees_with_plain_products<TypeParam, op_symm>();
  if constexpr (is_complex<TypeParam>) agrees_with_plain_products<TypeParam, op_hemm>();
}

TYPED_TEST(SymmetricProduct, StrictResultsDontDependOnTheThreads) {
  using T = TypeParam;
  const with strict(controls().cbwr_mode, 0x10000 | 1);
  const index_t m = 301, n = 200;
  const std::vector<T> a = fractions<T>(m * m, 1), b = fractions<T>(m * n, 2);
  const T alpha(0.7), beta(0.3);
  for (const char* side : {"L", "R"}) {
    const auto result = [&](int threads) {
      const with_threads count(threads);
      std::vector<T> c = b;
      driver::symm(side, "U", &m, &n, &alpha, a.data(), &m, b.data(), &m, &beta, c.data(), &m);
      return c;
    };
    const std::vector<T> wanted = result(1);
    for (int threads : {2, 3, 5, 8}) EXPECT_EQ(different_elements(result(threads), wanted), 0) << side << threads;
  }
}

// No processor that has kernels takes this way by itself.
TYPED_TEST(SymmetricProduct, AlongTheDiagonal) {
  using T = TypeParam;
  constexpr operation_code operation = is_complex<T> ? op_hemm : op_symm;
  for (char side : {'L', 'R'}) {
    for (char uplo : {'U', 'L'}) {
      SCOPED_TRACE(testing::Message() << side << uplo);
      const symmetric_problem<T, operation> p({"", side, uplo, side == 'L' ? 520 : 40, side == 'L' ? 40 : 520});
      const auto along_diagonal = [](const char* side, const char* uplo, const index_t* m, const index_t* n, const T* alpha,
                                     const T* a, const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c,
                                     const index_t* ldc) {
        thread_info ti;
        initialize_thread_info(&ti, 6, 3, 3);
        multiply_along_diagonal(make_symmetric_product<operation, T>(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc),
                                ti);
      };
      EXPECT_EQ(p.wrong_elements(along_diagonal), 0);
    }
  }
}

}  // namespace
}  // namespace nuq::test
