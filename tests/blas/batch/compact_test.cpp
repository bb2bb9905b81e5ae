#include "blas/drivers.hpp"
#include "blas/kernels.hpp"
#include "tests/support/numbers.hpp"
#include "tests/support/teams.hpp"

namespace nuq::test {
namespace {

constexpr driver::family<nuq_blas_sgemm_compact, nuq_blas_dgemm_compact> real_gemm;
constexpr driver::family<nuq_blas_cgemm_compact, nuq_blas_zgemm_compact> complex_gemm;
constexpr driver::family<nuq_blas_strsm_compact, nuq_blas_dtrsm_compact> real_trsm;
constexpr driver::family<nuq_blas_ctrsm_compact, nuq_blas_ztrsm_compact> complex_trsm;

template <class T>
struct packing;
#define NUQ_PACKING(T, letter)                                           \
  template <>                                                            \
  struct packing<T> {                                                    \
    static constexpr auto* pack = nuq_blas_##letter##gepack_compact;     \
    static constexpr auto* unpack = nuq_blas_##letter##geunpack_compact; \
  };
NUQ_PACKING(float, s)
NUQ_PACKING(double, d)
NUQ_PACKING(cfloat, c)
NUQ_PACKING(cdouble, z)

constexpr int by_rows = 101, by_columns = 102;

// A batch of matrices of one shape, which goes to a compact array and back.
template <class T>
struct batch {
  using real = real_of<T>;
  int layout, format;
  index_t rows, columns, count;
  index_t ld = (layout == by_columns ? rows : columns) + 2, ld_packed = ld - 1;
  index_t size = ld * (layout == by_columns ? columns : rows);
  std::vector<T> matrices = whole_numbers<T>(count * size, static_cast<unsigned>(rows + columns));
  std::vector<real> packed = std::vector<real>((count + 16) * size * 2, real{1});

  T* operator[](index_t i) { return &matrices[i * size]; }
  std::vector<real*> addresses() {
    std::vector<real*> result;
    for (index_t i = 0; i < count; ++i) result.push_back(reinterpret_cast<real*>((*this)[i]));
    return result;
  }
  void pack() { packing<T>::pack(layout, rows, columns, addresses().data(), ld, packed.data(), ld_packed, format, count); }
  std::vector<T> unpacked() {
    batch result = *this;
    packing<T>::unpack(layout, rows, columns, result.addresses().data(), ld, packed.data(), ld_packed, format, count);
    return result.matrices;
  }
};

template <class T>
class Compact : public testing::Test {};
TYPED_TEST_SUITE(Compact, all_types);

template <class Body>
void for_each_batch(const Body& body) {
  for (const int layout : {by_columns, by_rows}) {
    for (const int format : {181, 182, 183, 0}) {
      for (const index_t count : {0, 1, 16, 50}) {
        SCOPED_TRACE(testing::Message() << "layout " << layout << ", format " << format << ", " << count << " matrices");
        in_every_team([&] { body(layout, format, count); });
      }
    }
  }
}

TYPED_TEST(Compact, ProductsAgreeWithSingleCalls) {
  using T = TypeParam;
  const index_t m = 3, n = 5, k = 4;
  const T alpha = make_value<T>(2, 1), beta{3};
  constexpr int codes[] = {111, 112, 113};
  for_each_batch([&](int layout, int format, index_t count) {
    for (const auto& [a_code, b_code] : {std::pair{0, 1}, {1, 0}, {2, 2}}) {
      batch<T> a{layout, format, a_code ? k : m, a_code ? m : k, count},
          b{layout, format, b_code ? n : k, b_code ? k : n, count}, c{layout, format, m, n, count}, wanted = c;
      const char *transa = &"NTC"[a_code], *transb = &"NTC"[b_code];
      for (index_t i = 0; i < count; ++i) {
        if (layout == by_columns)
          xgemm(transa, transb, &m, &n, &k, &alpha, a[i], &a.ld, b[i], &b.ld, &beta, wanted[i], &c.ld);
        else
          xgemm(transb, transa, &n, &m, &k, &alpha, b[i], &b.ld, a[i], &a.ld, &beta, wanted[i], &c.ld);
      }
      a.pack(), b.pack(), c.pack();
      const auto multiply = [&](const auto& entry, auto alpha, auto beta) {
        entry(layout, codes[a_code], codes[b_code], m, n, k, alpha, a.packed.data(), a.ld_packed, b.packed.data(), b.ld_packed,
              beta, c.packed.data(), c.ld_packed, format, count);
      };
      if constexpr (is_complex<T>)
        multiply(complex_gemm, &alpha, &beta);
      else
        multiply(real_gemm, alpha, beta);
      EXPECT_EQ(c.unpacked(), wanted.matrices);
    }
  });
}

TYPED_TEST(Compact, SolvesAgreeWithSingleCalls) {
  using T = TypeParam;
  const index_t m = 3, n = 5;
  const T alpha{2};
  for_each_batch([&](int layout, int format, index_t count) {
    for (const bool left : {true, false}) {
      const index_t order = left ? m : n;
      batch<T> a{layout, format, order, order, count}, b{layout, format, m, n, count}, wanted = b;
      for (index_t i = 0; i < count; ++i) {
        // A lower triangle by columns is an upper one by rows.
        if (layout == by_columns)
          xtrsm(left ? "L" : "R", "L", "T", "U", &m, &n, &alpha, a[i], &a.ld, wanted[i], &b.ld);
        else
          xtrsm(left ? "R" : "L", "U", "T", "U", &n, &m, &alpha, a[i], &a.ld, wanted[i], &b.ld);
      }
      a.pack(), b.pack();
      const auto solve = [&](const auto& entry, auto alpha) {
        entry(layout, left ? 141 : 142, 122, 112, 132, m, n, alpha, a.packed.data(), a.ld_packed, b.packed.data(), b.ld_packed,
              format, count);
      };
      if constexpr (is_complex<T>)
        solve(complex_trsm, &alpha);
      else
        solve(real_trsm, alpha);
      EXPECT_EQ(b.unpacked(), wanted.matrices);
    }
  });
}

TEST(CompactFormat, FollowsTheProcessor) {
  for (const auto& [cpu_class, format] : {std::pair{3, 181}, {4, 182}, {5, 182}, {6, 183}, {7, 183}, {9, 183}, {10, 181}}) {
    const with_cpu_class cpu(cpu_class);
    EXPECT_EQ(nuq_blas_get_format_compact(), format);
  }
}

}  // namespace
}  // namespace nuq::test
