// Buffers for packed panels: their sizes, and the operations that the records carry.

#include "blas/gemm/engine/records.hpp"
#include "blas/kernels/stubs.hpp"
#include "blas/round_up.hpp"
#include "platform/core/services.h"
#include "platform/kernels/blas/engine/panels.hpp"
#include "platform/kernels/blas/strips/product.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

constexpr index_t page = 4096;
constexpr index_t row_block = 192;
template <class E>
constexpr index_t column_block = 1536 / sizeof(E);

template <class T>
index_t depth_block(const blas_matrix* a, const kernel_map& map) {
  // Narrow elements are widened in small blocks anyway, and the sums of these are stored once for each panel.
  if constexpr (is_low_precision<T>) return 4096;
  return map.panels == panels_in_strips ? depth_of_block(a->cols) : 256;
}

char* packed_address(index_t row, index_t column, const blas_matrix* packed) {
  return packed->base + (row + column * panel_ld(*packed)) * packed->element_size;
}

template <class T>
blas_matrix packed_view(index_t depth, index_t columns, bool for_later) {
  blas_matrix view{};
  view.rows = view.full_rows = depth;
  view.cols = columns;
  view.ld = for_later ? 0 : depth;
  view.element_size = sizeof(panel_element<T>);
  view.flags = flag_notrans;
  view.address = packed_address;
  return view;
}

// The last strip of a panel is as wide as the others.
constexpr index_t whole_strips(index_t columns) { return round_up(columns, 48); }

// A slice is as large as the drivers reckon it: extra bytes in front of the panel, all rounded up to the alignment.
index_t slices(const buffer_info& buffer, index_t columns, const blas_matrix& packed) {
  const index_t panel = buffer.kb * columns * packed.element_size;
  return page + buffer.count * round_up(panel + page, page);
}

void release(buffer_info* buffer) {
  nuq_serv_deallocate(buffer->base);
  buffer->base = nullptr;
}

void allocate(buffer_info* buffer) {
  blas_matrix &a = buffer->packed_a, &b = buffer->packed_b;
  index_t bytes = 0;  // a thread's private record: the kernels need no memory of their own
  switch (buffer->kind) {
    case buffer_panel_a: bytes = buffer->kb * whole_strips(buffer->mb) * a.element_size; break;
    case buffer_panel_b: bytes = buffer->kb * whole_strips(buffer->nb) * b.element_size; break;
    case buffer_slices_a: bytes = slices(*buffer, buffer->mb, a); break;
    case buffer_slices_b: bytes = slices(*buffer, buffer->nb, b); break;
    default: break;
  }
  buffer->base = nuq_serv_allocate(bytes, page);
  a.base = b.base = static_cast<char*>(buffer->base);
  // The caller may have chosen another depth since the record was filled.
  a.rows = b.rows = buffer->kb;
  if (a.ld) a.ld = b.ld = buffer->kb;
}

// Points a record at memory that holds, or will hold, an operand packed for later products.
void set_up(void* destination, buffer_info* buffer) {
  constexpr index_t header_alignment = 128;
  char* header = static_cast<char*>(destination);
  header += -reinterpret_cast<std::uintptr_t>(header) % header_alignment;
  buffer->packed_header = reinterpret_cast<index_t*>(header);
  (buffer->kind == buffer_panel_a ? buffer->packed_a : buffer->packed_b).base = header + header_alignment;
}

char* same_offset(index_t, index_t, const blas_matrix* packed) { return packed->offsets; }

template <class T>
void initialize_buffers(const blas_matrix* a, const blas_matrix* b, const kernel_map* map, buffer_info* buffer) {
  const bool for_later = map->mode == pack_for_later;
  *buffer = {};
  buffer->mb = row_block;
  buffer->nb = column_block<panel_element<T>>;
  buffer->kb = depth_block<T>(a, *map);
  buffer->packed_a = packed_view<T>(buffer->kb, buffer->mb, for_later);
  buffer->packed_b = packed_view<T>(buffer->kb, buffer->nb, for_later);
  if constexpr (is_low_precision<T>) {
    buffer->packed_a.offsets = a->offsets;
    buffer->packed_b.offsets = b->offsets;
    buffer->packed_a.offset_address = buffer->packed_b.offset_address = same_offset;
  }
  buffer->slice_extra_a = buffer->slice_alignment_a = buffer->slice_extra_b = buffer->slice_alignment_b = page;
  buffer->count = 1;
  buffer->allocate = allocate;
  buffer->setup = set_up;
  buffer->release = release;
}

template <class T>
void map_thread_to_kernel(const thread_info*, kernel_map* map) {
  map->mode = 0;
  map->panels = panels_in_columns;
  map->mr = 64 / sizeof(panel_element<T>);
  map->nr = 4;
  if constexpr (!is_low_precision<T>) {
    map->mr = strip_rows<T>;
    map->nr = strip_columns<T>;
  }
  map->k_unroll = map->m_unroll = map->n_unroll = 1;
  map->m_block = map->mr;
}

#define K(name, T, family)                                                 \
  NUQ_KERNEL(nuq_blas_##name##_initialize_buffers, initialize_buffers<T>), \
      NUQ_KERNEL(nuq_blas_##name##_map_thread_to_kernel, map_thread_to_kernel<T>),
const kernel_rows rows = {NUQ_SDCZ(, gemm, ) NUQ_LOW(gemm_, , )};
#undef K

}  // namespace
}  // namespace nuq
