#pragma once

#include <cstddef>
#include <cstdint>

#include "blas/low_precision.hpp"

struct nuq_barrier;

// The records in which the GEMM engine, the drivers built on it and the kernel library describe one product to each other.
// Order and width of the fields are the interface: add fields only at the end.
namespace nuq {

// What a product does to C. A declined diagonal square of a rank-2k update comes back under a code of its own.
enum operation_code : std::int32_t {
  op_general = 0,
  op_symm = 1,
  op_hemm = 2,
  op_syrk = 3,
  op_herk = 4,
  op_syr2k = 5,
  op_her2k = 6,
  op_trmm = 7,
  op_trsm = 8,
  op_gemmt = 9,
  op_syr2k_square = 12,
  op_her2k_square = 14,
};

enum matrix_flag : std::uint32_t {
  flag_notrans = 1,
  flag_trans = 2,
  flag_conjtrans = 4,
  flag_lower = 8,
  flag_upper = 16,
  flag_nonunit = 32,
  flag_unit = 64,
};

// One operand as the product sees it: rows and columns are those of op(X). A block of it is the same record with another
// base and smaller counts, so that leading dimension and address function stay valid.
struct blas_matrix {
  using address_fn = char* (*)(index_t row, index_t column, const blas_matrix* matrix);

  char* base;
  index_t rows;
  index_t cols;
  index_t ld;  // in elements of the stored array
  index_t row_offset;
  index_t col_offset;
  index_t full_rows;  // as built; cutting leaves it alone
  index_t element_size;
  std::uint32_t flags;
  address_fn address;
  // Integer and bfloat16 products only.
  char* offsets;
  void* reserved_11;  // room for sums of rows or columns; our kernels form them where an offset needs them
  address_fn offset_address;

  char* at(index_t row, index_t column) const { return address(row, column, this); }
};

inline char* address_as_stored(index_t row, index_t column, const blas_matrix* m) {
  return m->base + (row + column * m->ld) * m->element_size;
}
inline char* address_transposed(index_t row, index_t column, const blas_matrix* m) {
  return m->base + (column + row * m->ld) * m->element_size;
}

// The block of `rows` by `cols` elements that starts at (row, column).
inline blas_matrix block_of(const blas_matrix& m, index_t row, index_t column, index_t rows, index_t cols) {
  blas_matrix block = m;
  block.base = m.at(row, column);
  if (m.offsets) block.offsets = m.offset_address(row, column, &m);
  block.rows = rows;
  block.cols = cols;
  return block;
}

constexpr std::uint32_t transposition_flag(char letter) {
  switch (upper(letter)) {
    case 'N': return flag_notrans;
    case 'T': return flag_trans;
    case 'C': return flag_conjtrans;
    default: return 0;
  }
}

// 0 N, 1 T, 2 C, -1 any other letter, 3 no letter.
constexpr std::int32_t transposition_code(const char* letter) {
  if (!letter) return 3;
  const std::uint32_t flag = transposition_flag(*letter);
  return flag ? static_cast<std::int32_t>(flag >> 1) : -1;
}

template <class T>
blas_matrix make_matrix(const char* trans, index_t rows, index_t cols, const T* base, index_t ld) {
  const std::uint32_t flags = trans ? transposition_flag(*trans) : 0;
  const bool as_stored = !trans || flags == flag_notrans;
  char* const first = reinterpret_cast<char*>(const_cast<T*>(base));
  const auto address = as_stored ? address_as_stored : address_transposed;
  return {first, rows, cols, ld, 0, 0, rows, sizeof(T), flags, address, nullptr, nullptr, nullptr};
}

// The call record. Letters that the routine doesn't have are null and their codes 2.
template <class T>
struct gemm_params {
  const char* side;
  const char* uplo;
  const char* diag;
  const char* transa;
  const char* transb;
  T alpha;
  T beta;
  std::int32_t side_code;
  std::int32_t uplo_code;
  std::int32_t diag_code;
  std::int32_t transa_code;
  std::int32_t transb_code;
  std::int32_t operation;
};

// By row: one for each column, which makes a row of them.
enum offset_kind : std::int32_t { offset_fixed = 0, offset_by_row = 1, offset_by_column = 2, offset_none = 3 };

constexpr offset_kind offset_code(const char* letter) {
  switch (letter ? upper(*letter) : 0) {
    case 'F': return offset_fixed;
    case 'R': return offset_by_row;
    case 'C': return offset_by_column;
    default: return offset_none;
  }
}

struct low_precision_params {
  const char* side;
  const char* uplo;
  const char* diag;
  const char* transa;
  const char* transb;
  const char* offset;  // F, C or R: one offset for C, one a row, one a column
  float alpha;
  float beta;
  std::int32_t side_code;
  std::int32_t uplo_code;
  std::int32_t diag_code;
  std::int32_t transa_code;
  std::int32_t transb_code;
  std::int32_t offset_code;
  std::int32_t operation;
  const void* ao;
  const void* bo;
  const std::int32_t* co;
};
template <>
struct gemm_params<bf16bf16f32> : low_precision_params {};
template <>
struct gemm_params<s16s16s32> : low_precision_params {};
template <>
struct gemm_params<s8u8s32> : low_precision_params {};

template <class T>
gemm_params<T> make_gemm_params(const char* transa, const char* transb, T alpha, T beta, operation_code operation) {
  return {nullptr, nullptr, nullptr, transa, transb, alpha, beta, 2, 2, 2,
          transposition_code(transa), transposition_code(transb), operation};
}

// Block granules of the kernel that a thread runs. A model may hand over its wishes in the fields from `grid_columns` on.
struct kernel_map {
  index_t reserved_0;
  std::int32_t mode;  // 0 ordinary, 2 pack now and compute later
  index_t panels;     // how the kernels lay out packed panels; 0: as plain matrices, which they pack again to multiply
  index_t mr;
  index_t nr;
  index_t k_unroll;
  index_t m_unroll;
  index_t n_unroll;
  index_t m_block;
  index_t reserved_9[3];
  std::int32_t grid_columns;  // -1: no suggestion
  alignas(8) std::int32_t grid_rows;
  index_t thread_limit;
  blas_matrix packed;  // operand that the pack-then-compute interface works on
};

struct buffer_info;
struct thread_info;
template <class T>
struct kernel_info;

// Every operation takes views that were cut after the record was filled. Offsets and their code (gemm_params::offset_code) are
// for the low-precision products; the others pass null and zero.
template <class T>
struct kernel_operations {
  using scalar = scalar_of<T>;
  using scale_fn = void (*)(const blas_matrix* view, const scalar* beta, std::int32_t offset_code);
  using pack_fn = void (*)(const blas_matrix* source, const blas_matrix* packed, const scalar* alpha, const index_t* zero,
                           const void* extra);
  using tile_fn = void (*)(const scalar* one, const blas_matrix* a, const blas_matrix* b, const scalar* beta,
                           const blas_matrix* c, const void* c_offsets, const std::int32_t* offset_code);
  using unit_diagonal_fn = void (*)(const blas_matrix* packed, index_t offset);
  using triangle_fn = void (*)(const scalar* one, const blas_matrix* a, const blas_matrix* b, const scalar* beta,
                               const blas_matrix* c, index_t offset);
  using entry_fn = void (*)(const gemm_params<T>* params, const blas_matrix* a, const blas_matrix* b, const blas_matrix* c,
                            const buffer_info* buffer, const kernel_info<T>* info);
  using whole_fn = void (*)(const gemm_params<T>* params, const blas_matrix* a, const blas_matrix* b, const blas_matrix* c);
  using rank_k_fn = int (*)(const gemm_params<T>* params, const blas_matrix* a, const blas_matrix* b, const blas_matrix* c,
                            index_t offset, const buffer_info* buffer, const kernel_info<T>* info);
};

template <class T>
struct kernel_info {
  using op = kernel_operations<T>;
  index_t reserved_0[4];
  typename op::scale_fn scale;                  // C view := beta * C view
  typename op::pack_fn pack_a;                  // packed := alpha * source
  typename op::pack_fn pack_b;
  typename op::unit_diagonal_fn unit_diagonal;  // stores ones where packed row - packed column is the offset
  typename op::tile_fn multiply;                // C view := packed A * packed B + beta * C view; depth: rows of packed A
  typename op::triangle_fn multiply_triangle;   // C view := triangle of packed A * packed B
  typename op::entry_fn entry;                  // the whole operation of the call record on the views
  typename op::whole_fn whole;                  // the same without shared packed copies
  index_t reserved_12;
  typename op::rank_k_fn rank_k;                // nonzero: declined, nothing written
  kernel_map map;
};

// The low-precision kernels keep their packs before the scaling.
template <class T>
struct low_precision_info {
  using op = kernel_operations<T>;
  index_t reserved_0[4];
  typename op::pack_fn pack_a;
  typename op::pack_fn pack_b;
  typename op::scale_fn scale;
  typename op::unit_diagonal_fn unit_diagonal;
  typename op::tile_fn multiply;
  typename op::triangle_fn multiply_triangle;
  typename op::entry_fn entry;
  typename op::whole_fn whole;
  index_t reserved_12;
  typename op::rank_k_fn rank_k;
  kernel_map map;
};
template <>
struct kernel_info<bf16bf16f32> : low_precision_info<bf16bf16f32> {};
template <>
struct kernel_info<s16s16s32> : low_precision_info<s16s16s32> {};
template <>
struct kernel_info<s8u8s32> : low_precision_info<s8u8s32> {};

enum buffer_kind : std::int32_t { buffer_panel_a = 1, buffer_panel_b = 2, buffer_slices_b = 4, buffer_slices_a = 5 };

// A buffer of packed panels. `initialize_buffers` fills everything but the memory itself.
struct buffer_info {
  void* base;  // null until allocated, and after an allocation that failed
  index_t* packed_header;
  blas_matrix packed_a;  // depth rows, one column for each row of op(A)
  blas_matrix packed_b;  // depth rows, one column for each column of op(B)
  std::int32_t kind;
  index_t mb;
  index_t nb;
  index_t kb;
  index_t slice_extra_a;
  index_t slice_alignment_a;
  index_t slice_extra_b;
  index_t slice_alignment_b;
  index_t count;
  void (*allocate)(buffer_info* buffer);
  index_t reserved;
  void (*setup)(void* destination, buffer_info* buffer);
  void (*release)(buffer_info* buffer);
};

struct lookahead_info;

// A thread's place in the team and the strategy that the team follows. Passed on by value: what the threads share is
// reached through the pointers, which point into the caller's own copy. So fill a record in place, never return one.
struct thread_info {
  std::int32_t cpu_class;
  std::int32_t index;   // of this thread in the team, or in subset 0
  std::int32_t budget;  // threads that the BLAS domain may use
  std::int32_t team;    // threads at work, or the size of subset 0
  std::int32_t a_sharers;
  std::int32_t subset1_rank;  // -1: no subset 1
  std::int32_t reserved_6;
  std::int32_t subset1_size;
  std::int32_t b_sharers;
  std::int32_t lookahead_group;
  std::int32_t grid_rows;
  std::int32_t grid_columns;
  std::int32_t grid_depth;
  std::int32_t lookahead_divisor;
  std::int32_t lookahead_height;
  std::int32_t split_k_allowed;  // 2: yes
  index_t panel_height;
  index_t remainder;
  std::int32_t partition;  // partition_kind
  std::int32_t copy;       // copy_strategy
  std::int32_t rounding;
  std::int32_t group_layout;
  std::int32_t many_core;
  std::int32_t group_count;
  std::int32_t subset0_group;
  buffer_info* subset0_buffers;
  nuq_barrier* subset0_barrier;
  std::int32_t subset1_group;
  buffer_info* subset1_buffers;
  nuq_barrier* subset1_barrier;
  lookahead_info* lookahead;
  alignas(8) unsigned char shared_area[160];  // storage of the look-ahead state, or of three block sizes
  std::int32_t* error;
  std::int32_t error_word;
  std::int32_t reserved_34;
  std::int32_t reproducible;
  void* copy_function;
};

// What every front driver starts from.
inline void initialize_thread_info(thread_info* ti, int cpu_class, int budget, int team) {
  *ti = {};
  ti->cpu_class = cpu_class;
  ti->budget = budget;
  ti->team = team;
  ti->lookahead_divisor = 1;
  ti->split_k_allowed = 2;
  ti->group_count = 3;
  ti->lookahead = reinterpret_cast<lookahead_info*>(ti->shared_area);
  ti->error = &ti->error_word;
}

enum partition_kind : std::int32_t {
  partition_m = 0,
  partition_n = 1,
  partition_grid = 2,
  partition_grid_3 = 3,
  partition_none = 4,
  partition_k = 5,
  partition_k_both = 6,
  partition_lookahead = 7,
};

enum copy_strategy : std::int32_t { copy_none = 0, copy_shared_a = 1, copy_lookahead = 2, copy_shared_ab = 4, copy_3d = 5 };

static_assert(offsetof(gemm_params<double>, alpha) == 40);
static_assert(offsetof(low_precision_params, side_code) == 56 && offsetof(low_precision_params, ao) == 88);
static_assert(offsetof(blas_matrix, flags) == 64 && offsetof(blas_matrix, address) == 72 && sizeof(blas_matrix) == 104);
static_assert(offsetof(kernel_map, mr) == 24 && offsetof(kernel_map, m_block) == 64);
static_assert(offsetof(kernel_map, grid_columns) == 96 && offsetof(kernel_map, thread_limit) == 112);
static_assert(offsetof(kernel_info<double>, scale) == 32 && offsetof(kernel_info<double>, entry) == 80);
static_assert(offsetof(kernel_info<double>, rank_k) == 104 && offsetof(kernel_info<double>, map) == 112);
static_assert(offsetof(thread_info, panel_height) == 64 && offsetof(thread_info, partition) == 80);
static_assert(offsetof(thread_info, subset0_buffers) == 112 && offsetof(thread_info, lookahead) == 152);
static_assert(offsetof(thread_info, error) == 320 && offsetof(thread_info, copy_function) == 344);
static_assert(sizeof(thread_info) == 352);

}  // namespace nuq
