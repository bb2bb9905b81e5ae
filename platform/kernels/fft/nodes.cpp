// Commit: nodes and their plans, and the plan of a long line in four steps.

#include <new>

#include "blas/round_up.hpp"
#include "fft/kernels/stubs.hpp"
#include "platform/core/services.h"
#include "platform/core/test_controls.h"
#include "platform/kernels/fft/at_once.hpp"
#include "platform/kernels/fft/transforms.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq::fft {
namespace {

template <class R>
void release_plans(dfti_descriptor* node) {
  delete static_cast<line_plan<R>*>(node->complex_plan);
  delete static_cast<line_plan<R>*>(node->real_plan);
  // Cleared pointers make a second call harmless.
  node->complex_plan = node->real_plan = nullptr;
}

int create_node(dfti_descriptor** child, int, int, int, const index_t*, index_t) {
  // The memory must be zeroed: plan_node begins by deleting whatever plans the node points to.
  void* const node = nuq_serv_calloc(1, sizeof(dfti_descriptor), 64);
  *child = static_cast<dfti_descriptor*>(node);
  return node ? 0 : 1;
}

template <class R>
bool plan_node(dfti_descriptor* node, bool has_reals) {
  // A node may be planned again, so its former plans go first.
  release_plans<R>(node);
  node->release = release_plans<R>;
  const bool are_columns = node->rank > 1 && node->dimension > 0;
  const auto plan = [&](auto* make, void*& place) {
    // The four-step plan's factors already describe the same line, so the node points to them
    // instead of making another plan. Only the complex plan can be shared like this, which the
    // address of `place` tells.
    const bool has_one = node->four_step && &place == &node->complex_plan;
    place = has_one ? node->four_step->factors : make(node->length, are_columns).release();
    // Complex and real lines use the same work memory, so the larger need counts.
    if (place) node->work_size = std::max(node->work_size, static_cast<const line_plan<R>*>(place)->work_bytes());
    return place != nullptr;
  };
  node->work_size = 0;
  node->complex_functions.of<R>(false) = complex_line<R, false>;
  node->complex_functions.of<R>(true) = complex_line<R, true>;
  node->real_functions.of<R>(false) = real_line<R, false>;
  node->real_functions.of<R>(true) = real_line<R, true>;
  // The first dimension of real data has no complex lines. The others have real ones too if the data are packed, or a single
  // column.
  const bool first_of_reals = has_reals && node->dimension == 0;
  if (!first_of_reals && !plan(make_plan<R>, node->complex_plan)) return false;
  const bool has_real_lines =
      first_of_reals || (has_reals && (node->storage != dft::complex_storage || node->parent->length == 1));
  return !has_real_lines || plan(make_real_plan<R>, node->real_plan);
}

template <class R>
void release_four_step(dfti_descriptor* descriptor) {
  dft_1d_via_2d_data* const plan = descriptor->four_step;
  descriptor->four_step = nullptr;
  // The line plan may belong to the node as well, which deletes it itself. The test needs the
  // node's pointers, so this must run before release_plans clears them.
  const bool is_nodes = plan->factors == descriptor->complex_plan || plan->factors == descriptor->real_plan;
  if (!is_nodes) delete static_cast<line_plan<R>*>(plan->factors);
  for (dfti_descriptor* side : {plan->column, plan->row}) {
    // After planning has failed halfway, or for long reals, a side can be null.
    if (side) release_plans<R>(side);
    nuq_serv_free(side);
  }
  nuq_serv_free(plan->matrix);
  nuq_serv_free(plan);
}

template <class R>
dfti_descriptor* make_side(index_t length) {
  dfti_descriptor* node = nullptr;
  if (create_node(&node, 0, 0, 1, nullptr, 0) != 0) return nullptr;
  node->length = length;
  // Zeroed memory leaves the scales at 0, which isn't neutral; the sides must not scale.
  node->forward_scale = node->backward_scale = node->forward_scale_32 = node->backward_scale_32 = 1;
  if (plan_node<R>(node, false)) return node;
  release_plans<R>(node);
  nuq_serv_free(node);
  return nullptr;
}

template <class R>
dft_squares squares_of(const line_plan<R>& line) {
  constexpr index_t w = width<R>, size = sizeof(cvec<R>);
  const index_t m = line.columns->length, k = line.rows->length;
  const index_t rows = quotient_up(m, w), columns = quotient_up(k, w);
  // With w = 8, m = 64 and k = 256 there are 8 groups of rows and 32 of columns; both divisions
  // come out even, so this is 8. With k = 100 there are 13 groups of columns, and it is 13.
  const index_t column_sets = k % m == 0 && columns % rows == 0 ? rows : columns;
  // Counted in vectors: two buffers for a group of columns, or a group of rows with its length
  // rounded up, plus the buffers of its transform. A convolution takes two of these, as the row is
  // copied first.
  const index_t work =
      std::max(2 * line.columns->buffer(), columns * w + line.rows->buffer() * (line.rows->convolution ? 2 : 1));
  return {rows, columns, column_sets, rows * columns * w * size, work * size, 0};
}

// Declines shorter lines, for which a team takes longer than the transform, and those with large prime factors.
constexpr index_t shortest_for_teams = 1 << 15;

template <class R>
bool suits_teams(index_t length) {
  // A least share of 0 or less lifts the limit on length, but the line must still become a matrix.
  const bool is_test = nuq_core_least_share <= 0;
  return (length >= shortest_for_teams || is_test) && becomes_matrix<R>(length);
}

template <class R>
dft_1d_via_2d_data* share_matrix(dfti_descriptor* descriptor, const line_plan<R>& line) {
  auto* const plan = static_cast<dft_1d_via_2d_data*>(nuq_serv_calloc(1, sizeof(dft_1d_via_2d_data), 64));
  if (!plan) return nullptr;
  // The descriptor owns the plan from here on, together with the function that frees it. The other
  // pointers are still null, so the callers can release it after a later failure.
  descriptor->four_step = plan;
  descriptor->release_four_step = release_four_step<R>;
  plan->m = line.columns->length;
  plan->k = line.rows->length;
  plan->squares = squares_of(line);
  return plan;
}

template <class R>
int plan_four_step(dfti_descriptor* descriptor, dfti_descriptor*) {
  if (!suits_teams<R>(descriptor->length)) return 1;
  auto line = make_plan<R>(descriptor->length);
  dft_1d_via_2d_data* const plan = line ? share_matrix(descriptor, *line) : nullptr;
  if (!plan) return 1;
  constexpr index_t cache_line = 64 / (2 * sizeof(R));
  // With k = 100 the pitch is 104 + 8 = 112 for float and 100 + 4 = 104 for double.
  plan->pitch = round_up(plan->k, cache_line) + cache_line;  // rows begin in different sets of the cache
  // It has to be read before line.release(), after which `line` is empty.
  const index_t for_groups = line->columns->work_bytes();    // also of columns so long that each by itself needs less
  plan->factors = line.release();
  plan->column = make_side<R>(plan->m);
  if (plan->column) plan->column->work_size = for_groups;
  plan->row = make_side<R>(plan->k);
  const index_t in_rows = plan->m * plan->pitch * static_cast<index_t>(2 * sizeof(R));
  // One allocation serves both layouts, rows with a pitch and squares, so it has the size of the
  // larger.
  plan->matrix = nuq_serv_malloc(std::max(in_rows, plan->squares.matrix_size), 64);
  if (plan->column && plan->row && plan->matrix) return 0;
  release_four_step<R>(descriptor);
  return 1;
}

// One long line of reals: threads share the matrix of half as many complex elements.
template <class R>
void plan_long_reals(dfti_descriptor* descriptor) {
  constexpr index_t shortest = 1 << 12;
  const dfti_descriptor& d = *descriptor;
  if (d.rank != 1 || d.transforms != 1 || d.storage != dft::complex_storage || d.thread_limit <= 1) return;
  if (d.input_stride != 1 || d.output_stride != 1 || d.length < shortest || d.length % 2 != 0) return;
  // Half the length must reach 1 << 15, so reals normally need 65536 elements; the limit of 4096
  // above matters only when the least share lifts this one.
  if (!suits_teams<R>(d.length / 2)) return;
  dft_1d_via_2d_data* const plan = share_matrix(descriptor, real_plan<R>(descriptor));
  if (!plan) return;
  // The plan stays the descriptor's own, which release_four_step recognises. No sides are made
  // here.
  plan->factors = d.real_plan;
  plan->matrix = nuq_serv_malloc(plan->squares.matrix_size, 64);
  // A failure here isn't one of the commit: the descriptor merely stays without a shared matrix.
  if (!plan->matrix) release_four_step<R>(descriptor);
}

template <class R, bool has_reals>
int commit(dfti_descriptor* descriptor) {
  index_t most = 0;
  for (dfti_descriptor* node = descriptor; node; node = node->child) {
    if (!plan_node<R>(node, has_reals)) return 1;
    // The nodes' needs aren't added up. The first node gets the largest of them, in place of its
    // own.
    most = std::max(most, node->work_size);
  }
  descriptor->work_size = most;
  choose_function<R>(descriptor, has_reals);
  // This needs the real plan, which the loop above has made.
  if (has_reals) plan_long_reals<R>(descriptor);
  return 0;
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
