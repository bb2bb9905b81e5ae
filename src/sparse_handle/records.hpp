#pragma once

#include <nuq/sparse.h>

#include <cstdint>
#include <type_traits>

#include "blas/scalar.hpp"
#include "sparse_handle/element_types.hpp"
#include "sparse_handle/held.hpp"

// What a sparse matrix handle keeps. The head is the same for every element type; `typed` and `with_type` lead to the rest.
namespace nuq {

enum class storage_format { coo, csr, csc, bsr };
enum class value_type { real_double, real_single, complex_double, complex_single };
template <class T>
inline constexpr value_type value_type_of =
    static_cast<value_type>((is_complex<T> ? 2 : 0) + (sizeof(real_of<T>) == 4 ? 1 : 0));

// What the analyses of a record make and keep on it. Each kind of record is defined beside the analysis that fills it.
template <class I>
struct triangular_structure;
template <class T, class I>
struct level_rows;
template <class T, class I>
struct symgs_optimal_data;
template <class T, class I>
struct lu_smoother_optimal_data;
template <class T, class I>
struct loc_diag_data;
template <class T, class I>
struct esb_data;
template <class T, class I>
struct sparse_qr_record;

template <class T, class I>
struct optimized_data {
  record_ptr<triangular_structure<I>> lower_levels, upper_levels;
  record_ptr<level_rows<T, I>> lower_rows, upper_rows;
  record_ptr<symgs_optimal_data<T, I>> symgs;
  record_ptr<lu_smoother_optimal_data<T, I>> lu_smoother;
  held_array<I> partition, lower_blocks, upper_blocks;  // how lines are shared out: all, or those of one triangle of blocks
  record_ptr<loc_diag_data<T, I>> dia;
  record_ptr<esb_data<T, I>> esb;
};

// Where each line's diagonal entry stands, and what solves need of its value. A record made from another one may borrow the
// value arrays of that.
template <class T, class I>
struct diagonal_data {
  bool prepared = false;
  I zero_diagonals = 0, singular_blocks = 0;
  I lost_diagonals = 0, lost_blocks = 0;  // blocks by whose diagonal solves have to divide: see has_usable_reciprocal
  held_array<I> diagonal_position, lower_end, upper_start;
  held_array<T> diagonal_values, inverse_diagonal, factored_blocks;
  held_array<std::int64_t> block_pivots;
  held_array<T> second_diagonal_values, second_inverse_diagonal, second_factored_blocks;
  held_array<std::int64_t> second_block_pivots;
};

template <class I>
struct storage_shape {
  storage_format format = storage_format::csr;
  I rows = 0, columns = 0;  // of blocks, in BSR
  I base = 0;               // in all index arrays
  I block_size = 1;
  I block_layout = 0;  // 1: each block column by column

  // A line is what starts and ends belong to: a column in CSC, otherwise a row. Indices stay below `width`.
  I lines() const { return format == storage_format::csc ? columns : rows; }
  I width() const { return format == storage_format::csc ? rows : columns; }
  std::int64_t block_elements() const { return static_cast<std::int64_t>(block_size) * block_size; }
};

template <class T, class I>
struct storage_arrays {
  held_array<I> starts;
  held_array<I> separate_ends;  // null for lines that follow each other: then starts has one element more
  held_array<I> indices;
  held_array<T> values;  // null if the matrix is only a pattern

  I* ends() const { return separate_ends ? separate_ends.get() : starts.get() + 1; }
  bool is_packed() const { return !separate_ends; }
};

// CSR, CSC or BSR. Line i has the entries from starts[i] - base up to ends()[i] - base.
template <class T, class I>
struct storage_record : storage_shape<I>, storage_arrays<T, I> {
  bool sorted = false;  // known to be: indices never fall within a line
  record_ptr<diagonal_data<T, I>> diagonal = {};
  record_ptr<optimized_data<T, I>> optimized = {};
  storage_arrays<T, I> replaced = {};  // those that callers know, while a sorted copy stands in their place

  const storage_arrays<T, I>& given() const { return replaced.starts ? replaced : *this; }
  storage_arrays<T, I>& given() { return const_cast<storage_arrays<T, I>&>(std::as_const(*this).given()); }

  std::int64_t entries() const {
    const std::int64_t lines = this->lines();
    if (this->is_packed()) return lines ? static_cast<std::int64_t>(this->starts[lines]) - this->starts[0] : 0;
    std::int64_t sum = 0;
    for (std::int64_t i = 0; i < lines; ++i) sum += std::max<I>(this->separate_ends[i] - this->starts[i], 0);
    return sum;
  }
  // Callers have no values array for a matrix without entries either.
  bool lacks_values() const { return !this->values && entries() > 0; }
};

template <class T, class I>
struct coo_record {
  I rows, columns, nonzeros, base;
  held_array<I> row_indices, column_indices;
  held_array<T> values;

  bool lacks_values() const { return !values && nonzeros > 0; }
};

// Kinds of operations for which callers announce calls. Each has a list of hints on the handle.
enum hint_kind { mv_hint, dotmv_hint, mm_hint, sv_hint, sm_hint, symgs_hint, lu_smoother_hint, hint_kinds };

// One announced kind of call. `optimize` leaves the way there that serves it; without one the call takes its usual way.
template <class I>
struct hint_node {
  using any_function = void (*)();  // the operation's own type, restored by its entry

  int operation;
  nuq_sparse_descriptor descriptor;
  I expected_calls;
  int dense_layout = 0;  // of products and solves with several vectors
  I dense_columns = 0;
  any_function procedure = nullptr;
  any_function second_procedure = nullptr;  // Gauss-Seidel steps: with a product
  bool both_triangles_are_equal = false;    // Gauss-Seidel steps: then products may read both
  any_function row_major_kernel = nullptr, column_major_kernel = nullptr;
  record_ptr<hint_node> next = {};
};

// The type of what stands there: the function for the operation, with the node as a first argument.
template <class Function, class I>
struct takes_node;
template <class I, class... Arguments>
struct takes_node<int(Arguments...), I> {
  using type = int(const hint_node<I>* node, Arguments... arguments);
};
template <class Function, class I>
using procedure_of = typename takes_node<Function, I>::type;

template <class I>
struct sparse_matrix_handle {
  nuq::value_type value_type;
  storage_format format;
  bool one_based;
  int memory_hint = NUQ_SPARSE_MEMORY_AGGRESSIVE;
  int cpu_branch;   // 1 avx, 2 avx2, 3 and 4 with wider registers, 0 any other
  I rows, columns;  // of blocks, in BSR
  I symgs_setting = 8;
  I layout_base_xor = 0;  // BSR: 1 for blocks by columns counted from 0, or blocks by rows counted from 1
  record_ptr<hint_node<I>> hints[hint_kinds] = {};
};

// What happens to a matrix: its entries move to other places in packed arrays, or go to arrays of any form, or there are
// others, or other values.
enum class matrix_change { places, arrays, entries };

template <class T, class I>
struct typed_handle : sparse_matrix_handle<I> {
  record_ptr<coo_record<T, I>> coo = {};          // in coordinate format, otherwise `storage`
  record_ptr<storage_record<T, I>> storage = {};  // the matrix as the caller gave it

  // Made from `storage` when first needed, by readers too.
  made_once<storage_record<T, I>> transposed[2] = {};  // with the values as they are, and with conjugated ones
  made_once<storage_record<T, I>> general[2][2] = {};  // both triangles of a matrix of which one is stored: see general_for
  held_array<T> conjugated_values = {};                // of the given arrays, for callers who want them

  record_ptr<sparse_qr_record<T, I>> qr = {};

  const made_once<storage_record<T, I>>& transposed_for(int operation) const {
    return transposed[is_complex<T> && operation == NUQ_SPARSE_CONJUGATED];
  }
  // By the kind of matrix, and the triangle that is stored.
  const made_once<storage_record<T, I>>& general_for(int type, int fill) const {
    return general[type == NUQ_SPARSE_HERMITIAN][fill != NUQ_SPARSE_LOWER];
  }

  // Before any change of the matrix, and after the caller has changed it himself: what he sees is what counts.
  void return_to_given_arrays() {
    if (!storage || !storage->replaced.starts) return;
    static_cast<storage_arrays<T, I>&>(*storage) = std::move(storage->replaced);
    storage->sorted = false;
    drop_derived(matrix_change::arrays);
  }

  // What falls with a change. Copies stay good while the entries are the same, and callers may have got their arrays; what
  // names places in the arrays doesn't, nor do the prepared solves that read it.
  void drop_derived(matrix_change what) {
    const bool solves_know_places = storage && storage->diagonal;
    if (storage) storage->diagonal.reset();
    if (storage && what != matrix_change::places) storage->optimized.reset();
    if (what == matrix_change::entries) {
      conjugated_values.reset();
      for (auto& copy : transposed) copy.reset();
      for (auto& copies : general)
        for (auto& copy : copies) copy.reset();
    }
    for (int kind = 0; kind < hint_kinds; ++kind)
      if (what != matrix_change::places || (solves_know_places && (kind == sv_hint || kind == sm_hint)))
        forget_procedures(kind);
  }

 private:
  void forget_procedures(int kind) {
    for (hint_node<I>* node = this->hints[kind].get(); node; node = node->next.get())
      node->procedure = node->second_procedure = nullptr;
  }
};

// Null when the handle's values are of another type.
template <class T, class I>
typed_handle<T, I>* typed(sparse_matrix_handle<I>* handle) {
  return handle && handle->value_type == value_type_of<T> ? static_cast<typed_handle<T, I>*>(handle) : nullptr;
}
template <class T, class I>
const typed_handle<T, I>* typed(const sparse_matrix_handle<I>* handle) {
  return typed<T>(const_cast<sparse_matrix_handle<I>*>(handle));
}

// f(typed handle), for functions that take every element type.
template <class I, class F>
auto with_type(sparse_matrix_handle<I>& handle, F&& f) {
  switch (handle.value_type) {
    case value_type::real_double: return f(static_cast<typed_handle<double, I>&>(handle));
    case value_type::real_single: return f(static_cast<typed_handle<float, I>&>(handle));
    case value_type::complex_double: return f(static_cast<typed_handle<cdouble, I>&>(handle));
    default: return f(static_cast<typed_handle<cfloat, I>&>(handle));
  }
}
template <class I, class F>
auto with_type(const sparse_matrix_handle<I>& handle, F&& f) {
  return with_type(const_cast<sparse_matrix_handle<I>&>(handle), [&](auto& typed) { return f(std::as_const(typed)); });
}

}  // namespace nuq
