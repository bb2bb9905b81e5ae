/*
 * Checks the vector functions of a library opened at run time: spreading a call over threads may
 * change nothing beyond rounding, and unusual numbers must give what the C library gives. Kernels
 * are looked up by name, and the same arguments are made twice, once for a direct kernel call and
 * once for a threader, so that the arrays can be compared afterwards. The macro lists in the
 * middle pair threaders with kernels and argument types, from which the templates derive both
 * signatures. A kernel's pointer is valid only while the library stays open.
 */
#include <dlfcn.h>
#include <nuq/vector_math.h>

#include <functional>
#include <memory>
#include <tuple>

#include "support/numbers.hpp"
#include "support/teams.hpp"

extern "C" int nuq_vml_serv_GetMinN(int* threads, int n, float cost);

namespace nuq::test {
namespace {

// Each test opens it anew, as a plug-in would.
class opened_library {
 public:
  ~opened_library() { dlclose(handle_); }
  void* get() const { return handle_; }
  // Adds the common prefix, so a name is just the rest, such as sexp. A name that isn't found
  // gives a null pointer, which check tests before it calls.
  template <class Function>
  Function function(const std::string& name) const {
    return reinterpret_cast<Function>(dlsym(handle_, ("nuq_vml_kernel_" + name).c_str()));
  }

 private:
  // RTLD_NOW binds the functions at once, so an unresolved one shows here and not in the middle of
  // a call.
  void* const handle_ = dlopen("libnuq_vector_math.so", RTLD_NOW);
};

// Arguments of a kernel, made up from their types: inputs and outputs with gaps, increments of 2, scalars.
class made_arguments {
 public:
  explicit made_arguments(int n) : n_(n) {}

  // Goes by type alone: an int is an increment, another scalar is 1.5, and a pointer is a new
  // array of 2 * n elements, enough for n of them two apart. The number given to fractions counts
  // up from 5, so two objects asked for the same types in the same order hold the same values.
  template <class T>
  T make() {
    if constexpr (std::is_same_v<T, int>) {
      return 2;
    } else if constexpr (!std::is_pointer_v<T>) {
      return T(1.5);
    } else {
      using element = std::remove_const_t<std::remove_pointer_t<T>>;
      // shared_ptr<void> holds vectors of different element types and still destroys them
      // properly. Each vector has its own place on the heap, so array stays valid when arrays_
      // grows.
      auto& array = *std::static_pointer_cast<std::vector<element>>(arrays_.emplace_back(
          std::make_shared<std::vector<element>>(fractions<element>(2 * n_, 5 + static_cast<unsigned>(arrays_.size())))));
      // The element type is known only here, so a function is kept that widens the elements later,
      // after a kernel has written them.
      values_.push_back([&array] {
        std::vector<cdouble> wide(array.begin(), array.end());
        return wide;
      });
      return array.data();
    }
  }
  // Whole vectors of the processor and single elements round differently.
  void expect_like(const made_arguments& other) const {
    // Inputs and gaps are compared along with the results, so a write to a wrong place shows up
    // too.
    for (std::size_t k = 0; k < values_.size(); ++k) {
      const auto own = values_[k](), expected = other.values_[k]();
      double worst = 0;
      for (std::size_t i = 0; i < own.size(); ++i)
        worst = larger(worst, std::abs(own[i] - expected[i]) / (1 + std::abs(expected[i])));
      EXPECT_LT(worst, 1e-6);
    }
  }

 private:
  int n_;
  std::vector<std::shared_ptr<void>> arrays_;
  std::vector<std::function<std::vector<cdouble>()>> values_;
};

// One list of types gives both signatures: a threader takes the kernel, the length, the kernel's
// own arguments, a float and the library's handle.
template <class... Arguments>
struct form {
  using kernel = void (*)(int, Arguments...);
  using threader = void (*)(kernel, int, Arguments..., float, void*);
};

template <class... Arguments>
void check(const char* name, typename form<Arguments...>::threader threader) {
  SCOPED_TRACE(name);
  const opened_library library;
  const auto kernel = library.function<typename form<Arguments...>::kernel>(name);
  ASSERT_NE(kernel, nullptr);
  for (const int n : {99, 100, 1003}) {
    made_arguments expected(n);
    // The braces of the tuple call make from left to right. As arguments of a plain call the order
    // would be open, and the arrays could get each other's numbers.
    std::apply([&](auto... each) { kernel(n, each...); }, std::tuple<Arguments...>{expected.make<Arguments>()...});
    in_every_team([&] {
      made_arguments found(n);
      std::apply([&](auto... each) { threader(kernel, n, each..., 1e9f, library.get()); },
                 std::tuple<Arguments...>{found.make<Arguments>()...});
      found.expect_like(expected);
    });
  }
}

}  // namespace
}  // namespace nuq::test

// The threaders' names with a function of each form: types of inputs and outputs as the name says.
using nuq::cdouble;
using nuq::cfloat;
// The commas from these lists are taken up by the variable arguments of X: VECTORS(float, float)
// arrives as const float*, float*.
#define VECTORS(A, R) const A*, R*
#define STRIDED(A, R) const A*, int, R*, int
#define TWO_RESULTS(A, R) const A*, R*, R*
#define TWO_STRIDED(A, R) const A*, int, R*, int, R*, int
#define TWO_INPUTS(A, R) const A*, const A*, R*
#define TWO_STRIDED_INPUTS(A, R) const A*, int, const A*, int, R*, int
#define WITH_SCALAR(A, R) const A*, A, R*
#define WITH_SCALAR_STRIDED(A, R) const A*, int, A, R*, int
#define SIX(A, R) const A*, const A*, A, A, A, A, R*
#define SIX_STRIDED(A, R) const A*, int, const A*, int, A, A, A, A, R*, int
// With s and float, the first row becomes check<const float*, float*> for the kernel sexp and
// nuq_vml_serv_threader_s_1i_1o.
#define ALL_TYPES(X, t, T)                                                                 \
  X(t##_1i_1o, t##exp, VECTORS(T, T))                                                      \
  X(t##_1iI_1oI, t##expI, STRIDED(T, T))                                                   \
  X(t##_1i_2o, t##sincos, TWO_RESULTS(T, T))                                               \
  X(t##_1iI_2oI, t##sincosI, TWO_STRIDED(T, T))                                            \
  X(t##_2i_1o, t##mul, TWO_INPUTS(T, T)) X(t##_2iI_1oI, t##mulI, TWO_STRIDED_INPUTS(T, T)) \
      X(t##_c##t##_2i_##t##_1o, t##shift, WITH_SCALAR(T, T)) X(t##_c##t##_2iI_##t##_1oI, t##shiftI, WITH_SCALAR_STRIDED(T, T))
// Most of these forms mix a real type with its complex one, so both letters are needed: c_1i_s_1o
// reads complex numbers and gives real ones, s_1i_c_1o does the reverse.
#define REAL_TYPES(X, t, T, c, C)              \
  X(c##_1i_##t##_1o, c##abs, VECTORS(C, T))    \
  X(c##_1iI_##t##_1oI, c##absI, STRIDED(C, T)) \
  X(t##_1i_##c##_1o, t##cis, VECTORS(T, C))    \
  X(t##_1iI_##c##_1oI, t##cisI, STRIDED(T, C)) \
  X(t##_6i_1o, t##fraction, SIX(T, T)) X(t##_6iI_1oI, t##fractionI, SIX_STRIDED(T, T))
// Eight rows for each of four types and six for each of two precisions make 44 checks.
#define THREADERS(X)      \
  ALL_TYPES(X, s, float)  \
  ALL_TYPES(X, d, double) \
  ALL_TYPES(X, c, cfloat) ALL_TYPES(X, z, cdouble) REAL_TYPES(X, s, float, c, cfloat) REAL_TYPES(X, d, double, z, cdouble)

namespace nuq::test {
namespace {

TEST(VectorMath, EveryFormOnThreadsEqualsOneCall) {
// A threader whose declaration doesn't fit the listed types fails to compile here.
#define CHECK_ROW(threader, function, ...) check<__VA_ARGS__>(#function, nuq_vml_serv_threader_##threader);
  THREADERS(CHECK_ROW)
}

// Infinities and zeros must agree in sign too, so -0 is not 0. Otherwise 6 epsilons of the
// expected value are allowed, about 1.3e-15 at 1.0 in double. For the tiniest numbers that product
// rounds to 0, and one smallest subnormal is allowed instead.
template <class T>
bool is_like(T found, T expected) {
  if constexpr (is_complex<T>) {
    return is_like(found.real(), expected.real()) && is_like(found.imag(), expected.imag());
  } else {
    if (std::isnan(expected)) return std::isnan(found);
    if (std::isinf(expected) || expected == 0) return found == expected && std::signbit(found) == std::signbit(expected);
    const T smallest = std::numeric_limits<T>::denorm_min();
    return std::abs(found - expected) <= std::max(6 * std::numeric_limits<T>::epsilon() * std::abs(expected), smallest);
  }
}

template <class T>
std::vector<T> remarkable_numbers() {
  using R = real_of<T>;
  using limits = std::numeric_limits<R>;
  const R infinity = limits::infinity(), largest = limits::max();
  std::vector<R> parts{
      0,   1,    R(1e-30),       limits::min(), limits::denorm_min(), R(0.7853982), R(1.5707964), R(-3.1415927), 22,
      355, -707, largest / R(3), infinity,      limits::quiet_NaN(),  R(87.5),      R(-103.5),    R(1e15),       -89};
  for (const double far : {3e6, 0x1.921fb54442d18p25}) parts.push_back(R(far));  // 2^25 quarter turns
  // The size is read before anything is added, so 20 numbers become 40, with -0 and -infinity
  // among them. The mirror of -89 is 89, whose exp overflows in float, while exp(87.5) still fits.
  for (std::size_t i = parts.size(); i > 0; --i) parts.push_back(-parts[i - 1]);
  if constexpr (is_complex<T>) {
    std::vector<T> all;
    // Pairs every part with every part, 1600 numbers, so infinities and NaNs meet ordinary values
    // in the other part.
    for (const R re : parts) {
      for (const R im : parts) all.emplace_back(re, im);
    }
    return all;
  } else {
    return parts;
  }
}

// Alone, among ordinary numbers and at the end of a vector; in the same place as the argument too.
template <class T, class Result, class Expected>
void expect_function(const opened_library& library, const std::string& name, const Expected& expected) {
  SCOPED_TRACE(name);
  const std::vector<T> numbers = remarkable_numbers<T>();
  auto* const function = library.function<void (*)(int, const T*, Result*)>(name);
  auto* const strided = library.function<void (*)(int, const T*, int, Result*, int)>(name + "I");
  for (const T number : numbers) {
    std::vector<T> a(19, T(0.3));
    // Place 5 has ordinary neighbours, which must not be disturbed. Place 18 is among the three
    // left over after whole groups of 4, 8 or 16.
    a[5] = a[18] = number;
    std::vector<Result> r(19), s(57);
    function(19, a.data(), r.data());
    strided(19, a.data(), 1, s.data(), 3);
    for (int i = 0; i < 19; ++i) {
      const Result wanted = expected(a[i]);
      EXPECT_TRUE(is_like(r[i], wanted) && is_like(s[3 * i], wanted))
          << a[i] << ": " << r[i] << ", " << s[3 * i] << ", not " << wanted;
    }
  }
}

// The sines take the place of their arguments, which the cosines still need.
template <class T>
void expect_sines_and_cosines_in_place(const opened_library& library, const std::string& name) {
  SCOPED_TRACE(name);
  auto* const function = library.function<void (*)(int, const T*, T*, T*)>(name);
  for (const T number : remarkable_numbers<T>()) {
    std::vector<T> a(19, T(0.3)), cosines(19);
    a[5] = a[18] = number;
    function(19, a.data(), a.data(), cosines.data());
    for (const int i : {4, 5, 18}) {
      // The sine has overwritten the argument by now, so x is worked out anew. Place 4 stands for
      // the ordinary numbers.
      const T x = i == 4 ? T(0.3) : number;
      EXPECT_TRUE(is_like(a[i], std::sin(x)) && is_like(cosines[i], std::cos(x)))
          << x << ": " << a[i] << ", " << cosines[i] << ", not " << std::sin(x) << ", " << std::cos(x);
    }
  }
}

template <class R>
void expect_the_c_librarys_results(const std::string& real, const std::string& complex) {
  using C = std::complex<R>;
  const opened_library library;
  expect_function<R, R>(library, real + "exp", [](R x) { return std::exp(x); });
  expect_function<C, C>(library, complex + "exp", [](C x) { return std::exp(x); });
  expect_function<R, C>(library, real + "cis", [](R x) { return C(std::cos(x), std::sin(x)); });
  expect_function<C, R>(library, complex + "abs", [](C x) { return std::abs(x); });
  expect_sines_and_cosines_in_place<R>(library, real + "sincos");
  expect_sines_and_cosines_in_place<C>(library, complex + "sincos");
}
TEST(VectorMath, RemarkableNumbersHaveTheResultsOfTheCLibrary) {
  expect_the_c_librarys_results<float>("s", "c");
  expect_the_c_librarys_results<double>("d", "z");
}

TEST(VectorMath, StateGoesToTheThreadsAndErrorsComeBack) {
  const opened_library library;
  const auto set_mode = library.function<std::uint32_t (*)(std::uint32_t)>("SetMode");
  // Static, so that the kernel can use these pointers without a capture and still be a plain
  // function pointer.
  static auto* get_mode = library.function<std::uint32_t (*)()>("GetMode");
  static auto* set_status = library.function<int (*)(int)>("SetErrStatus");
  const auto get_status = library.function<int (*)()>("GetErrStatus");
  const with_threads threads(4);
  // The mode is set on the calling thread, and the kernel writes the mode it finds into the
  // results, so 400 times 11 shows that the threads took it over.
  set_mode(11);
  std::vector<double> a(400), r(400);
  const auto kernel = [](int n, const double* a, double* r) {
    for (int i = 0; i < n; ++i) r[i] = get_mode();
    if (std::count(a, a + n, 0.0) != n) set_status(7);
  };
  nuq_vml_serv_threader_d_1i_1o(kernel, 400, a.data(), r.data(), 1e9f, library.get());
  EXPECT_EQ(r, std::vector<double>(400, 11));
  EXPECT_EQ(get_status(), 0);
  // With equal shares of 100, element 300 falls to the last of four threads, so the status is set
  // away from the calling thread and must be brought back.
  a[300] = 1;
  nuq_vml_serv_threader_d_1i_1o(kernel, 400, a.data(), r.data(), 1e9f, library.get());
  EXPECT_EQ(get_status(), 7);
}

TEST(VectorMath, CheapVectorsGetFewThreads) {
  int threads = 8;
  // 1000 elements at a cost of 1 aren't worth a second thread. The number of threads goes in by
  // pointer, so it is set again before the next call.
  EXPECT_EQ(nuq_vml_serv_GetMinN(&threads, 1000, 1), 1);
  threads = 8;
  // 1000000 * 1e30 is far beyond an int, so the number of threads must be limited before it is
  // converted. A cost of NaN has to leave the 8 as well.
  EXPECT_EQ(nuq_vml_serv_GetMinN(&threads, 1000000, 1e30f), 8);
  EXPECT_EQ(nuq_vml_serv_GetMinN(&threads, 1000000, std::nanf("")), 8);
}

}  // namespace
}  // namespace nuq::test
