// The FFT library that users call. It keeps the settings; the threading layer commits them and makes the transforms.

#include <nuq/fft.h>
#include <nuq/service.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdarg>
#include <new>
#include <vector>

#include "fft/exports.hpp"
#include "fft/kernels/stubs.hpp"
#include "platform/core/memory_size.hpp"
#include "platform/core/services.h"
#include "threading/local_threads.hpp"
#include "threading/near_work.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

using nuq::dfti_descriptor;
using nuq::index_t;
namespace dft = nuq::dft;

struct nuq_dft_transform {
  static constexpr int most_dimensions = 8;
  using lengths = std::array<index_t, most_dimensions>;

  // As the user set them; 0 strides and distances mean no gaps.
  int precision, domain, rank;
  lengths length{}, input_strides{}, output_strides{};
  index_t transforms = 1, input_distance = 0, output_distance = 0;
  double forward_scale = 1, backward_scale = 1;
  int placement = NUQ_DFT_IN_PLACE, storage = NUQ_DFT_COMPLEX_STORAGE, packed_format = NUQ_DFT_PACKED_WITH_ZEROS;
  int user_threads = 1, thread_limit = 0;

  bool is_committed = false;
  // To find out how a short transform is made takes longer than to make it. One function for each direction: for short lines
  // alone, and for all transforms on one thread, which get a work area too.
  using unthreaded = int(dfti_descriptor*, void* input, void* output, index_t transforms, void* work);
  bool is_small = false;  // never worth a second thread
  std::array<nuq::dft_whole_fn*, 2> at_once{};
  std::array<unthreaded*, 2> alone{};
  nuq::dft_thr_table threads{};
  std::array<nuq::dfti_dimension, most_dimensions> dimensions{};
  nuq::dfti_batch batch{};
  dfti_descriptor descriptor{};
  // Nodes with input and output exchanged, for backward transforms. They share the plans.
  std::array<dfti_descriptor, most_dimensions> back{};

  ~nuq_dft_transform() { release_nodes(); }

  void release_nodes() {
    if (descriptor.four_step) descriptor.release_four_step(&descriptor);
    for (dfti_descriptor* node = descriptor.child; node;) {
      dfti_descriptor* const next = node->child;
      if (node->release) node->release(node);
      nuq_serv_free(node);
      node = next;
    }
    if (descriptor.release) descriptor.release(&descriptor);
    descriptor = {};
    at_once = {};
    is_committed = false;
  }

  bool is_in_place() const { return placement == NUQ_DFT_IN_PLACE; }
  bool has_complex_frequencies() const { return domain == NUQ_DFT_REAL && storage == NUQ_DFT_COMPLEX_STORAGE; }

  void describe() {
    const bool halved = has_complex_frequencies();
    const index_t half = length[0] / 2 + 1;
    // Packed frequencies may take two more reals than the data, along each dimension; in place the data leave room for them.
    const bool longer = domain == NUQ_DFT_REAL && !halved && packed_format == NUQ_DFT_PACKED_WITH_ZEROS;
    const auto room = [&](int i, bool output) {
      if (halved && i == 0) return output ? half : is_in_place() ? 2 * half : length[0];
      return longer && (output || is_in_place()) ? length[i] / 2 * 2 + 2 : length[i];
    };
    index_t input = 1, output = 1;
    for (int i = 0; i < rank; ++i) {
      nuq::dfti_dimension& d = dimensions[i];
      d.length = length[i];
      d.input_stride = input_strides[i] != 0 ? input_strides[i] : input;
      d.output_stride = is_in_place() && !halved ? d.input_stride : output_strides[i] != 0 ? output_strides[i] : output;
      input *= room(i, false);
      output *= room(i, true);
    }
    batch.transforms = transforms;
    batch.input_distance = input_distance != 0 ? input_distance : input;
    batch.output_distance = is_in_place() && !halved ? batch.input_distance : output_distance != 0 ? output_distance : output;
  }

  void exchange_sides() {
    dfti_descriptor* node = &descriptor;
    for (int i = 0; node; node = node->child, ++i) {
      back[i] = *node;
      std::swap(back[i].input_stride, back[i].output_stride);
      std::swap(back[i].input_distance, back[i].output_distance);
      if (i == 0) continue;
      back[i].parent = &back[i - 1];
      back[i - 1].child = &back[i];
    }
  }

  bool has_possible_arrays() const {
    double bytes = static_cast<double>(std::max<index_t>(transforms, 1)) * (precision == dft::single_precision ? 4 : 8);
    for (int i = 0; i < rank; ++i) bytes *= static_cast<double>(length[i]);
    return bytes <= nuq::address_space;
  }

  int commit() {
    release_nodes();
    if (!has_possible_arrays()) return NUQ_DFT_NO_MEMORY;
    describe();
    descriptor.configured_rank = rank;
    descriptor.dimensions = dimensions.data();
    descriptor.batch = &batch;
    descriptor.threads = &threads;
    descriptor.domain = domain;
    descriptor.precision = precision;
    descriptor.storage = storage;
    descriptor.placement = placement;
    descriptor.packed_format = packed_format;
    descriptor.total_forward_scale = forward_scale;
    descriptor.total_backward_scale = backward_scale;
    descriptor.concurrency = user_threads;
    descriptor.thread_limit = thread_limit > 0
                                  ? thread_limit
                                  : std::max(nuq_serv_domain_get_max_threads(NUQ_DOMAIN_FFT), nuq_serv_get_nlogicalcores());
    threads.get_cache_size = [](index_t level) { return nuq_serv_get_cache_size(static_cast<int>(level)); };
    nuq_dft_bless_node_thr(&descriptor);
    const bool is_single = precision == dft::single_precision, is_complex = domain == NUQ_DFT_COMPLEX, is_line = rank == 1;
    const auto one_of = [&](auto line_r, auto many_r, auto line_c, auto many_c) {
      return is_complex ? (is_line ? line_c : many_c) : is_line ? line_r : many_r;
    };
    const auto node = is_single ? one_of(nuq_dft_commit_node_s_r2c_1d_omp, nuq_dft_commit_node_s_r2c_md_omp,
                                         nuq_dft_commit_node_s_c2c_1d_omp, nuq_dft_commit_node_s_c2c_md_omp)
                                : one_of(nuq_dft_commit_node_d_r2c_1d_omp, nuq_dft_commit_node_d_r2c_md_omp,
                                         nuq_dft_commit_node_d_c2c_1d_omp, nuq_dft_commit_node_d_c2c_md_omp);
    const int status = node(&descriptor);
    if (status != 0) return release_nodes(), status;
    estimate_work();
    exchange_sides();
    is_small = is_for_one_thread();
    if (is_small && !descriptor.four_step) at_once = {whole_of(false), whole_of(true)};
    alone = {choose_unthreaded(false), choose_unthreaded(true)};
    if (!has_room_for_calls()) return release_nodes(), NUQ_DFT_NO_MEMORY;
    is_committed = true;
    return 0;
  }

  // Whoever can't have the work areas of long lines should hear it now, not from each call. The core layer keeps them for the
  // first one.
  bool has_room_for_calls() const {
    constexpr index_t always_there = 1 << 26;
    if (descriptor.four_step) return true;
    const index_t lines = std::max<index_t>(descriptor.elements / descriptor.longest * transforms, 1);
    const index_t areas = is_small ? 1 : std::min<index_t>(lines, descriptor.thread_limit);
    if (descriptor.work_size * areas < always_there) return true;
    std::vector<nuq::work_array<char>> all(areas);
    return std::all_of(all.begin(), all.end(), [&](auto& area) {
      area = nuq::make_work<char>(descriptor.work_size);
      return area != nullptr;
    });
  }

  void estimate_work() {
    const double elements = static_cast<double>(descriptor.elements) * static_cast<double>(transforms);
    const bool is_complex = domain == NUQ_DFT_COMPLEX;
    descriptor.operations =
        (is_complex ? 5 : 2.5) * elements * std::log2(std::max(2.0, static_cast<double>(descriptor.elements)));
    // A long line takes three times as long as a product of matrices with as many operations: it gains from a team that starts
    // later than that.
    if (descriptor.four_step) descriptor.operations *= 3;
    // Reals take more than half the time of as many complex elements: planes of 200² in double precision gain from a team.
    if (!is_complex && rank > 1 && precision == dft::double_precision) descriptor.operations *= 1.4;
    descriptor.bytes = elements * (precision == dft::single_precision ? 16 : 32) * rank / (is_complex ? 1 : 2);
    // Blocks of short lines have functions that make all of them on one thread, in half the time of threads that meet.
    if (rank > 2 && whole_of(false)) descriptor.operations /= 3, descriptor.bytes /= rank;
  }

  // At its best, in nanoseconds.
  double time() const { return nuq::time_for(descriptor.operations, descriptor.bytes); }
  bool is_for_one_thread() const { return time() < 2 * nuq_core_least_share; }

  // How many threads the work of one call pays for. The load has a say only for a line in four steps, which has the same bits
  // on one thread; other transforms ask about it when they share out their runs.
  int paying_threads() const {
    const int available = std::min(nuq_serv_domain_get_max_threads(NUQ_DOMAIN_FFT), descriptor.thread_limit);
    if (descriptor.four_step) return nuq::paying_threads(available, descriptor.operations, descriptor.bytes);
    return nuq::threads_by_size(available, time(), nuq_core_least_share);
  }

  // What the commit has found to go before everything else.
  nuq::dft_whole_fn* whole_of(bool backward) {
    return precision == dft::single_precision ? descriptor.compute.of<float>(backward)
                                              : descriptor.compute.of<double>(backward);
  }

  dfti_descriptor* sides_of(bool backward) { return backward ? back.data() : &descriptor; }
  // For what isn't made at once.
  [[gnu::noinline]] int compute(bool backward, void* input, void* output) {
    dfti_descriptor* const sides = sides_of(backward);
    const int threads = is_small ? 1 : paying_threads();
    // A long line's matrix is there already: one thread doesn't need another one.
    constexpr index_t long_line = 1 << 21;
    const auto whole = descriptor.four_step ? whole_of(backward) : nullptr;
    if (whole && (threads > 1 || descriptor.length >= long_line)) {
      const nuq::local_threads limit(threads);
      return whole(input, output, sides);
    }
    const nuq::near_work<char> work(sides->work_size);
    if (!work.get()) return NUQ_DFT_NO_MEMORY;
    if (threads <= 1) return alone[backward](sides, input, output, transforms, work.get());
    const nuq::local_threads limit(threads);
    return with_threads(backward, sides, input, output, work.get());
  }

  int with_threads(bool backward, dfti_descriptor* d, void* input, void* output, void* work) const;
  unthreaded* choose_unthreaded(bool backward) const;
};

// One row for each pair of types: X(one array, two arrays) for forward and backward transforms.
#define NUQ_CHOOSE(single_forward, single_backward, double_forward, double_backward)  \
  (precision == dft::single_precision ? (backward ? single_backward : single_forward) \
   : backward                         ? double_backward                               \
                                      : double_forward)

int nuq_dft_transform::with_threads(bool backward, dfti_descriptor* d, void* input, void* output, void* work) const {
  if (has_complex_frequencies()) {
    const auto in_place = NUQ_CHOOSE(nuq_dft_compute_forward_sc_par, nuq_dft_compute_backward_cs_par,
                                     nuq_dft_compute_forward_dz_par, nuq_dft_compute_backward_zd_par);
    const auto out_of_place = NUQ_CHOOSE(nuq_dft_compute_forward_sc_out_par, nuq_dft_compute_backward_cs_out_par,
                                         nuq_dft_compute_forward_dz_out_par, nuq_dft_compute_backward_zd_out_par);
    return (is_in_place() ? in_place : out_of_place)(&d, input, output, work);
  }
  const bool is_complex = domain == NUQ_DFT_COMPLEX;
  if (is_in_place()) {
    const auto complex = NUQ_CHOOSE(nuq_dft_compute_forward_c_par, nuq_dft_compute_backward_c_par,
                                    nuq_dft_compute_forward_z_par, nuq_dft_compute_backward_z_par);
    const auto packed = NUQ_CHOOSE(nuq_dft_compute_forward_s_par, nuq_dft_compute_backward_s_par, nuq_dft_compute_forward_d_par,
                                   nuq_dft_compute_backward_d_par);
    return (is_complex ? complex : packed)(&d, input, work);
  }
  const auto complex = NUQ_CHOOSE(nuq_dft_compute_forward_c_out_par, nuq_dft_compute_backward_c_out_par,
                                  nuq_dft_compute_forward_z_out_par, nuq_dft_compute_backward_z_out_par);
  const auto packed = NUQ_CHOOSE(nuq_dft_compute_forward_s_out_par, nuq_dft_compute_backward_s_out_par,
                                 nuq_dft_compute_forward_d_out_par, nuq_dft_compute_backward_d_out_par);
  return (is_complex ? complex : packed)(&d, input, output, work);
}

// In place both arrays are the same.
nuq_dft_transform::unthreaded* nuq_dft_transform::choose_unthreaded(bool backward) const {
  if (has_complex_frequencies())
    return NUQ_CHOOSE(nuq_dft_xscforward_out, nuq_dft_xcsbackward_out, nuq_dft_xdzforward_out, nuq_dft_xzdbackward_out);
  if (domain == NUQ_DFT_COMPLEX)
    return NUQ_CHOOSE(nuq_dft_xcforward_out, nuq_dft_xcbackward_out, nuq_dft_xzforward_out, nuq_dft_xzbackward_out);
  return NUQ_CHOOSE(nuq_dft_xsforward_out, nuq_dft_xsbackward_out, nuq_dft_xdforward_out, nuq_dft_xdbackward_out);
}

namespace {

int64_t create(nuq_dft_handle* handle, int precision, int domain, int64_t rank, const int64_t* lengths) {
  if (!handle) return NUQ_DFT_WRONG_SETTING;
  *handle = nullptr;
  const bool is_known = domain == NUQ_DFT_COMPLEX || domain == NUQ_DFT_REAL;
  if (!is_known || rank < 1 || rank > nuq_dft_transform::most_dimensions || !lengths) return NUQ_DFT_WRONG_SETTING;
  if (std::any_of(lengths, lengths + rank, [](int64_t length) { return length < 1; })) return NUQ_DFT_WRONG_SETTING;
  auto* const made = new (std::nothrow) nuq_dft_transform{precision, domain, static_cast<int>(rank)};
  if (!made) return NUQ_DFT_NO_MEMORY;
  std::copy_n(lengths, rank, made->length.begin());
  *handle = made;
  return 0;
}

int64_t compute(nuq_dft_handle handle, bool backward, void* input, void* output) {
  if (!handle || !handle->is_committed) return NUQ_DFT_NOT_COMMITTED;
  if (handle->is_in_place()) output = input;
  if (!input || !output) return NUQ_DFT_NO_ARRAY;
  const auto at_once = handle->at_once[backward];
  return at_once ? at_once(input, output, handle->sides_of(backward)) : handle->compute(backward, input, output);
}

bool is_one_of(int value, std::initializer_list<int> allowed) {
  return std::find(allowed.begin(), allowed.end(), value) != allowed.end();
}

// Takes the value that follows, if it is allowed.
template <class T, class Test>
bool take(T& place, T value, const Test& test) {
  if (!test(value)) return false;
  place = value;
  return true;
}

bool set(nuq_dft_transform& t, int setting, va_list value) {
  const auto any = [](auto) { return true; };
  const auto positive = [](auto x) { return x > 0; };
  const auto strides = [&](auto& place) {
    const auto* const values = va_arg(value, const int64_t*);
    return values && std::copy_n(values, t.rank, place.begin()) != place.begin();
  };
  switch (setting) {
    case NUQ_DFT_FORWARD_SCALE: return take(t.forward_scale, va_arg(value, double), any);
    case NUQ_DFT_BACKWARD_SCALE: return take(t.backward_scale, va_arg(value, double), any);
    case NUQ_DFT_TRANSFORMS: return take(t.transforms, va_arg(value, int64_t), [](auto x) { return x >= 0; });
    case NUQ_DFT_PLACEMENT:
      return take(t.placement, va_arg(value, int),
                  [](int x) { return is_one_of(x, {NUQ_DFT_IN_PLACE, NUQ_DFT_NOT_IN_PLACE}); });
    case NUQ_DFT_STORAGE:
      return take(t.storage, va_arg(value, int),
                  [](int x) { return is_one_of(x, {NUQ_DFT_COMPLEX_STORAGE, NUQ_DFT_REAL_STORAGE}); });
    case NUQ_DFT_PACKED_FORMAT:
      return take(t.packed_format, va_arg(value, int), [](int x) {
        return is_one_of(x, {NUQ_DFT_PACKED_WITH_ZEROS, NUQ_DFT_PACKED_DENSE, NUQ_DFT_PACKED_PERMUTED});
      });
    case NUQ_DFT_INPUT_STRIDES: return strides(t.input_strides);
    case NUQ_DFT_OUTPUT_STRIDES: return strides(t.output_strides);
    case NUQ_DFT_INPUT_DISTANCE: return take(t.input_distance, va_arg(value, int64_t), any);
    case NUQ_DFT_OUTPUT_DISTANCE: return take(t.output_distance, va_arg(value, int64_t), any);
    case NUQ_DFT_USER_THREADS: return take(t.user_threads, va_arg(value, int), positive);
    case NUQ_DFT_THREAD_LIMIT: return take(t.thread_limit, va_arg(value, int), positive);
    default: return false;
  }
}

}  // namespace

extern "C" {

int64_t DftCreateDescriptor_s_1d(nuq_dft_handle* handle, int domain, int64_t length) {
  return create(handle, dft::single_precision, domain, 1, &length);
}
int64_t DftCreateDescriptor_d_1d(nuq_dft_handle* handle, int domain, int64_t length) {
  return create(handle, dft::double_precision, domain, 1, &length);
}
int64_t DftCreateDescriptor_s_md(nuq_dft_handle* handle, int domain, int64_t rank, const int64_t* lengths) {
  return create(handle, dft::single_precision, domain, rank, lengths);
}
int64_t DftCreateDescriptor_d_md(nuq_dft_handle* handle, int domain, int64_t rank, const int64_t* lengths) {
  return create(handle, dft::double_precision, domain, rank, lengths);
}

int64_t DftSetValue(nuq_dft_handle handle, int setting, ...) {
  if (!handle) return NUQ_DFT_WRONG_SETTING;
  va_list value;
  va_start(value, setting);
  const bool is_taken = set(*handle, setting, value);
  va_end(value);
  if (is_taken) handle->is_committed = false;
  return is_taken ? 0 : NUQ_DFT_WRONG_SETTING;
}

int64_t DftCommitDescriptor(nuq_dft_handle handle) {
  if (!handle) return NUQ_DFT_WRONG_SETTING;
  const bool is_packed = handle->domain == NUQ_DFT_REAL && handle->storage == NUQ_DFT_REAL_STORAGE;
  if (is_packed && handle->rank > 2) return NUQ_DFT_WRONG_SETTING;
  return handle->commit();
}

// Callers see a variable argument. On this processor it comes in the same register as a third one, which means nothing if there
// is none; to set up a list of arguments takes as long as a short transform.
NUQ_VISIBLE int64_t compute_forward(nuq_dft_handle handle, void* input, void* output) asm("DftComputeForward");
NUQ_VISIBLE int64_t compute_backward(nuq_dft_handle handle, void* input, void* output) asm("DftComputeBackward");
int64_t compute_forward(nuq_dft_handle handle, void* input, void* output) { return compute(handle, false, input, output); }
int64_t compute_backward(nuq_dft_handle handle, void* input, void* output) { return compute(handle, true, input, output); }

int64_t DftFreeDescriptor(nuq_dft_handle* handle) {
  if (!handle) return NUQ_DFT_WRONG_SETTING;
  delete *handle;
  *handle = nullptr;
  return 0;
}

int64_t DftErrorClass(int64_t status, int64_t error_class) { return status == error_class; }

const char* DftErrorMessage(int64_t status) {
  switch (status) {
    case NUQ_DFT_NO_ERROR: return "No error";
    case NUQ_DFT_NO_MEMORY: return "Not enough memory for the transform";
    case NUQ_DFT_WRONG_SETTING: return "A setting or its value is not allowed";
    case NUQ_DFT_NO_ARRAY: return "An array is missing";
    case NUQ_DFT_NOT_COMMITTED: return "The transform must be committed first";
    case NUQ_DFT_NO_MESSAGE: return "The processes can't reach each other";
    default: return "The transform failed";
  }
}

}  // extern "C"
