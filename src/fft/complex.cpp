// Complex transforms on several threads: the batch is shared out, or its transforms go one after the other, each in passes.

#include "fft/exports.hpp"
#include "fft/kernels/stubs.hpp"
#include "fft/pass.hpp"

namespace nuq {
namespace {

// The general template serves double and the specialization below serves float, so the driver
// picks its kernels by R at compile time. The second pass over two dimensions has no out-of-place
// variant, because after the first pass the data already stand in the output.
template <class R>
struct stubs {
  static constexpr auto* plane = nuq_dft_z2_nd_par;
  static constexpr auto* dimension = nuq_dft_z1_nd_par;
  static constexpr auto* plane_out = nuq_dft_z2_nd_out_par;
  static constexpr auto* dimension_out = nuq_dft_z1_nd_out_par;
  static constexpr auto* along_first = nuq_dft_z2_c_dft;
  static constexpr auto* along_second = nuq_dft_z2_r_dft;
  static constexpr auto* along_first_out = nuq_dft_z2_c_out_dft;
};
template <>
struct stubs<float> {
  static constexpr auto* plane = nuq_dft_c2_nd_par;
  static constexpr auto* dimension = nuq_dft_c1_nd_par;
  static constexpr auto* plane_out = nuq_dft_c2_nd_out_par;
  static constexpr auto* dimension_out = nuq_dft_c1_nd_out_par;
  static constexpr auto* along_first = nuq_dft_c2_c_dft;
  static constexpr auto* along_second = nuq_dft_c2_r_dft;
  static constexpr auto* along_first_out = nuq_dft_c2_c_out_dft;
};

// `whole` makes some transforms on the calling thread: whole(descriptor, input, output, count, work).
template <class R, bool backward, bool in_place, class Whole>
class complex_driver {
  using T = std::complex<R>;

 public:
  // Keeps `whole` by reference, so the callable has to outlive the driver.
  complex_driver(dfti_descriptor* descriptor, void* work, const Whole& whole) : d_(descriptor), work_(work), whole_(whole) {}

  int run(void* input, void* output) const {
    if (!input || !output) return 3;
    // Rank 1 goes this way only with a single transform, since in_passes leaves that case wholly
    // to the calling thread.
    const bool one_by_one = d_->transforms == 1 || (d_->rank > 1 && are_large());
    if (one_by_one) return in_passes(input, output, d_->transforms);

    const index_t grain = grain_of<T>(d_->input_distance);
    // Half the team is the border below: with 16 threads and a grain of 1, 8 transforms worth
    // threads go through the passes one by one, while 9 are shared out.
    const int threads = fft_threads(d_);
    // A team that is mostly idle with whole transforms does better inside each of them.
    if (d_->is_worth_threads && d_->rank > 1 && d_->transforms / grain <= threads / 2)
      return in_passes(input, output, d_->transforms);
    return share_pass(d_, d_->transforms, grain, threads, work_, [&](range own, void* area) {
      return whole_(d_, moved<T>(input, own.start * d_->input_distance), moved<T>(output, own.start * output_distance()),
                    own.length, area);
    });
  }

 private:
  // In place the output distance in the record is not consulted; results go back to where the
  // input stood.
  index_t output_distance() const { return in_place ? d_->input_distance : d_->output_distance; }
  static index_t input_stride(const dfti_descriptor* node) { return node->input_stride; }
  // Where the data stand after the first pass.
  static index_t stride(const dfti_descriptor* node) { return in_place ? node->input_stride : node->output_stride; }
  dft_compute_fn* compute(dfti_descriptor* node) const { return node->complex_functions.template of<R>(backward); }

  // Few transforms of two or three dimensions, each of them large against the batch.
  bool are_large() const {
    if (d_->rank > 3) return false;
    const dfti_descriptor* const last = last_dimension(d_);
    // The caller has checked that the rank is above 1, so `last` has a parent. The passes share
    // out these same two lengths, so `most` bounds the threads that a pass can keep busy.
    const index_t most = std::min<index_t>({d_->thread_limit, last->length, last->parent->length});
    const int shift = d_->threads->get_cores_per_socket() >= 4 ? 16 : 18;
    // Double precision and a separate output each double the weight. For example, 2^18 elements in
    // double, out of place, count as 2^20; with a shift of 16 that suffices for up to 16
    // transforms, and 16 of them also need `most` to be at least 32.
    const index_t size = d_->elements * (sizeof(R) == sizeof(float) ? 1 : 2) * (in_place ? 1 : 2);
    return size >= d_->transforms << shift && 2 * d_->transforms <= most;
  }

  int in_passes(void* input, void* output, index_t transforms) const {
    if (d_->rank == 1) return whole_(d_, input, output, transforms, work_);
    for (index_t i = 0; i < transforms; ++i) {
      void *const in = moved<T>(input, i * d_->input_distance), *const out = moved<T>(output, i * output_distance());
      // The first failure ends the loop: earlier transforms are finished and later ones are
      // untouched.
      if (const int status = d_->rank == 2 ? two_dimensions(in, out) : more_dimensions(in, out); status != 0) return status;
    }
    return 0;
  }

  int two_dimensions(void* input, void* output) const {
    dfti_descriptor* const second = d_->child;
    const index_t is1 = d_->input_stride, is2 = second->input_stride, os1 = stride(d_), os2 = stride(second);
    const int threads = fft_threads(d_);
    // Transforms along the first dimension. Threads share the positions along the second, so no
    // two of them touch the same line.
    const int status = share_pass(d_, second->length, grain_of<T>(os2), threads, work_, [&](range own, void* area) {
      int failure = 0;
      T *const in = moved<T>(input, own.start * is2), *const out = moved<T>(output, own.start * os2);
      if (in_place) {
        stubs<R>::along_first(out, &os1, &os2, &own.length, compute(d_), d_, &failure, area, 0);
      } else {
        stubs<R>::along_first_out(in, out, &is1, &is2, &os1, &os2, &own.length, compute(d_), d_, &failure, area, 0);
      }
      return failure;
    });
    // The second pass reads what all threads of the first one wrote, so it must not start before
    // share_pass has returned without failure. A second dimension of length 1 needs no pass.
    if (status != 0 || second->length == 1) return status;
    // Now the roles change: threads share the first dimension and work in the output only, with
    // its strides, also when the transform is out of place.
    return share_pass(d_, d_->length, grain_of<T>(os1), threads, work_, [&](range own, void* area) {
      int failure = 0;
      stubs<R>::along_second(moved<T>(output, own.start * os1), &os1, &os2, &own.length, compute(second), d_, &failure, area,
                             0);
      return failure;
    });
  }

  // The first two dimensions at once, then one after the other. Threads share the last one, or the one before it while the last
  // is transformed.
  int more_dimensions(void* input, void* output) const {
    // Only ranks from 3 on come here, so `before` is the second dimension or a later one.
    dfti_descriptor *const last = last_dimension(d_), *const before = last->parent;
    const int threads = fft_threads(d_);
    int status = share_pass(d_, last->length, 1, threads, work_, [&](range own, void* area) {
      T *const in = moved<T>(input, own.start * last->input_stride), *const out = moved<T>(output, own.start * stride(last));
      return in_place ? stubs<R>::plane(out, &own.length, compute(d_), compute(d_->child), d_, area, 0)
                      : stubs<R>::plane_out(in, out, &own.length, compute(d_), compute(d_->child), d_, area, 0);
    });
    const auto dimension = in_place ? stubs<R>::dimension : stubs<R>::dimension_out;
    for (dfti_descriptor* node = d_->child->child; node && status == 0; node = node->child) {
      // A line along `node` needs all its elements at once, so the threads must share another
      // dimension. With rank 3 the loop runs once, for the last dimension, and shares the second;
      // with rank 4 it shares the fourth for the third, then the third for the fourth.
      const dfti_descriptor* const shared = node == last ? before : last;
      status = share_pass(d_, shared->length, 1, threads, work_, [&](range own, void* area) {
        return dimension(moved<T>(output, own.start * stride(shared)), &own.length, &node->dimension, d_, compute(node), node,
                         area, 0);
      });
    }
    return status;
  }

  dfti_descriptor* const d_;
  void* const work_;
  const Whole& whole_;
};

template <class R, bool backward, bool in_place, class Whole>
int compute(dfti_descriptor* descriptor, void* input, void* output, void* work, const Whole& whole) {
  // The driver lives only for this call, so its reference to `whole` stays valid.
  return complex_driver<R, backward, in_place, Whole>(descriptor, work, whole).run(input, output);
}

}  // namespace
}  // namespace nuq

NUQ_DEFINE_ONE_TYPE(c, float, forward, false)
NUQ_DEFINE_ONE_TYPE(c, float, backward, true)
NUQ_DEFINE_ONE_TYPE(z, double, forward, false)
NUQ_DEFINE_ONE_TYPE(z, double, backward, true)
