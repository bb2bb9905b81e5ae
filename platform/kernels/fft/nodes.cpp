// Commit: nodes and their plans, and the plan of a long line in four steps.

#include <algorithm>
#include <new>

#include "fft/kernels/stubs.hpp"
#include "platform/core/services.h"
#include "platform/core/test_controls.h"
#include "platform/kernels/fft/short_lines.hpp"
#include "platform/kernels/fft/steps.hpp"
#include "platform/kernels/fft/transforms.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq::fft {
namespace {

template <class R>
void release_plans(dfti_descriptor* node) {
  delete static_cast<line_plan<R>*>(node->complex_plan);
  delete static_cast<line_plan<R>*>(node->real_plan);
  node->complex_plan = node->real_plan = nullptr;
}

int create_node(dfti_descriptor** child, int, int, int, const index_t*, index_t) {
  void* const node = nuq_serv_calloc(1, sizeof(dfti_descriptor), 64);
  *child = static_cast<dfti_descriptor*>(node);
  return node ? 0 : 1;
}

template <class R>
bool plan_node(dfti_descriptor* node, bool has_reals) {
  release_plans<R>(node);
  node->release = release_plans<R>;
  const auto plan = [&](index_t length, void*& place) {
    const bool has_one = node->four_step && &place == &node->complex_plan;
    place = has_one ? node->four_step->factors : make_plan<R>(length, &place == &node->real_plan).release();
    if (place) node->work_size = std::max(node->work_size, static_cast<const line_plan<R>*>(place)->work_bytes());
    return place != nullptr;
  };
  node->work_size = 0;
  node->complex_functions.of<R>(false) = complex_line<R, false>;
  node->complex_functions.of<R>(true) = complex_line<R, true>;
  node->real_functions.of<R>(false) = real_line<R, false>;
  node->real_functions.of<R>(true) = real_line<R, true>;
  // The first dimension of real data has no complex lines, the others of packed data have both.
  const bool first_of_reals = has_reals && node->dimension == 0;
  if (!first_of_reals && !plan(node->length, node->complex_plan)) return false;
  return !has_reals || plan(node->length % 2 == 0 ? node->length / 2 : node->length, node->real_plan);
}

// Short lines, any number of them, without a work area.
template <class R, bool backward>
int short_lines(void* input, void* output, dfti_descriptor* d) {
  return transform_if_short(d->length, complex_place<R>(input, d->input_stride, d->input_distance),
                            complex_place<R>(output, d->output_stride, d->output_distance), d->transforms, backward,
                            d->scale<R>(backward))
             ? 0
             : 1;
}

template <class R, bool backward>
int short_reals(void* input, void* output, dfti_descriptor* d) {
  transform_short_reals(static_cast<int>(d->length / 2), static_cast<const R*>(input), static_cast<R*>(output), backward,
                        d->scale<R>(backward));
  return 0;
}

// Neighbouring reals are the parts of half as many complex elements. The first one becomes the first and the highest frequency,
// or is made of them.
template <class R, bool backward>
int quartered_reals(void* input, void* output, dfti_descriptor* d) {
  const int half = static_cast<int>(d->length / 2);
  const std::complex<R>* const factors = real_plan<R>(d).combining.data();
  const R *const from = static_cast<const R*>(input), highest = from[2 * half * backward];
  R* const to = static_cast<R*>(output);
  auto* const elements = reinterpret_cast<std::complex<R>*>(to);
  const place<R> start = complex_place<R>(input, 1, 0), end = complex_place<R>(output, 1, 0);
  if (backward) {
    if (from != to) std::copy_n(from, 2 * half, to);
    const R first = to[0];
    join_frequencies(elements, factors, half);
    elements[0] = {first + highest, first - highest};
    transform_quartered_lines(half, end, end, 1, true, d->scale<R>(true));
  } else {
    transform_quartered_lines(half, start, end, 1, false, d->scale<R>(false) / 2);
    const R re = 2 * to[0], im = 2 * to[1];
    split_frequencies(elements, factors, half);
    elements[0] = re + im;
    elements[half] = re - im;
  }
  return 0;
}

// Whether each element is behind the other and the line has a function of its own, which the caller's library may call at once.
template <class R, bool has_reals>
void choose_function(dfti_descriptor* d) {
  const bool is_dense = d->input_stride == 1 && d->output_stride == 1;
  if (d->rank != 1) return;
  if (!has_reals && (is_short(d->length) || (is_dense && is_quartered(d->length)))) {
    d->compute.of<R>(false) = short_lines<R, false>;
    d->compute.of<R>(true) = short_lines<R, true>;
  }
  if (!has_reals || d->storage != dft::complex_storage || !is_dense || d->transforms != 1 || d->length % 2 != 0) return;
  if (is_short(d->length / 2)) {
    d->compute.of<R>(false) = short_reals<R, false>;
    d->compute.of<R>(true) = short_reals<R, true>;
  } else if (is_quartered(d->length / 2)) {
    d->compute.of<R>(false) = quartered_reals<R, false>;
    d->compute.of<R>(true) = quartered_reals<R, true>;
  }
}

template <class R, bool has_reals>
int commit(dfti_descriptor* descriptor) {
  index_t most = 0;
  for (dfti_descriptor* node = descriptor; node; node = node->child) {
    if (!plan_node<R>(node, has_reals)) return 1;
    most = std::max(most, node->work_size);
  }
  descriptor->work_size = most;
  choose_function<R, has_reals>(descriptor);
  return 0;
}

template <class R>
void release_four_step(dfti_descriptor* descriptor) {
  dft_1d_via_2d_data* const plan = descriptor->four_step;
  descriptor->four_step = nullptr;
  for (dfti_descriptor* side : {plan->column, plan->row}) {
    if (side) release_plans<R>(side);
    nuq_serv_free(side);
  }
  if (plan->factors != descriptor->complex_plan) delete static_cast<line_plan<R>*>(plan->factors);  // else it's the node's
  nuq_serv_free(plan->matrix);
  nuq_serv_free(plan);
}

template <class R>
dfti_descriptor* make_side(index_t length) {
  dfti_descriptor* node = nullptr;
  if (create_node(&node, 0, 0, 1, nullptr, 0) != 0) return nullptr;
  node->length = length;
  node->forward_scale = node->backward_scale = node->forward_scale_32 = node->backward_scale_32 = 1;
  if (plan_node<R>(node, false)) return node;
  release_plans<R>(node);
  nuq_serv_free(node);
  return nullptr;
}

// Declines shorter lines, for which a team takes longer than the transform, and those with large prime factors.
constexpr index_t shortest_for_teams = 1 << 15;

template <class R>
int plan_four_step(dfti_descriptor* descriptor, dfti_descriptor*) {
  const bool is_test = nuq_core_least_share <= 0;
  if (descriptor->length < shortest_for_teams && !is_test) return 1;
  auto line = make_plan<R>(descriptor->length, false);
  if (!line || !line->is_matrix()) return 1;
  auto* const plan = static_cast<dft_1d_via_2d_data*>(nuq_serv_calloc(1, sizeof(dft_1d_via_2d_data), 64));
  if (!plan) return 1;
  descriptor->four_step = plan;
  descriptor->release_four_step = release_four_step<R>;
  plan->m = line->columns->length;
  plan->k = line->rows->length;
  constexpr index_t cache_line = 64 / (2 * sizeof(R));
  plan->pitch = (plan->k + cache_line - 1) / cache_line * cache_line + cache_line;  // rows begin in different sets of the cache
  const index_t for_groups = line->columns->work_bytes();  // also of columns so long that each by itself needs less
  plan->factors = line.release();
  plan->column = make_side<R>(plan->m);
  if (plan->column) plan->column->work_size = for_groups;
  plan->row = make_side<R>(plan->k);
  plan->matrix = nuq_serv_malloc(plan->m * plan->pitch * 2 * sizeof(R), 64);
  if (plan->column && plan->row && plan->matrix) return 0;
  release_four_step<R>(descriptor);
  return 1;
}

#define NUQ_COMMIT(r, c, R)                                                      \
  NUQ_KERNEL(nuq_dft_commit_descriptor_core_##r##_c2c_1d, commit<R, false>),     \
      NUQ_KERNEL(nuq_dft_commit_descriptor_core_##r##_c2c_md, commit<R, false>), \
      NUQ_KERNEL(nuq_dft_commit_descriptor_core_##r##_r2c_1d, commit<R, true>),  \
      NUQ_KERNEL(nuq_dft_commit_descriptor_core_##r##_r2c_md, commit<R, true>),  \
      NUQ_KERNEL(nuq_dft_x##c##_init_data_1d_via_2d, plan_four_step<R>)

const kernel_rows rows = {
    NUQ_KERNEL(nuq_dft_dfti_create_node, create_node),
    NUQ_COMMIT(s, c, float),
    NUQ_COMMIT(d, z, double),
};

}  // namespace
}  // namespace nuq::fft
