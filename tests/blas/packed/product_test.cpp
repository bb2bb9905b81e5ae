/*
 * Packs one or both operands of a matrix product, multiplies with them and compares C with the
 * plain loops of product_problem, for five element types. packed_product turns a row of
 * circumstances into the callable that wrong_elements runs: pack A, pack B, put the buffers into
 * the call, compute. The thread number may change between these steps, so a buffer must be
 * readable with another number than it was packed with. The last test looks at which format is
 * picked for a shape.
 */
#include <gtest/gtest.h>

#include <optional>

#include "blas/packed/format.hpp"
#include "tests/blas/low_precision/problem.hpp"
#include "tests/support/guarded.hpp"
#include "tests/support/switches.hpp"

namespace nuq::test {
namespace {

// The functions of a type as the library exports them.
template <class T>
struct functions;
// The auto* members keep the parameter list of each function, and these differ between the types;
// hence the if constexpr branches at the calls. A type without a line below has no definition and
// fails to compile.
#define NUQ_FUNCTIONS(T, name)                                     \
  template <>                                                      \
  struct functions<T> {                                            \
    static constexpr auto* size = nuq_blas_##name##_pack_get_size; \
    static constexpr auto* pack = nuq_blas_##name##_pack;          \
    static constexpr auto* pack_plain = nuq_blas_##name##_pack_v1; \
    static constexpr auto* compute = nuq_blas_##name##_compute;    \
  };
NUQ_FUNCTIONS(float, sgemm)
NUQ_FUNCTIONS(double, dgemm)
NUQ_FUNCTIONS(s8u8s32, gemm_s8u8s32)
NUQ_FUNCTIONS(s16s16s32, gemm_s16s16s32)
NUQ_FUNCTIONS(bf16bf16f32, gemm_bf16bf16f32)

enum packing { as_it_is, panels, plain };

// An operand in a buffer that ends with the last byte asked for.
template <class T>
class packed_operand {
 public:
  // Asks for the size and packs at once. Double and float take alpha here, since their compute has
  // no parameter for it; the low-precision types get it in compute instead.
  packed_operand(packing how, char identifier, const char* trans, const gemm_call<T>& g, scalar_of<T> alpha, const void* x,
                 const index_t* ld)
      : buffer_(how == as_it_is ? 1 : functions<T>::size(&identifier, g.m, g.n, g.k, 1)) {
    // The operand is used where it lies, and the one byte of buffer stays unused.
    if (how == as_it_is) return;
    const auto pack = how == panels ? functions<T>::pack : functions<T>::pack_plain;
    if constexpr (is_low_precision<T>)
      pack(&identifier, trans, g.m, g.n, g.k, x, ld, buffer_.data());
    else
      pack(&identifier, trans, g.m, g.n, g.k, &alpha, static_cast<const T*>(x), ld, buffer_.data());
  }
  void* buffer() const { return buffer_.data(); }

 private:
  guarded<char> buffer_;
};

// Spreads the call over three parameter lists: double and float without alpha, integers with the
// offsets of A, B and C, bfloat16 with alpha but no offsets.
template <class T>
void compute(const auto& g) {
  if constexpr (!is_low_precision<T>)
    functions<T>::compute(g.transa, g.transb, g.m, g.n, g.k, g.a, g.lda, g.b, g.ldb, g.beta, g.c, g.ldc);
  else if constexpr (is_integer_product<T>)
    functions<T>::compute(g.transa, g.transb, g.offsetc, g.m, g.n, g.k, g.alpha, g.a, g.lda, g.ao, g.b, g.ldb, g.bo, g.beta,
                          g.c, g.ldc, g.co);
  else
    functions<T>::compute(g.transa, g.transb, g.m, g.n, g.k, g.alpha, g.a, g.lda, g.b, g.ldb, g.beta, g.c, g.ldc);
}

struct circumstances {
  const char* name;
  packing a, b;
  int threads_for_a, threads_for_b, threads;  // to pack, and to multiply
};

// At least one operand has to be packed, as double and float have no other place for alpha. The
// callable keeps a reference to c, so c must outlive it; a temporary does if the callable is used
// up in the same expression.
template <class T>
auto packed_product(const circumstances& c) {
  return [&c](auto g) {
    const scalar_of<T> one = 1;
    // An optional, so that one guard can end before the next begins within the same scope.
    std::optional<with_threads> threads(c.threads_for_a);
    const packed_operand<T> a(c.a, 'A', g.transa, g, *g.alpha, g.a, g.lda);
    threads.reset();
    threads.emplace(c.threads_for_b);
    // Alpha must enter the product once. A packed A carries it already, and putting a factor of 3
    // into B as well would give 9 times the sum.
    const packed_operand<T> b(c.b, 'b', g.transb, g, c.a == as_it_is ? *g.alpha : one, g.b, g.ldb);
    // Packing reads the letters and pointers of the call, so they are replaced after both operands
    // are packed. g is a copy, and the problem keeps its own. The leading dimensions become null,
    // so a read of them would crash.
    if (c.a != as_it_is) g.transa = "P", g.a = static_cast<decltype(g.a)>(a.buffer()), g.lda = nullptr;
    if (c.b != as_it_is) g.transb = "p", g.b = static_cast<decltype(g.b)>(b.buffer()), g.ldb = nullptr;
    threads.reset();
    threads.emplace(c.threads);
    compute<T>(g);
  };
}

// The offsets of C are added to what was rounded, and wrap around.
template <class T>
auto rounded_before_offsets(const product_case& p) {
  // The sum is clamped first, then co is added in 64 bits and cut to 32: 2147483647 with an offset
  // of 2 becomes -2147483647.
  return [&p](std::int32_t c, double sum, double co) {
    return static_cast<std::int32_t>(static_cast<std::int64_t>(rounded_once<T>(p)(c, sum, 0) + co));
  };
}

template <class T>
class PackedProduct : public testing::Test {
 protected:
  // expect has to run before the body: until then the expected C is still a copy of the input. The
  // expectation is built from the case after its offsets were changed.
  template <class Expectation, class Body>
  static void for_each_case(std::initializer_list<product_case> cases, const Expectation& expectation, const Body& body) {
    for (product_case p : cases) {
      SCOPED_TRACE(p.name);
      // These types have no offsets of A and B to pass on, but the plain loops would add them.
      if constexpr (!is_integer_product<T>) p.ao = p.bo = 0;
      product_problem<T> problem(p);
      problem.expect(expectation(p));
      body(problem);
    }
  }
};
using types = testing::Types<double, float, s8u8s32, s16s16s32, bf16bf16f32>;
TYPED_TEST_SUITE(PackedProduct, types);

// Elements of at most 7 and whole factors keep even float exact: 3200 products of 49 make 156800,
// far below 2^24. The results are whole and in range, so it makes no difference here whether
// offsets are added before or after rounding. With k = 0 what is left is 3 * c and the offset of
// C, if the type has one.
TYPED_TEST(PackedProduct, AgreesWithPlainLoops) {
  this->for_each_case({{"tiles of every size", 'N', 'T', 197, 395, 300, 1, 1, 3, -2, 'C', 7},
                       {"layers of k", 'T', 'N', 40, 50, 3200, 1, 1, 0, 5, 'R', 7},
                       {"other factors", 'T', 'T', 65, 33, 70, 3, 2, -1, 1, 'R', 7},
                       {"few columns", 'N', 'N', 300, 8, 970, 1, 0, 0, 0, 'F', 7},
                       {"one row", 'N', 'N', 1, 70, 70, 1, 0, 0, 0, 'F', 7},
                       {"alpha 0", 'N', 'N', 30, 20, 10, 0, 2, 0, 0, 'F', 7},
                       {"no depth", 'N', 'N', 30, 20, 0, 1, 3, 5, 5, 'C', 7}},
                      rounded_once<TypeParam>, [](const auto& problem) {
                        // In the third row A is cut for 8 threads and B for one, and 3 threads
                        // multiply them, so the blocks of the two need not match.
                        for (const circumstances& c : {circumstances{"A", panels, as_it_is, 8, 1, 8},
                                                       {"B", as_it_is, panels, 1, 8, 1},
                                                       {"A and B, in different blocks", panels, panels, 8, 1, 3},
                                                       {"A, in a single task", panels, as_it_is, 1, 1, 8},
                                                       {"plain A", plain, as_it_is, 8, 1, 8},
                                                       {"plain B", as_it_is, plain, 1, 3, 8},
                                                       {"plain A and B", plain, plain, 8, 8, 8},
                                                       {"A, and plain B", panels, plain, 8, 8, 8},
                                                       {"plain A, and B", plain, panels, 8, 8, 8}}) {
                          // The older processor's kernels get panels of every shape.
                          for (int cpu_class : {4, 7}) {
                            // Made before wrong_elements is called, since packing and multiplying
                            // both happen inside it.
                            const with_cpu_class cpu(cpu_class);
                            EXPECT_EQ(problem.wrong_elements(packed_product<TypeParam>(c)), 0) << c.name << ' ' << cpu_class;
                          }
                        }
                      });
}

// Whole strips take more memory than a plain matrix of two columns.
TYPED_TEST(PackedProduct, FindsRoomForTwoLongColumns) {
  // Still exact in float: 100000 * 49 = 4900000 is below 2^24 = 16777216.
  this->for_each_case({{"", 'N', 'N', 3, 2, 100'000, 1, 0, 0, 0, 'F', 7}}, rounded_once<TypeParam>, [](const auto& problem) {
    EXPECT_EQ(problem.wrong_elements(packed_product<TypeParam>({"B", as_it_is, panels, 1, 8, 8})), 0);
  });
}

template <class T>
class PackedIntegerProduct : public PackedProduct<T> {};
using integer_types = testing::Types<s8u8s32, s16s16s32>;
TYPED_TEST_SUITE(PackedIntegerProduct, integer_types);

// Tells the two orders apart. Among the halves, 2.5 in row 1 is rounded to 3, and its offset 3 * 1
// - 7 = -4 gives -1; rounding the total of -1.5 would give -2. In 16 bits, three products of 32767
// * 32767 already make 3221028867, past the 32-bit range, and 32767 + 100 no longer fits 16 bits.
TYPED_TEST(PackedIntegerProduct, RoundsBeforeItAddsOffsets) {
  this->for_each_case({{"sums leave the range", 'N', 'N', 70, 20, 300, 1, 1, 100, 100, 'R', 32767},
                       {"only sums leave the range", 'N', 'N', 70, 20, 300, 0.01F, 0, 100, 100, 'R', 32767},
                       {"results of 8-bit numbers leave the range", 'N', 'T', 30, 20, 700, 100, 1, 100, 100, 'R', 32767},
                       {"halves", 'T', 'N', 70, 20, 40, 0.5, 0.5, 1, 1, 'C', 3},
                       {"negative", 'N', 'T', 270, 70, 40, -1, 0, 1, 1, 'F', 3}},
                      rounded_before_offsets<TypeParam>, [](const auto& problem) {
                        const circumstances c{"A", panels, as_it_is, 8, 1, 8};
                        EXPECT_EQ(problem.wrong_elements(packed_product<TypeParam>(c)), 0);
                      });
}

// A failed allocation may change the way to the result but not the result: the number of wrong
// elements stays 0. The second case takes its offsets and largest value from the defaults of
// product_case, 0 and 50.
TYPED_TEST(PackedProduct, RightWithoutMemory) {
  this->for_each_case(
      {{"layers of k", 'N', 'T', 40, 50, 3200, 1, 1, 0, 5, 'R', 7}, {"rounded", 'N', 'T', 70, 20, 40, 3, 2}},
      rounded_once<TypeParam>, [](const auto& problem) {
        for (const circumstances& c : {circumstances{"A", panels, as_it_is, 4, 4, 4}, {"B", as_it_is, panels, 4, 4, 4}}) {
          with_each_allocation_failing([&] { EXPECT_EQ(problem.wrong_elements(packed_product<TypeParam>(c)), 0) << c.name; });
        }
      });
}

// Shapes on either side of the limits. Older kernels know the plain format only.
TEST(PackedFormat, FollowsTheShape) {
  struct row {
    char identifier;
    index_t m, n, k;
    int threads, cpu_class;
    packing of_double, of_float;
  };
  // The first two rows differ by one in k and change sides on class 7, yet class 4 takes panels
  // for 1511 too. In the last row double and float part.
  for (const row& r : {row{'A', 100, 100, 1512, 4, 7, panels, panels},
                       {'A', 100, 100, 1511, 4, 7, plain, plain},
                       {'A', 100, 100, 1511, 4, 4, panels, panels},
                       {'A', 400, 400, 400, 4, 5, panels, panels},
                       {'B', 1, 400, 400, 4, 5, plain, plain},
                       {'B', 4, 4, 400, 1, 5, plain, plain},
                       {'A', 1500, 3, 1500, 1, 5, panels, plain}}) {
    SCOPED_TRACE(testing::Message() << r.identifier << ' ' << r.m << 'x' << r.n << 'x' << r.k);
    const with_threads threads(r.threads);
    const with_cpu_class cpu(r.cpu_class);
    // Large enough for A with m by k as well as B with k by n.
    const index_t ld = std::max({r.m, r.n, r.k});
    // T comes from the argument, which also serves as alpha and as the value of the elements. Each
    // call asks for the size and packs anew, so a guard made in between takes effect.
    const auto format = [&]<class T>(T one) {
      const std::vector<T> x(ld * ld, one);
      std::vector<char> buffer(functions<T>::size(&r.identifier, &r.m, &r.n, &r.k, 1));
      functions<T>::pack(&r.identifier, "N", &r.m, &r.n, &r.k, &one, x.data(), &ld, buffer.data());
      // Whatever the header doesn't call plain counts as panels.
      return packed::header_of(buffer.data())->kind == packed::format::plain ? plain : panels;
    };
    EXPECT_EQ(format(1.0), r.of_double);
    EXPECT_EQ(format(1.0F), r.of_float);
    // Begins after the two checks above and ends with the row, so the next row starts without it.
    const with_kernel_interface older(1);
    EXPECT_EQ(format(1.0), plain);
  }
}

}  // namespace
}  // namespace nuq::test
