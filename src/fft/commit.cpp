// Makes a configured transform ready: its dimensions become a chain of nodes, the kernels plan them, and it is decided what one
// transform by itself is worth.

#include <bit>

#include "fft/exports.hpp"
#include "fft/kernels/stubs.hpp"
#include "platform/core/services.h"
#include "threading/processor.hpp"

namespace nuq {
namespace {

constexpr int chain_exists = 7, no_node = 1;

// The head itself serves as dimension 0, so rank 3 adds two nodes and rank 1 none. A child that is
// already there is refused, not reused. After a failure, the nodes made so far stay linked to the
// head.
int make_nodes(dfti_descriptor* head) {
  dfti_descriptor* node = head;
  for (int i = 1; i < head->configured_rank; ++i) {
    if (node->child) return chain_exists;
    const int status = nuq_dft_dfti_create_node(&node->child, head->precision, head->domain, 1, &head->dimensions[i].length,
                                                head->external_memory);
    if (status != 0) return status;
    if (!node->child) return no_node;
    node->child->parent = node;
    node = node->child;
  }
  return 0;
}

void describe_dimension(dfti_descriptor* node, index_t dimension, const dfti_dimension& configured) {
  node->dimension = dimension;
  node->length = configured.length;
  // Dimension 0 is halved whatever the domain: length 8 gives 5.
  node->complex_length = dimension == 0 ? configured.length / 2 + 1 : configured.length;
  node->input_stride = configured.input_stride;
  node->output_stride = configured.output_stride;
  // Rounded down: 1000 gives 9 and 1024 gives 10. Lengths below 1 give -1.
  node->log2_length = configured.length > 0 ? std::bit_width(static_cast<std::uint64_t>(configured.length)) - 1 : -1;
}

void set_scales(dfti_descriptor* node, double forward, double backward) {
  node->forward_scale = forward;
  node->backward_scale = backward;
  node->forward_scale_32 = static_cast<float>(forward);
  node->backward_scale_32 = static_cast<float>(backward);
}

// Two passes are needed, because `longest` and the node that carries the scales are known only
// after every dimension has been seen.
int build_chain(dfti_descriptor* head) {
  const int rank = head->configured_rank;
  if (const int status = make_nodes(head); status != 0) return status;

  index_t elements = 1, complex_elements = 1, longest = 1;
  dfti_descriptor* scaled = head;  // the shortest dimension has the fewest elements to multiply in each line
  dfti_descriptor* node = head;
  for (int i = 0; i < rank; ++i, node = node->child) {
    describe_dimension(node, i, head->dimensions[i]);
    // Running products: lengths 4, 6, 5 leave 4, 24, 120 here and 3, 18, 90 in `complex_elements`.
    // The head gets the full products after the loop.
    node->elements = elements *= node->length;
    node->complex_elements = complex_elements *= node->complex_length;
    longest = std::max(longest, node->length);
    // Lengths of 1 are passed over while there is a longer one: 1, 8, 4 picks the 4. The earlier
    // of two equals stays, and if all are 1, the head does.
    if (node->length > 1 && (scaled->length <= 1 || node->length < scaled->length)) scaled = node;
  }
  head->elements = elements;
  head->complex_elements = complex_elements;

  for (node = head; node; node = node->child) {
    node->rank = rank;
    node->longest = longest;
    set_scales(node, 1, 1);
    node->transforms = head->batch->transforms;
    node->input_distance = head->batch->input_distance;
    node->output_distance = head->batch->output_distance;
    node->domain = head->domain;
    node->precision = head->precision;
    node->storage = head->storage;
    node->placement = head->placement;
    node->packed_format = head->packed_format;
    node->concurrency = head->concurrency;
  }
  // After the loop that set all scales to 1, so that the total is applied in one dimension and not
  // once in each.
  set_scales(scaled, head->total_forward_scale, head->total_backward_scale);
  return 0;
}

// `least` steps in when the service reports a smaller size or none.
index_t cache_size(const dfti_descriptor* descriptor, index_t level, index_t least) {
  return std::max(descriptor->threads->get_cache_size(level), least);
}
index_t last_cache(const dfti_descriptor* descriptor) { return cache_size(descriptor, 0, 1 << 20); }
index_t first_cache(const dfti_descriptor* descriptor) { return cache_size(descriptor, 1, 1 << 15); }

// `n` must not be 0, or the division by 2 would never end. The caller passes at least the first
// cache's size.
bool has_factor_above(index_t n, int largest) {
  for (const int prime : {2, 3, 5, 7, 11}) {
    while (prime <= largest && n % prime == 0) n /= prime;
  }
  return n != 1;
}

bool is_line_worth_threads(const dfti_descriptor* d, index_t element) {
  const double length = static_cast<double>(d->length);
  // In floating point, as the squared length could overflow an integer. With 16-byte elements and
  // a cache of 1 MiB, 256 just misses and 257 passes.
  return static_cast<double>(element) * length * length > static_cast<double>(last_cache(d));
}

// Larger prime factors cost more for each byte.
bool is_worth_threads(const dfti_descriptor* d, index_t element) {
  if (d->rank == 1) return is_line_worth_threads(d, element);
  const index_t bytes = element * d->elements, cache = first_cache(d);
  if (d->rank > 1 && bytes > last_cache(d)) return true;
  if (bytes < cache) return false;
  if (bytes >= 4 * cache) return true;
  // The more bytes, the smaller the prime factor that suffices. With a cache of 32768, 53248 bytes
  // (13 * 4096) pass through the 13, and 114688 (7 * 16384) through the 7, but 81920 (5 * 16384)
  // don't, since 5 is still allowed there.
  return has_factor_above(bytes, bytes < 2 * cache ? 11 : bytes < 3 * cache ? 5 : 3);
}

// One long complex line of neighbouring elements.
template <class R>
bool suits_four_steps(const dfti_descriptor* d) {
  constexpr index_t longest_for_two_halves = index_t{1} << 26;
  if (d->rank != 1 || d->thread_limit <= 1 || d->storage != dft::complex_storage || d->transforms != 1) return false;
  // The shortest length that passes is 2048.
  if (d->input_stride != 1 || d->output_stride != 1 || d->log2_length < 11) return false;
  const bool is_power_of_two = std::has_single_bit(static_cast<std::uint64_t>(d->length));
  if (!is_power_of_two || sizeof(R) == sizeof(float)) return true;
  // Only powers of two in double precision get here, and one of these conditions is enough. Length
  // 4096 out of place on 4 threads is turned down without AVX, but accepted on 6 threads.
  return nuq_serv_cpu_detect() >= processor::avx || d->thread_limit > 8 ||
         !std::has_single_bit(static_cast<unsigned>(d->thread_limit)) || d->placement == dft::in_place ||
         d->length > longest_for_two_halves;
}

template <class R>
void choose_four_steps(dfti_descriptor* d) {
  if (!suits_four_steps<R>(d)) return;
  constexpr bool is_single = sizeof(R) == sizeof(float);
  const auto plan = is_single ? nuq_dft_xc_init_data_1d_via_2d : nuq_dft_xz_init_data_1d_via_2d;
  // A failure here isn't reported: `compute` stays empty and the commit goes on to the ordinary
  // plan.
  if (plan(d, d) != 0 || !d->four_step) return;
  d->compute.of<R>(false) = is_single ? nuq_dft_c1d_via_2d_f : nuq_dft_z1d_via_2d_f;
  d->compute.of<R>(true) = is_single ? nuq_dft_c1d_via_2d_b : nuq_dft_z1d_via_2d_b;
}

template <class R>
int commit(dfti_descriptor* d, bool has_reals, bool is_one_dimensional, nuq::family::fft::commit_f<void>* plan) {
  nuq_dft_dfti_mem_methods_init(d->external_memory);
  if (d->before_commit) d->before_commit(d);
  if (const int status = build_chain(d); status != 0) return status;
  // Before `choose_four_steps`, which turns down a limit of 1.
  if (d->concurrency > 1) d->thread_limit = 1;
  // Functions chosen by an earlier commit must not outlive the plan they belonged to, which is
  // released next.
  d->compute = {};
  if (d->four_step && d->release_four_step) d->release_four_step(d);
  if (!has_reals) choose_four_steps<R>(d);
  if (const int status = plan(d); status != 0) return status;
  const index_t element = (has_reals ? 1 : 2) * sizeof(R);
  // Reached only when the kernels' plan succeeded; `element` is the size of one real or complex
  // number in bytes.
  d->is_worth_threads = is_one_dimensional ? is_line_worth_threads(d, element) : is_worth_threads(d, element);
  return 0;
}

}  // namespace
}  // namespace nuq

// The name selects the kernels' planning function too, so it has to agree with `R` and both flags.
#define NUQ_COMMIT(name, R, has_reals, is_one_dimensional)                                                   \
  extern "C" int nuq_dft_commit_node_##name##_omp(nuq::dfti_descriptor* descriptor) {                        \
    return nuq::commit<R>(descriptor, has_reals, is_one_dimensional, nuq_dft_commit_descriptor_core_##name); \
  }
NUQ_COMMIT(d_c2c_1d, double, false, true)
NUQ_COMMIT(d_c2c_md, double, false, false)
NUQ_COMMIT(d_r2c_1d, double, true, true)
NUQ_COMMIT(d_r2c_md, double, true, false)
NUQ_COMMIT(s_c2c_1d, float, false, true)
NUQ_COMMIT(s_c2c_md, float, false, false)
NUQ_COMMIT(s_r2c_1d, float, true, true)
NUQ_COMMIT(s_r2c_md, float, true, false)
