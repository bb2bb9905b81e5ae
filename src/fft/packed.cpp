// Transforms of reals whose frequencies are reals too, in a packed format, on several threads. In two dimensions the first and
// the highest frequency of the first dimension are real lines along the second; the others are pairs of lines, real and
// imaginary parts.

#include "fft/exports.hpp"
#include "fft/kernels/stubs.hpp"
#include "fft/pass.hpp"

namespace nuq {
namespace {

// The general template holds the kernels for double; the float specialization must keep the same
// member names, because the driver reaches both through stubs<R>.
template <class R>
struct stubs {
  static constexpr auto* rows = nuq_dft_dz2_c_dft;
  static constexpr auto* rows_back = nuq_dft_zd2_c_dft;
  static constexpr auto* pairs = nuq_dft_dz2_r_dft;
  static constexpr auto* pairs_back = nuq_dft_zd2_r_dft;
  static constexpr auto* pairs_back_out = nuq_dft_zd2_r_out_dft;
  static constexpr auto* copy = nuq_dft_dft_dcopy;
};
template <>
struct stubs<float> {
  static constexpr auto* rows = nuq_dft_sc2_c_dft;
  static constexpr auto* rows_back = nuq_dft_cs2_c_dft;
  static constexpr auto* pairs = nuq_dft_sc2_r_dft;
  static constexpr auto* pairs_back = nuq_dft_cs2_r_dft;
  static constexpr auto* pairs_back_out = nuq_dft_cs2_r_out_dft;
  static constexpr auto* copy = nuq_dft_dft_scopy;
};

// Positions along the first dimension.
struct arrangement {
  // `highest` counts only for even lengths. With length 8, packed_with_zeros has it at 8 and the
  // pairs at 2 to 7, packed_dense at 7 and 1 to 6, other formats at 1 and 2 to 7. With length 7
  // the pairs start at 2 with zeros, otherwise at 1.
  int format;
  index_t highest, first_pair;
  arrangement(int format, index_t length) : format(format) {
    highest = format == dft::packed_with_zeros ? length : format == dft::packed_dense ? length - 1 : 1;
    first_pair = format == dft::packed_with_zeros ? 2 : format == dft::packed_dense || length % 2 != 0 ? 1 : 2;
  }
};

// Splits either a batch into whole transforms or a single two-dimensional transform into passes. A
// pass starts only if the one before it returned 0.
template <class R, bool backward, bool in_place, class Whole>
class packed_driver {
 public:
  packed_driver(dfti_descriptor* descriptor, void* work, const Whole& whole)
      : d_(descriptor), work_(work), threads_(fft_threads(descriptor)), whole_(whole) {}

  int run(void* input, void* output) const {
    if (!input || !output) return 3;
    if (d_->transforms == 1) {
      // A single transform is split only if it has two dimensions, both longer than 1; otherwise
      // the calling thread does it whole.
      if (d_->rank != 2 || d_->length == 1 || d_->child->length == 1) return whole_(d_, input, output, 1, work_);
      return backward ? back(input, output) : forward(input, output);
    }
    // In place, results lie where the input was, so the descriptor's output distance is ignored,
    // as `stride` ignores its output strides.
    const index_t output_distance = in_place ? d_->input_distance : d_->output_distance;
    return share_pass(d_, d_->transforms, 1, threads_, work_, [&](range own, void* area) {
      return whole_(d_, moved<R>(input, own.start * d_->input_distance), moved<R>(output, own.start * output_distance),
                    own.length, area);
    });
  }

 private:
  static index_t stride(const dfti_descriptor* node) { return in_place ? node->input_stride : node->output_stride; }

  // Transforms along the first dimension come first, since the lines along the second consist of
  // their frequencies.
  int forward(void* input, void* output) const {
    dfti_descriptor* const second = d_->child;
    const index_t n = d_->length, s1 = stride(d_), s2 = stride(second);
    const arrangement at(d_->packed_format, n);
    int status = share_pass(d_, second->length, 1, threads_, work_, [&](range own, void* area) {
      // Each line is copied to the output just before its transform, by the same thread, so the
      // kernel works in place and the input stays as it was.
      for (index_t i = own.start; !in_place && i < own.end(); ++i) {
        stubs<R>::copy(&n, moved<R>(input, i * second->input_stride), &d_->input_stride, moved<R>(output, i * s2), &s1);
      }
      int failure = 0;
      stubs<R>::rows(moved<R>(output, own.start * s2), &s1, &s2, &own.length, d_->real_functions.template of<R>(false), d_,
                     &failure, area, at.format);
      return failure;
    });
    if (status == 0) status = real_line(output, s2, output, s2);
    // An odd length has no real highest frequency; its remaining lines are all in pairs.
    if (status == 0 && n % 2 == 0)
      status = real_line(moved<R>(output, at.highest * s1), s2, moved<R>(output, at.highest * s1), s2);
    if (status != 0) return status;
    return share_pairs([&](range own, int* failure, void* area) {
      stubs<R>::pairs(moved<R>(output, (at.first_pair + 2 * own.start) * s1), &s1, &s2, &own.length,
                      second->complex_functions.template of<R>(false), d_, failure, area, 0);
    });
  }

  // Runs the passes of `forward` in reverse: pairs and real lines along the second dimension, then
  // everything along the first.
  int back(void* input, void* output) const {
    dfti_descriptor* const second = d_->child;
    const index_t n = d_->length, is1 = d_->input_stride, is2 = second->input_stride, s1 = stride(d_), s2 = stride(second);
    const arrangement from(d_->packed_format, n);
    // Another array has room for the reals alone.
    const arrangement to(input == output ? d_->packed_format : dft::packed_permuted, n);
    dft_compute_fn* const compute = second->complex_functions.template of<R>(true);
    int status = share_pairs([&](range own, int* failure, void* area) {
      R* const in = moved<R>(input, (from.first_pair + 2 * own.start) * is1);
      if (input == output) return stubs<R>::pairs_back(in, &is1, &is2, &own.length, compute, d_, failure, area, 0);
      stubs<R>::pairs_back_out(in, moved<R>(output, (to.first_pair + 2 * own.start) * s1), &own.length, compute, d_, failure,
                               area, 0);
    });
    // real_line also moves its line, so after these calls the output holds all that the last pass
    // needs.
    if (status == 0) status = real_line(input, is2, output, s2);
    if (status == 0 && n % 2 == 0)
      status = real_line(moved<R>(input, from.highest * is1), is2, moved<R>(output, to.highest * s1), s2);
    if (status != 0) return status;
    return share_pass(d_, second->length, 1, threads_, work_, [&](range own, void* area) {
      int failure = 0;
      // The kernel must get the format of `to`, not the descriptor's, because the lines may have
      // been rearranged on the way.
      stubs<R>::rows_back(moved<R>(output, own.start * s2), &s1, &s2, &own.length, d_->real_functions.template of<R>(true), d_,
                          &failure, area, to.format);
      return failure;
    });
  }

  template <class Call>
  int share_pairs(const Call& call) const {
    // Leaves out the first frequency and, for even lengths, the highest: 8 and 7 both give 3
    // pairs. Length 2 gives none, and the pass is skipped.
    const index_t pairs = (d_->length - 1) / 2;
    return pairs == 0 ? 0 : share_pass(d_, pairs, 1, threads_, work_, [&](range own, void* area) {
      int failure = 0;
      call(own, &failure, area);
      return failure;
    });
  }

  // A line along the second dimension, in a buffer of its own meanwhile. Its frequencies may be two reals longer than the line.
  int real_line(void* from, index_t from_stride, void* to, index_t to_stride) const {
    dfti_descriptor* const second = d_->child;
    const index_t m = second->length, one = 1;
    // With zeros, m = 8 gives 10 reals and m = 7 gives 8; the buffer of m + 2 holds either.
    const index_t frequencies = d_->packed_format == dft::packed_with_zeros ? m / 2 * 2 + 2 : m;
    const work_array<R> line = make_work<R>(m + 2);
    if (!line) return no_memory;
    // The direction decides which side has the longer count: backward reads frequencies and writes
    // m reals, forward the opposite.
    stubs<R>::copy(backward ? &frequencies : &m, from, &from_stride, line.get(), &one);
    // Runs between the shared passes, on the calling thread, so it can use the caller's work area.
    const int status = second->real_functions.template of<R>(backward)(line.get(), line.get(), second, work_);
    // After a failure the destination keeps its old contents.
    if (status == 0) stubs<R>::copy(backward ? &m : &frequencies, line.get(), &one, to, &to_stride);
    return status;
  }

  dfti_descriptor* const d_;
  void* const work_;
  const int threads_;
  // Only a reference, so the callable must outlive the driver; `compute` ensures this by running
  // the driver within one expression.
  const Whole& whole_;
};

template <class R, bool backward, bool in_place, class Whole>
int compute(dfti_descriptor* descriptor, void* input, void* output, void* work, const Whole& whole) {
  return packed_driver<R, backward, in_place, Whole>(descriptor, work, whole).run(input, output);
}

}  // namespace
}  // namespace nuq

// The in-place function passes one pointer as both input and output, the _out function two; both
// take their bodies from `compute` above.
NUQ_DEFINE_ONE_TYPE(s, float, forward, false)
NUQ_DEFINE_ONE_TYPE(s, float, backward, true)
NUQ_DEFINE_ONE_TYPE(d, double, forward, false)
NUQ_DEFINE_ONE_TYPE(d, double, backward, true)
