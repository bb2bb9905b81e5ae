/*
 * Compares the library's transforms with directly computed sums and checks that the way back
 * restores the data. A transform_case describes a layout; transform_problem turns it into
 * reference values, a committed handle and two arrays, and finds elements in them. put_data comes
 * before forward, and forward before backward, because each works on what the last one left.
 * Lengths too long for a direct sum get inputs with known frequencies or a round trip instead.
 * Further tests cover thread counts, callers that share a handle, missing memory, absurd sizes and
 * wrong settings.
 */
#include <nuq/fft.h>

#include <array>
#include <cstring>
#include <limits>
#include <mutex>
#include <numeric>
#include <thread>

#include "support/numbers.hpp"
#include "support/teams.hpp"

// Every kind of transform against the sum that defines it, and back to the data.
namespace nuq::test {
namespace {

using sizes = std::vector<index_t>;

struct transform_case {
  const char* name;
  int domain;  // 0 complex, 39 reals with complex frequencies, or a packed format
  // The first dimension is the one with the smallest stride and the one that is halved for 39:
  // {18, 10} has 10 rows of 10 frequencies.
  sizes lengths;
  index_t transforms = 1;
  index_t gap = 0;              // elements between those of the first dimension, and between transforms
  bool are_neighbours = false;  // the transforms: the next element of each stands behind the others'
};

// Lengths have to stay short enough for a direct sum, whose cost per line grows with the square of
// the length.
const transform_case cases[] = {
    {"nothing to do", 0, {1}, 3},
    {"small radices", 0, {2 * 3 * 4 * 5 * 7}},
    {"larger ones", 0, {11 * 13}, 5},
    {"the largest ones", 0, {29 * 31}, 9},
    {"the largest one of reals", 39, {37}, 17},
    {"a prime", 0, {101}, 3},
    {"lines side by side", 0, {16}, 20},
    {"lines with gaps", 0, {48}, 11, 2},
    {"more threads than half the lines", 0, {300}, 3},
    {"one line in four steps", 0, {2240}},
    {"a matrix with incomplete squares", 0, {45 * 49}},
    {"a matrix of two squares", 0, {32 * 64}},
    {"one of a large prime", 0, {1031}},
    {"a matrix of large primes", 0, {2 * 41 * 43}, 2},
    {"a prime too long for groups", 0, {2053}, 2, 1},
    {"two dimensions", 0, {12, 35}},
    {"half a vector of columns", 0, {8, 35}},
    {"two dimensions, one of them short", 0, {64, 1}, 2},
    {"several of two dimensions", 0, {9, 16}, 3, 1},
    {"three dimensions", 0, {8, 5, 6}},
    {"several of three dimensions", 0, {4, 3, 10}, 7},
    {"five dimensions", 0, {3, 4, 2, 5, 3}},
    {"eight dimensions", 0, {2, 3, 1, 2, 3, 2, 1, 2}, 2},

    {"reals", 39, {64}, 9},
    {"reals that fill vectors", 39, {44}, 17},
    {"reals of odd length", 39, {15}, 3},
    {"odd reals that fill vectors", 39, {35}, 17},
    {"one real", 39, {1}, 2},
    {"a long line of reals", 39, {1200}},
    {"one in four steps", 39, {2 * 2240}},
    {"twice a prime", 39, {2 * 41}, 9},
    {"a long prime of reals", 39, {2053}},
    {"one real in two dimensions", 39, {1, 1}},
    {"reals in two dimensions", 39, {18, 10}},
    {"reals in odd dimensions", 39, {7, 9}, 4},
    {"columns of reals", 39, {1, 12}},
    {"reals in three dimensions", 39, {6, 5, 8}, 3},
    {"reals in four dimensions", 39, {5, 3, 4, 6}},

    {"packed with zeros", 54, {10}, 3},
    {"packed with zeros, odd", 54, {9}, 9},
    {"packed dense", 55, {12}, 3},
    {"packed permuted", 56, {16}, 9},
    {"packed permuted, odd", 56, {5}},
    {"a long prime, packed", 56, {2053}, 2},
    {"packed with zeros in two dimensions", 54, {8, 6}},
    {"packed with zeros in odd dimensions", 54, {7, 5}, 2},
    {"packed dense in two dimensions", 55, {9, 8}},
    {"packed permuted in two dimensions", 56, {6, 7}, 3},
    {"packed permuted columns", 56, {2, 6}},
};

// The reference is kept in double whatever R is, in dense order: the first dimension runs fastest,
// then the others, then the transforms. The arrays follow the strides instead, and offset leads
// from one to the other.
template <class R>
class transform_problem {
  using T = std::complex<R>;
  using wide = std::complex<double>;

 public:
  // points_ and data_ must be complete before transform_directly, and make needs points_ for the
  // backward scale. The checks of the handle are in make because ASSERT returns from its function,
  // which gtest doesn't allow in a constructor.
  transform_problem(const transform_case& c, bool in_place) : c_(c), in_place_(in_place), lengths_(c.lengths) {
    const bool reals = c.domain != 0;
    for (const index_t n : lengths_) points_ *= n;
    const auto values = fractions<cdouble>(points_ * c.transforms, 5);
    for (const cdouble& value : values) data_.push_back(reals ? wide(value.real()) : value);
    transform_directly();
    make();
  }
  ~transform_problem() { DftFreeDescriptor(&handle_); }

  int64_t forward() {
    const int64_t status =
        in_place_ ? DftComputeForward(handle_, first_.data()) : DftComputeForward(handle_, first_.data(), second_.data());
    return status;
  }
  // Out of place this overwrites first_, so data_error afterwards sees the library's output and
  // not what put_data wrote.
  int64_t backward() {
    return in_place_ ? DftComputeBackward(handle_, first_.data()) : DftComputeBackward(handle_, second_.data(), first_.data());
  }

  void put_data() {
    // Padding, gaps and the room behind the last element hold 99, and leave_the_rest_alone looks
    // for it later.
    std::fill(first_.begin(), first_.end(), R(99));
    for_each(lengths_, [&](index_t t, const sizes& at, index_t number) {
      R* const element = first_.data() + offset(at, t, true);
      element[0] = static_cast<R>(data_[number].real());
      if (c_.domain == 0) element[1] = static_cast<R>(data_[number].imag());
    });
  }

  // One NaN in the first element is enough to reach the transform's frequencies, as each is a sum
  // over all of its elements.
  void spoil(index_t transform) {
    first_[offset(sizes(lengths_.size()), transform, true)] = std::numeric_limits<R>::quiet_NaN();
  }
  index_t transforms_without_numbers() const {
    std::vector<bool> found(c_.transforms);
    for_each(lengths_, [&](index_t t, const sizes& at, index_t) {
      wide value;
      // Comparisons with NaN are false, so the negation catches it in either part.
      if (read_frequency(at, t, value) && !(std::norm(value) >= 0)) found[t] = true;
    });
    return std::count(found.begin(), found.end(), true);
  }

  std::array<std::vector<R>, 2> arrays() const { return {first_, second_}; }

  // Whether nothing was written behind the last element. Not for packed formats.
  bool leave_the_rest_alone() const {
    // Ends are counted in reals. For one line of 5 reals the data end at 5 and the frequencies,
    // with last[0] = 2, at 2 * 2 + 2 = 6. In place both lie in first_, and the larger end counts.
    sizes last;
    for (const index_t n : lengths_) last.push_back(n - 1);
    index_t data_end = offset(last, c_.transforms - 1, true) + (c_.domain == 0 ? 2 : 1);
    if (c_.domain != 0) last[0] = lengths_[0] / 2;
    const index_t frequency_end = offset(last, c_.transforms - 1, false) + 2;
    if (in_place_) data_end = std::max(data_end, frequency_end);
    const auto is_rest = [](const std::vector<R>& array, index_t end, R value) {
      return std::all_of(array.begin() + end, array.end(), [=](R x) { return x == value; });
    };
    return is_rest(first_, data_end, R(99)) && (in_place_ || is_rest(second_, frequency_end, R(77)));
  }

  // In units of rounding errors.
  double data_error() const {
    return error([&](const auto& compare) {
      for_each(lengths_, [&](index_t t, const sizes& at, index_t number) {
        const R* const element = first_.data() + offset(at, t, true);
        compare(wide(element[0], c_.domain == 0 ? element[1] : 0), data_[number]);
      });
    });
  }
  double frequency_error() const {
    return error([&](const auto& compare) {
      for_each(lengths_, [&](index_t t, const sizes& at, index_t number) {
        wide found;
        if (read_frequency(at, t, found)) compare(found, frequencies_[number]);
      });
    });
  }

 private:
  // Calls body with the transform, the position in each dimension and the index in data_. With
  // lengths {12, 35}, i = 30 is position {6, 2}. number isn't reset between transforms.
  template <class Body>
  void for_each(const sizes& lengths, const Body& body) const {
    sizes at(lengths.size());
    for (index_t t = 0, number = 0; t < c_.transforms; ++t) {
      for (index_t i = 0; i < points_; ++i, ++number) {
        index_t rest = i;
        for (std::size_t d = 0; d < lengths.size(); ++d) at[d] = rest % lengths[d], rest /= lengths[d];
        body(t, at, number);
      }
    }
  }

  // Replaces one dimension after the other in the dense array. step is the product of the earlier
  // lengths, so the elements of a line are step apart. The transforms follow like one more
  // dimension and need no loop of their own.
  void transform_directly() {
    frequencies_ = data_;
    index_t step = 1;
    for (const index_t n : lengths_) {
      std::vector<wide> line(n), roots(n);
      for (index_t i = 0; i < n; ++i) roots[i] = std::polar(1.0, -2 * M_PI * static_cast<double>(i) / static_cast<double>(n));
      for (index_t start = 0; start < static_cast<index_t>(frequencies_.size()); ++start) {
        // Keeps the starts at position 0 in this dimension: with lengths {3, 4} and step 3 those
        // are 0, 1 and 2, then 12, 13 and 14 in the next transform.
        if (start / step % n != 0) continue;
        for (index_t k = 0; k < n; ++k) {
          line[k] = 0;
          for (index_t j = 0; j < n; ++j) line[k] += frequencies_[start + j * step] * roots[j * k % n];
        }
        for (index_t k = 0; k < n; ++k) frequencies_[start + k * step] = line[k];
      }
      step *= n;
    }
    for (wide& value : frequencies_) value *= forward_scale;
  }

  // Strides of the data and of the frequencies, in elements as the array has them.
  void make() {
    const int rank = static_cast<int>(lengths_.size());
    // 39 has n / 2 + 1 complex frequencies in the first dimension. Formats from 54 on store them
    // as single reals, in places that packed_places finds.
    const bool halved = c_.domain == 39, packed = c_.domain >= 54;
    index_t data = c_.are_neighbours ? c_.transforms : 1 + c_.gap, frequency = data;
    for (int d = 0; d < rank; ++d) {
      // Room for n / 2 + 1 complex elements: 12 reals for n = 10, and 10 for n = 9.
      const index_t n = lengths_[d], with_zeros = n / 2 * 2 + 2;
      data_strides_.push_back(data);
      frequency_strides_.push_back(frequency);
      // In place the rows of reals are as long as their frequencies need. A first length of 18
      // gives a stride of 20 reals, the same distance as the 10 complex elements of a frequency
      // row.
      data *= in_place_ && ((halved && d == 0) || c_.domain == 54) ? with_zeros : n;
      frequency *= halved && d == 0 ? n / 2 + 1 : c_.domain == 54 ? with_zeros : n;
    }
    data_distance_ = data + c_.gap;
    frequency_distance_ = frequency + (halved && in_place_ ? 0 : c_.gap);
    // Counted in reals, of which a complex element takes two. This has to come before the
    // distances become 1 for neighbours, whose lines still span the whole array.
    const index_t room = std::max(data_distance_, 2 * frequency_distance_) * c_.transforms * 2;
    if (c_.are_neighbours) data_distance_ = frequency_distance_ = 1;
    first_.resize(room);
    // leave_the_rest_alone looks for this value. Unlike first_, second_ isn't refilled between
    // runs, so a stray write stays visible.
    second_.assign(room, R(77));

    const auto create = sizeof(R) == sizeof(float) ? DftCreateDescriptor_s_md : DftCreateDescriptor_d_md;
    ASSERT_EQ(create(&handle_, c_.domain == 0 ? NUQ_DFT_COMPLEX : NUQ_DFT_REAL, rank, lengths_.data()), 0);
    DftSetValue(handle_, NUQ_DFT_TRANSFORMS, c_.transforms);
    DftSetValue(handle_, NUQ_DFT_FORWARD_SCALE, forward_scale);
    // Undoes the forward scale and the factor of points_ that there and back brings: for 10 points
    // 1 / 0.4 / 10 = 0.25, and 0.4 * 0.25 * 10 = 1.
    DftSetValue(handle_, NUQ_DFT_BACKWARD_SCALE, 1 / forward_scale / static_cast<double>(points_));
    if (!in_place_) DftSetValue(handle_, NUQ_DFT_PLACEMENT, NUQ_DFT_NOT_IN_PLACE);
    if (packed) {
      DftSetValue(handle_, NUQ_DFT_STORAGE, NUQ_DFT_REAL_STORAGE);
      DftSetValue(handle_, NUQ_DFT_PACKED_FORMAT, c_.domain);
    }
    if (c_.gap != 0 || c_.are_neighbours) {  // otherwise the library finds the same by itself
      // Input means the data's side in both directions: one commit serves backward too, which
      // reads the frequencies by the output strides.
      DftSetValue(handle_, NUQ_DFT_INPUT_STRIDES, data_strides_.data());
      DftSetValue(handle_, NUQ_DFT_OUTPUT_STRIDES, frequency_strides_.data());
      DftSetValue(handle_, NUQ_DFT_INPUT_DISTANCE, data_distance_);
      DftSetValue(handle_, NUQ_DFT_OUTPUT_DISTANCE, frequency_distance_);
    }
    ASSERT_EQ(DftCommitDescriptor(handle_), 0);
  }

  index_t offset(const sizes& at, index_t transform, bool is_data) const {
    index_t sum = transform * (is_data ? data_distance_ : frequency_distance_);
    for (std::size_t d = 0; d < at.size(); ++d) sum += at[d] * (is_data ? data_strides_ : frequency_strides_)[d];
    return (is_data ? c_.domain == 0 : c_.domain < 54) ? 2 * sum : sum;
  }

  // Where a packed line of n reals has frequency k, which may be without an imaginary part.
  std::array<index_t, 2> packed_places(index_t n, index_t k) const {
    // For n = 10, format 54 has frequency 1 at 2 and 3, and frequency 5 at 10. For n = 12, format
    // 55 has frequency 1 at 1 and 2, and frequency 6 at 11. For n = 16, format 56 has frequency 8
    // at 1, and frequency 1 at 2 and 3; with odd n there is no frequency n / 2 and the pairs start
    // at 1.
    const index_t highest = c_.domain == 54 ? n : c_.domain == 55 ? n - 1 : 1;
    const index_t first = c_.domain == 54 ? 2 : c_.domain == 55 || n % 2 != 0 ? 1 : 2;
    // -1 says that there is no imaginary part, as for frequencies 0 and n / 2 of a real line.
    if (k == 0) return {0, -1};
    if (2 * k == n) return {highest, -1};
    return {first + 2 * (k - 1), first + 2 * k - 1};
  }

  // False for frequencies that aren't stored.
  bool read_frequency(const sizes& at, index_t transform, wide& found) const {
    const R* const from = in_place_ ? first_.data() : second_.data();
    if (c_.domain < 54) {
      // The upper half follows from the lower one by conjugation and has no place in the array.
      if (c_.domain == 39 && at[0] > lengths_[0] / 2) return false;
      const R* const element = from + offset(at, transform, false);
      found = {element[0], element[1]};
      return true;
    }
    const index_t n = lengths_[0];
    if (at[0] > n / 2) return false;
    auto [re, im] = packed_places(n, at[0]);
    index_t line = 0, line_im = 0;
    // Here the real and the imaginary part stand at two positions of the first dimension, in the
    // same line at[1].
    if (lengths_.size() == 2 && im >= 0) {
      line = line_im = at[1];
    } else if (lengths_.size() == 2) {
      // Frequencies 0 and n / 2 of the first dimension give a real column, which is packed along
      // the second one. With lengths {8, 6} in format 54, frequency {0, 2} has its parts at {0, 4}
      // and {0, 5}.
      const index_t m = lengths_[1];
      if (at[1] > m / 2) return false;
      const auto places = packed_places(m, at[1]);
      line = places[0];
      im = places[1] >= 0 ? re : -1;
      line_im = places[1];
    }
    const auto value = [&](index_t first, index_t second) {
      sizes place{first};
      if (lengths_.size() == 2) place.push_back(second);
      return from[offset(place, transform, false)];
    };
    found = {value(re, line), im >= 0 ? value(im, line_im) : R(0)};
    return true;
  }

  // The root of the summed squared differences over the summed squares of the expected values, in
  // multiples of R's epsilon. A NaN among the results makes it NaN, which fails the tests'
  // less-than checks.
  template <class Visit>
  static double error(const Visit& visit) {
    double difference = 0, size = 0;
    visit([&](wide found, wide expected) {
      difference += std::norm(found - expected);
      size += std::norm(expected);
    });
    return std::sqrt(difference / size) / std::numeric_limits<R>::epsilon();
  }

  // Not 1, so a scale that isn't applied shows up as an error.
  static constexpr double forward_scale = 0.4;
  // A reference: the case has to outlive the problem.
  const transform_case& c_;
  const bool in_place_;
  const sizes lengths_;
  index_t points_ = 1;
  std::vector<wide> data_, frequencies_;
  sizes data_strides_, frequency_strides_;
  index_t data_distance_ = 0, frequency_distance_ = 0;
  std::vector<R> first_, second_;
  nuq_dft_handle handle_ = nullptr;
};

template <class R>
struct Transform : testing::Test {};
TYPED_TEST_SUITE(Transform, real_types);

TYPED_TEST(Transform, IsTheSumThatDefinesItAndLeadsBack) {
  for (const transform_case& c : cases) {
    for (const bool in_place : {true, false}) {
      if (in_place && c.gap != 0 && c.domain != 0) continue;
      SCOPED_TRACE(testing::Message() << c.name << (in_place ? ", in place" : ""));
      transform_problem<TypeParam> p(c, in_place);
      in_every_team([&] {
        static std::mutex one_at_a_time;  // members of a caller's region share the arrays
        // Held to the end of the body, since another member's put_data in between would wipe out
        // what is about to be checked.
        const std::lock_guard guard(one_at_a_time);
        p.put_data();
        EXPECT_EQ(p.forward(), 0);
        EXPECT_LT(p.frequency_error(), 12);
        EXPECT_EQ(p.backward(), 0);
        EXPECT_LT(p.data_error(), 12);
      });
    }
  }
}

TYPED_TEST(Transform, HasTheSameBitsHoweverManyThreadsCome) {
  const with_threads threads(5);
  for (const transform_case& c : cases) {
    SCOPED_TRACE(c.name);
    transform_problem<TypeParam> p(c, false);
    const auto there_and_back = [&](int granted) {
      // The setting stays at 5 threads; what varies is how many of them come.
      const with_granted come(granted);
      p.put_data();
      EXPECT_EQ(p.forward(), 0);
      EXPECT_EQ(p.backward(), 0);
      return p.arrays();
    };
    const auto expected = there_and_back(5);
    // Whole arrays are compared with ==, padding included, so not even a difference in the last
    // bit passes.
    for (const int granted : {1, 2}) EXPECT_TRUE(there_and_back(granted) == expected) << granted;
  }
}

// One thread makes all lines of such a block in one call, several share them.
TYPED_TEST(Transform, OfBlocksOfRealsHasTheSameBitsOnAnyNumberOfThreads) {
  for (const sizes& lengths : {sizes{30, 14, 30, 8}, sizes{27, 15, 27, 6}}) {
    const transform_case c{"", 39, lengths, 3};
    transform_problem<TypeParam> p(c, false);
    const auto forward_on = [&](int threads) {
      const with_threads count(threads);
      p.put_data();
      EXPECT_EQ(p.forward(), 0);
      return p.arrays();
    };
    const auto expected = forward_on(1);
    for (const int threads : {2, 3, 8}) EXPECT_TRUE(forward_on(threads) == expected) << threads;
  }
}

// Short transforms have functions of their own, by length, which the other tests don't meet: they give all work to threads.
TYPED_TEST(Transform, OfShortLinesNeedsNoThreads) {
  const with gate(nuq_core_least_share, 2500);
  sizes lengths(136);
  std::iota(lengths.begin(), lengths.end(), 1);
  for (const index_t side : {18, 20, 21, 24, 25, 27, 30, 32}) lengths.push_back(side * side);
  std::vector<transform_case> some;
  for (const index_t n : lengths) {
    some.insert(some.end(), {{"complex", 0, {n}}, {"several", 0, {n}, 9}, {"with gaps", 0, {n}, 9, 1}, {"real", 39, {2 * n}}});
  }
  // These include odd lengths, which the doubled ones above can't have.
  for (index_t n = 1; n < 100; ++n) {
    some.insert(some.end(), {{"reals", 39, {n}},
                             {"lines of reals", 39, {n}, 9},
                             {"columns of reals", 39, {n}, 18, 0, true},
                             {"few columns", 39, {n}, 7, 0, true}});
  }
  for (const sizes& lengths : {sizes{4, 5, 3}, sizes{8, 8, 8}, sizes{7, 2, 3, 4}, sizes{24, 10, 18}}) {
    some.insert(some.end(), {{"blocks", 0, lengths, 3}, {"blocks of reals", 39, lengths, 3}});
  }
  for (index_t n = 1; n <= 30; ++n) {
    for (const index_t rows : {1, 2, 3, 7, 8, 13, 30}) some.push_back({"planes of reals", 39, {n, rows}, 2});
  }
  for (const transform_case& c : some) {
    for (const bool in_place : {true, false}) {
      if (in_place && c.are_neighbours) continue;
      SCOPED_TRACE(testing::Message() << testing::PrintToString(c.lengths) << ", " << c.name << (in_place ? ", in place" : ""));
      transform_problem<TypeParam> p(c, in_place);
      for (const int cpu_class : {0, 5, 4}) {  // shorter registers have functions of their own
        // The handle was committed before the class is set here, so one commit has to serve the
        // three of them.
        const with_cpu_class as_if(cpu_class);
        p.put_data();
        EXPECT_EQ(p.forward(), 0) << cpu_class;
        EXPECT_LT(p.frequency_error(), 8) << cpu_class;
        EXPECT_EQ(p.backward(), 0) << cpu_class;
        EXPECT_LT(p.data_error(), 8) << cpu_class;
        EXPECT_TRUE(p.leave_the_rest_alone()) << cpu_class;
      }
    }
  }
}

// Neighbouring reals are parts of complex elements, which then have their imaginary part first.
TYPED_TEST(Transform, OfRealsWithStrideMinusOneIsThatOfTheirMirrorImage) {
  using R = TypeParam;
  // The address passed with stride -1 is that of the last real, and element j is j places before
  // it. For n = 4 the forward call reads x[3], x[2], x[1], x[0].
  for (const index_t n : {4, 15, 16, 42, 64, 100, 148, 1000}) {
    SCOPED_TRACE(n);
    std::vector<R> x = fractions<R>(n, 3), there(n);
    std::vector<std::complex<R>> frequencies(n / 2 + 1), expected = frequencies;
    const auto with_stride = [&](index_t stride, const auto& compute) {
      nuq_dft_handle handle;
      (sizeof(R) == 4 ? DftCreateDescriptor_s_1d : DftCreateDescriptor_d_1d)(&handle, NUQ_DFT_REAL, n);
      DftSetValue(handle, NUQ_DFT_PLACEMENT, NUQ_DFT_NOT_IN_PLACE);
      DftSetValue(handle, NUQ_DFT_INPUT_STRIDES, &stride);
      ASSERT_EQ(DftCommitDescriptor(handle), 0);
      EXPECT_EQ(compute(handle), 0);
      DftFreeDescriptor(&handle);
    };
    with_stride(-1, [&](auto handle) { return DftComputeForward(handle, &x[n - 1], frequencies.data()); });
    with_stride(-1, [&](auto handle) { return DftComputeBackward(handle, frequencies.data(), &there[n - 1]); });
    // Has to come after the calls with stride -1, the first of which reads x as it was. From here
    // on x[0] is the former x[n - 1], and there[n - 1] has to match it.
    std::reverse(x.begin(), x.end());
    with_stride(1, [&](auto handle) { return DftComputeForward(handle, x.data(), expected.data()); });
    double worst = 0;
    for (index_t k = 0; k <= n / 2; ++k) worst = larger(worst, std::abs(frequencies[k] - expected[k]));
    // No backward scale is set, so the way back brings a factor of n.
    for (index_t j = 0; j < n; ++j) worst = larger(worst, std::abs(there[n - 1 - j] / static_cast<R>(n) - x[j]));
    EXPECT_LT(worst, 4 * std::sqrt(static_cast<double>(n)) * std::numeric_limits<R>::epsilon());
  }
}

// However lines share vectors, what isn't a number in one of them stays there.
TYPED_TEST(Transform, LeavesOtherLinesAlone) {
  const with gate(nuq_core_least_share, 2500);
  constexpr index_t lines = 19, spoilt = 9;
  for (const int domain : {0, 39}) {
    for (const index_t n : {2, 5, 8, 15, 16, 24, 33, 40, 64, 82, 101, 750}) {
      SCOPED_TRACE(testing::Message() << (domain == 0 ? "complex " : "real ") << n);
      const transform_case c{"", domain, {n}, lines};
      transform_problem<TypeParam> p(c, false);
      p.put_data();
      p.spoil(spoilt);
      EXPECT_EQ(p.forward(), 0);
      // 1 means both that the NaN showed in its own line and that no other line took it up.
      EXPECT_EQ(p.transforms_without_numbers(), 1);
    }
  }
}

// Too long for a direct sum: a few waves, of which each is one frequency.
TYPED_TEST(Transform, FindsTheWavesOfALongLine) {
  using T = std::complex<TypeParam>;
  const with_threads threads(8);
  constexpr index_t with_long_columns = 2058 * 2058;  // more elements than lines side by side have otherwise
  for (const index_t n :
       {index_t{1} << 16, index_t{3 * 5 * 7 * 1024}, index_t{41 * 64 * 1024}, index_t{100003}, with_long_columns}) {
    SCOPED_TRACE(n);
    std::vector<T> x(n);
    // They have to differ, as two equal ones would add up to 2 at one frequency. For n = 65536
    // they are 0, 1, 21845 and 65535.
    const index_t waves[] = {0, 1, n / 3, n - 1};
    for (index_t j = 0; j < n; ++j) {
      std::complex<double> sum = 0;
      // The product is reduced while it is an integer; a large angle would lose digits.
      for (const index_t k : waves) sum += std::polar(1.0, 2 * M_PI * static_cast<double>(j * k % n) / static_cast<double>(n));
      x[j] = T(sum);
    }
    nuq_dft_handle handle;
    (sizeof(TypeParam) == 4 ? DftCreateDescriptor_s_1d : DftCreateDescriptor_d_1d)(&handle, NUQ_DFT_COMPLEX, n);
    DftSetValue(handle, NUQ_DFT_FORWARD_SCALE, 1.0 / static_cast<double>(n));
    ASSERT_EQ(DftCommitDescriptor(handle), 0);
    EXPECT_EQ(DftComputeForward(handle, x.data()), 0);
    // A wave of height 1 sums to n at its own frequency and to 0 elsewhere, so after the scale of
    // 1 / n it stands as 1. What remains is rounding.
    for (const index_t k : waves) x[k] -= 1;
    double worst = 0;
    for (const T& value : x) worst = larger(worst, std::abs(value));
    EXPECT_LT(worst, 4 * std::numeric_limits<TypeParam>::epsilon());
    DftFreeDescriptor(&handle);
  }
}

// Long columns go side by side, in passes or as matrices, which may have sides with a large prime factor.
TYPED_TEST(Transform, OfLongColumnsIsThatOfEachByItself) {
  using T = std::complex<TypeParam>;
  constexpr bool is_single = sizeof(TypeParam) == 4;
  constexpr index_t columns = 6;
  const auto transform = [](int rank, std::initializer_list<index_t> lengths, index_t transforms, T* x) {
    nuq_dft_handle handle;
    (is_single ? DftCreateDescriptor_s_md : DftCreateDescriptor_d_md)(&handle, NUQ_DFT_COMPLEX, rank, lengths.begin());
    DftSetValue(handle, NUQ_DFT_TRANSFORMS, transforms);
    ASSERT_EQ(DftCommitDescriptor(handle), 0);
    EXPECT_EQ(DftComputeForward(handle, x), 0);
    DftFreeDescriptor(&handle);
  };
  const with_threads threads(1);
  for (const index_t n : {2100, 3001, 4100, 5000}) {
    SCOPED_TRACE(n);
    std::vector<T> x = fractions<T>(columns * n, 3), y = x, column(n);
    // Two ways to the same result: x gets both dimensions in one call, while y gets its rows of 6
    // here and its columns one at a time in the loop below.
    transform(2, {columns, n}, 1, x.data());
    transform(1, {columns}, n, y.data());
    double worst = 0;
    for (index_t i = 0; i < columns; ++i) {
      for (index_t j = 0; j < n; ++j) column[j] = y[i + j * columns];
      transform(1, {n}, 1, column.data());
      for (index_t j = 0; j < n; ++j) worst = larger(worst, std::abs(column[j] - x[i + j * columns]));
    }
    EXPECT_LT(worst, 30 * std::sqrt(static_cast<double>(columns * n)) * std::numeric_limits<TypeParam>::epsilon());
  }
}

TYPED_TEST(Transform, FindsTheWavesOfLongReals) {
  using R = TypeParam;
  constexpr index_t with_made_factors = 5 << 20;
  for (const index_t n : {with_made_factors, index_t{2 * 100003}}) {
    SCOPED_TRACE(n);
    // They lie strictly between 0 and n / 2, so each cosine has one stored frequency. 2 * cos is
    // the sum of a wave and its conjugate, both of height 1, and leaves a 1 there.
    const index_t waves[] = {1, n / 5 + 1, n / 2 - 1};
    // In place, n / 2 + 1 complex frequencies take n + 2 reals.
    std::vector<R> x(n + 2);
    for (index_t j = 0; j < n; ++j) {
      double sum = 0;
      for (const index_t k : waves) sum += 2 * std::cos(2 * M_PI * static_cast<double>(j * k % n) / static_cast<double>(n));
      x[j] = static_cast<R>(sum);
    }
    const std::vector<R> before = x;
    nuq_dft_handle handle;
    (sizeof(R) == 4 ? DftCreateDescriptor_s_1d : DftCreateDescriptor_d_1d)(&handle, NUQ_DFT_REAL, n);
    DftSetValue(handle, NUQ_DFT_FORWARD_SCALE, 1.0 / static_cast<double>(n));
    ASSERT_EQ(DftCommitDescriptor(handle), 0);
    const auto worst = [&](index_t length) {
      R most = 0;
      for (index_t i = 0; i < length; ++i) most = larger(most, std::abs(x[i]));
      return most / std::numeric_limits<R>::epsilon();
    };
    EXPECT_EQ(DftComputeForward(handle, x.data()), 0);
    for (const index_t k : waves) x[2 * k] -= 1;
    EXPECT_LT(worst(n + 2), 4);
    // Puts the peaks back before the way home. Forward was scaled by 1 / n already, so backward
    // needs no factor.
    for (const index_t k : waves) x[2 * k] += 1;
    EXPECT_EQ(DftComputeBackward(handle, x.data()), 0);
    for (index_t i = 0; i < n; ++i) x[i] -= before[i];
    EXPECT_LT(worst(n), 60);  // of a sum that reaches 6
    DftFreeDescriptor(&handle);
  }
}

// Too large for a copy: rows that share sets of the cache, and odd ones.
TYPED_TEST(Transform, OfALargePlaneLeadsBack) {
  using R = TypeParam;
  // Rows of 8192 bytes, which is 2048 floats or 1024 doubles, and rows one element longer.
  for (const index_t n : {index_t{8192 / sizeof(R)}, index_t{8192 / sizeof(R)} + 1}) {
    const index_t lengths[] = {n, 700}, points = n * lengths[1];
    auto x = fractions<R>(points, 3);
    std::vector<std::complex<R>> frequencies((n / 2 + 1) * lengths[1]);
    std::vector<R> found(points);
    nuq_dft_handle handle;
    (sizeof(R) == 4 ? DftCreateDescriptor_s_md : DftCreateDescriptor_d_md)(&handle, NUQ_DFT_REAL, 2, lengths);
    DftSetValue(handle, NUQ_DFT_PLACEMENT, NUQ_DFT_NOT_IN_PLACE);
    DftSetValue(handle, NUQ_DFT_BACKWARD_SCALE, 1 / static_cast<double>(points));
    ASSERT_EQ(DftCommitDescriptor(handle), 0);
    for (const int count : {1, 8}) {
      const with_threads threads(count);
      // Forward starts from x again for each count, so it doesn't matter what backward leaves in
      // frequencies.
      EXPECT_EQ(DftComputeForward(handle, x.data(), frequencies.data()), 0);
      EXPECT_EQ(DftComputeBackward(handle, frequencies.data(), found.data()), 0);
      double worst = 0;
      for (index_t i = 0; i < points; ++i) worst = larger(worst, std::abs(found[i] - x[i]));
      EXPECT_LT(worst, 20 * std::numeric_limits<R>::epsilon()) << n << " on " << count;
    }
    DftFreeDescriptor(&handle);
  }
}

TEST(TransformLibrary, ServesSeveralThreadsOfTheCallerAtOnce) {
  const index_t n = 4096;
  nuq_dft_handle handle;
  DftCreateDescriptor_d_1d(&handle, NUQ_DFT_COMPLEX, n);
  ASSERT_EQ(DftCommitDescriptor(handle), 0);
  const auto x = fractions<cdouble>(n, 3);
  auto expected = x;
  DftComputeForward(handle, expected.data());
  std::vector<std::thread> callers;
  std::atomic<int> wrong{0};
  for (int i = 0; i < 4; ++i) {
    callers.emplace_back([&] {
      const with_threads threads(3);
      for (int turn = 0; turn < 20; ++turn) {
        auto own = x;
        // A status other than 0 becomes 1 here and is over the limit by itself.
        double difference = DftComputeForward(handle, own.data()) != 0;
        for (index_t k = 0; k < n; ++k) difference = larger(difference, std::abs(own[k] - expected[k]));
        if (difference > 1e-12) ++wrong;
      }
    });
  }
  for (std::thread& caller : callers) caller.join();
  EXPECT_EQ(wrong, 0);
  DftFreeDescriptor(&handle);
}

TEST(TransformLibrary, SaysWhenMemoryIsMissing) {
  // Compared at the end, when the handles are freed, so a block lost after a failure shows up.
  const int64_t blocks = controls().allocations;
  const with_threads threads(3);
  const transform_case some[] = {
      {"line", 0, {2240}}, {"planes", 39, {160, 5, 8}}, {"packed", 54, {160, 6}}, {"batch", 0, {300, 7}, 5}};
  for (const transform_case& c : some) {
    SCOPED_TRACE(c.name);
    transform_problem<double> p(c, false);
    int failed = 0;
    with_each_allocation_failing([&] {
      p.put_data();
      const int64_t forward = p.forward();
      if (forward != 0) ++failed;
      // A call may get by without the missing block, but then its result has to be right.
      EXPECT_TRUE(forward == NUQ_DFT_NO_MEMORY || p.frequency_error() < 8);
    });
    // Makes sure that forward met at least one of the failures.
    EXPECT_GT(failed, 0);
    // With memory back, the handle has to work again after the failed calls.
    EXPECT_EQ(p.backward(), 0);
  }
  nuq_dft_handle handle;
  const index_t lengths[] = {64, 33, 5};
  DftCreateDescriptor_d_md(&handle, NUQ_DFT_REAL, 3, lengths);
  with_each_allocation_failing([&] { DftCommitDescriptor(handle); });
  // Failed commits must leave the handle fit for another one.
  EXPECT_EQ(DftCommitDescriptor(handle), 0);
  DftFreeDescriptor(&handle);
  EXPECT_EQ(controls().allocations, blocks);
}

// Neither tables nor work areas are many times as long as a line.
TEST(TransformLibrary, NeedsMemoryInProportionToTheLine) {
  const with_threads threads(8);
  const struct {
    const char* name;
    int domain;
    index_t length;
    double most;  // the largest block, in lines
  } some[] = {{"a power of two", NUQ_DFT_COMPLEX, 1 << 22, 1.1},
              {"a prime", NUQ_DFT_COMPLEX, 100003, 5},
              {"a small prime in it", NUQ_DFT_COMPLEX, 41 << 16, 1.1},
              {"reals", NUQ_DFT_REAL, 1 << 22, 2.2}};
  for (const auto& c : some) {
    SCOPED_TRACE(c.name);
    // In bytes of single precision: 4 for a real, 8 for a complex element. For 2^22 reals, 2.2
    // lines are thus as many bytes as 1.1 lines of 2^22 complex elements.
    const double line = static_cast<double>(c.length) * (c.domain == NUQ_DFT_REAL ? 4 : 8);
    // Limits single blocks and not their sum, during both commit and compute.
    const with largest(controls().fail_every_larger, static_cast<int64_t>(c.most * line));
    nuq_dft_handle handle;
    DftCreateDescriptor_s_1d(&handle, c.domain, c.length);
    EXPECT_EQ(DftCommitDescriptor(handle), 0);
    std::vector<std::complex<float>> x(c.length);
    EXPECT_EQ(DftComputeForward(handle, x.data()), 0);
    DftFreeDescriptor(&handle);
  }
}

TEST(TransformLibrary, SaysAtTheCommitThatLongLinesHaveNoWorkArea) {
  // 64 MiB, while 2^24 doubles take 128 MiB.
  const with largest(controls().fail_every_larger, int64_t{1} << 26);
  nuq_dft_handle handle;
  DftCreateDescriptor_d_1d(&handle, NUQ_DFT_REAL, 1 << 24);
  EXPECT_EQ(DftCommitDescriptor(handle), NUQ_DFT_NO_MEMORY);
  DftFreeDescriptor(&handle);
}

// At once, before any table is made for them.
TEST(TransformLibrary, RefusesLengthsForWhichThereIsNoRoom) {
  constexpr int narrow[] = {1024, 1024, 512, 512};  // handed over as 64-bit numbers
  index_t slip[2];
  std::memcpy(slip, narrow, sizeof slip);
  // Counts of elements or bytes leave the 64-bit range in several of them: three times 2^20 gives
  // 2^60 elements, which at 8 bytes are 2^63, one more than a signed number holds.
  const std::vector<index_t> absurd[] = {{index_t{1} << 40},
                                         {index_t{1} << 62},
                                         {(index_t{1} << 61) - 1},  // a prime
                                         {std::numeric_limits<index_t>::max()},
                                         {slip[0], slip[1]},
                                         {1 << 20, 1 << 20, 1 << 20}};
  for (const std::vector<index_t>& lengths : absurd) {
    for (const int domain : {NUQ_DFT_COMPLEX, NUQ_DFT_REAL}) {
      SCOPED_TRACE(testing::Message() << lengths[0] << ", domain " << domain);
      for (const auto create : {DftCreateDescriptor_s_md, DftCreateDescriptor_d_md}) {
        nuq_dft_handle handle;
        ASSERT_EQ(create(&handle, domain, static_cast<index_t>(lengths.size()), lengths.data()), 0);
        EXPECT_EQ(DftCommitDescriptor(handle), NUQ_DFT_NO_MEMORY);
        DftFreeDescriptor(&handle);
      }
    }
  }
}

// In the first column of a plane's frequencies and an even length's highest one, the second half repeats the first. Callers may
// leave it out, like the imaginary parts of elements that repeat themselves.
TYPED_TEST(Transform, OfFrequenciesTakesOnlyWhatTheOthersDontRepeat) {
  using T = std::complex<TypeParam>;
  constexpr bool is_single = sizeof(TypeParam) == 4;
  for (const auto& [n, m] : {std::pair<index_t, index_t>{8, 8}, {9, 12}, {64, 35}, {1, 6}, {33, 40}, {34, 33}, {3, 33}}) {
    const index_t lengths[] = {n, m}, columns = n / 2 + 1;
    std::vector<T> frequencies = fractions<T>(columns * m, 3), changed = frequencies;
    // For n = 1 both are column 0, which is then done twice with the same outcome.
    for (const index_t edge : {index_t{0}, n / 2}) {
      // With odd n, column 0 is the only one that is its own mirror image.
      if (edge != 0 && n % 2 != 0) continue;
      // Row j mirrors row m - j. For m = 8, rows 0 and 4 mirror themselves and have to be real,
      // while rows 1 to 3 determine rows 7 to 5.
      for (index_t j = 0; 2 * j <= m; ++j) {
        T& element = frequencies[edge + j * columns];
        if (2 * j % m == 0) {
          element = element.real();
          changed[edge + j * columns] = {element.real(), std::numeric_limits<TypeParam>::quiet_NaN()};
          continue;
        }
        frequencies[edge + (m - j) * columns] = std::conj(element);
        // If the library used this element, the reals would turn into NaN and differ from the
        // expected ones.
        changed[edge + (m - j) * columns] = std::numeric_limits<TypeParam>::quiet_NaN();
      }
    }
    // from is a copy, because the call in place writes over it.
    const auto reals = [&](std::vector<T> from, bool in_place) {
      std::vector<TypeParam> to(n * m);
      nuq_dft_handle handle;
      (is_single ? DftCreateDescriptor_s_md : DftCreateDescriptor_d_md)(&handle, NUQ_DFT_REAL, 2, lengths);
      if (!in_place) DftSetValue(handle, NUQ_DFT_PLACEMENT, NUQ_DFT_NOT_IN_PLACE);
      EXPECT_EQ(DftCommitDescriptor(handle), 0);
      EXPECT_EQ(in_place ? DftComputeBackward(handle, from.data()) : DftComputeBackward(handle, from.data(), to.data()), 0);
      DftFreeDescriptor(&handle);
      // Takes the first n reals of each padded row. For n = 8 a row has 2 * 5 reals, so i = 11
      // comes from 10 + 3 = 13.
      for (index_t i = 0; in_place && i < n * m; ++i)
        to[i] = reinterpret_cast<const TypeParam*>(from.data())[i / n * 2 * columns + i % n];
      return to;
    };
    const auto compare = [&] {
      for (const bool in_place : {true, false}) {
        const auto expected = reals(frequencies, in_place), found = reals(changed, in_place);
        double worst = 0;
        for (index_t i = 0; i < n * m; ++i) worst = larger(worst, std::abs(found[i] - expected[i]));
        EXPECT_LT(worst, 1000 * std::numeric_limits<TypeParam>::epsilon()) << n << " x " << m << (in_place ? ", in place" : "");
      }
    };
    // Members of a team may run this side by side: each works on its own copies, and the shared
    // vectors are only read.
    in_every_team(compare);
    const with gate(nuq_core_least_share, 2500);  // small planes have functions of their own, without threads
    compare();
  }
}

TEST(TransformLibrary, RefusesWhatMakesNoSense) {
  nuq_dft_handle handle;
  double x[8] = {};
  const index_t lengths[] = {4, 4, 4};
  EXPECT_EQ(DftCreateDescriptor_d_1d(&handle, NUQ_DFT_COMPLEX, 0), NUQ_DFT_WRONG_SETTING);
  EXPECT_EQ(DftCreateDescriptor_d_1d(&handle, 31, 4), NUQ_DFT_WRONG_SETTING);
  EXPECT_EQ(DftCreateDescriptor_d_md(&handle, NUQ_DFT_REAL, 3, lengths), 0);
  EXPECT_EQ(DftComputeForward(handle, x), NUQ_DFT_NOT_COMMITTED);
  EXPECT_EQ(DftSetValue(handle, NUQ_DFT_PLACEMENT, 45), NUQ_DFT_WRONG_SETTING);
  // Accepted here, where the setting is looked at by itself; the clash with three dimensions is
  // reported by the commit.
  EXPECT_EQ(DftSetValue(handle, NUQ_DFT_STORAGE, NUQ_DFT_REAL_STORAGE), 0);
  EXPECT_EQ(DftCommitDescriptor(handle), NUQ_DFT_WRONG_SETTING);  // packed formats have two dimensions at most
  DftFreeDescriptor(&handle);
  // Freeing also clears the caller's variable, through the address it gets.
  EXPECT_EQ(handle, nullptr);
  DftCreateDescriptor_d_1d(&handle, NUQ_DFT_COMPLEX, 4);
  EXPECT_EQ(DftSetValue(handle, NUQ_DFT_PLACEMENT, NUQ_DFT_NOT_IN_PLACE), 0);
  EXPECT_EQ(DftCommitDescriptor(handle), 0);
  EXPECT_EQ(DftComputeForward(handle, x, nullptr), NUQ_DFT_NO_ARRAY);
  EXPECT_TRUE(DftErrorClass(NUQ_DFT_NO_ARRAY, NUQ_DFT_NO_ARRAY));
  DftFreeDescriptor(&handle);
}

}  // namespace
}  // namespace nuq::test
