/*
 * Turns one announced product into a function pointer in the hint's node. `inspect` finds the
 * element type and hands over to `inspect_typed`, which chooses a way, sees to it that the record
 * of that way exists, adds slices or a partition to the record, and then installs the matching
 * member of `prepared`. The order matters: those members read the record and its optimized data
 * without checking, so both have to be complete before the node gets the pointer. Only
 * `way::usual` skips the preparation, since its procedure needs none.
 */
#pragma once

#include "sparse_handle/optimize/inspectors.hpp"
#include "sparse_handle/optimize/procedures.hpp"
#include "sparse_handle/storage/general_copy.hpp"

// Prepares a handle for one announced kind of product: finds the way (ways.hpp), provides what it reads, and leaves its
// procedure in the node. After any failure the node has none, and its calls take the usual way.
namespace nuq {

// Callers who know their matrix name the storage by the number of calls that they announce.
enum { calls_for_esb = 199, calls_for_dia = 299 };

// The two special numbers override the measurement, for general matrices only. With 199 calls a
// general matrix asks for `esb` whatever `fastest_format` would say; with 200 calls, or with 199
// for a symmetric one, `fastest_format` decides.
template <class T, class I>
sliced_format choose_sliced(const storage_record<T, I>& record, const hint_node<I>& node) {
  const bool may_name_it = node.descriptor.type == NUQ_SPARSE_GENERAL;
  if (may_name_it && node.expected_calls == calls_for_esb) return sliced_format::esb;
  if (may_name_it && node.expected_calls == calls_for_dia) return sliced_format::dia;
  return fastest_format(record);
}

// Leaves slices on the record, where they are faster and memory allows them.
template <class T, class I>
sliced_format provide_slices(storage_record<T, I>& record, hint_kind kind, const hint_node<I>& node) {
  const sliced_format wanted = choose_sliced(record, node);
  // A failure to build slices, even for lack of memory, isn't an error: the answer is then `none`,
  // and the caller falls back on a partition of the plain record.
  if (wanted == sliced_format::esb && provide_esb(record) == NUQ_SPARSE_SUCCESS) return wanted;
  // Diagonals have no product that forms the dot product too.
  if (wanted == sliced_format::dia && kind == mv_hint && provide_dia(record) == NUQ_SPARSE_SUCCESS) return wanted;
  return sliced_format::none;
}

// Only the general copy of a symmetric matrix can be made here. The record of any other way has to
// exist already, and a missing one is answered with NUQ_SPARSE_INTERNAL.
template <class T, class I>
int provide_record(const typed_handle<T, I>& handle, way how, int operation, const sparse_matrix_descriptor& of) {
  if (!handle.storage) return NUQ_SPARSE_INTERNAL;
  const storage_record<T, I>* const record = record_for(handle, how, operation, of.fill);
  if (how != way::general) {
    if (!record) return NUQ_SPARSE_INTERNAL;
    // `make_partition` and products such as `csr_mv` read `starts` alone, as lines + 1 running
    // positions, so a record that isn't packed can't go on.
    return record->is_packed() ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_NOT_SUPPORTED;
  }
  if (record) return NUQ_SPARSE_SUCCESS;
  return handle.storage->is_packed() ? provide_general(handle, NUQ_SPARSE_SYMMETRIC, of.fill) : int{NUQ_SPARSE_NOT_SUPPORTED};
}

// Also what the usual way refuses must stay refused: only the plain product reads a missing value as one.
constexpr bool reads_patterns(hint_kind kind, storage_format format, way how) {
  return kind == mv_hint && format == storage_format::csr && how == way::rows;
}

// Erases the signature so that one field of the node can hold a procedure of any kind. It must be
// cast back to its exact type before the call; the kind of the hint tells which type that is.
template <class Function>
auto as_any(Function* function) {
  return reinterpret_cast<void (*)()>(function);
}

// Kind and format are fixed at compile time, the way and the slices at run time. With blocks,
// every kind but `mv_hint` gets `bsr_mm`, so `dotmv_hint` must not be combined with `bsr`: the
// signatures differ.
template <hint_kind kind, storage_format format>
struct product_inspector {
  template <class T, class I, way how>
  static auto procedure(sliced_format sliced) {
    using procedures = prepared<how>;
    if constexpr (format == storage_format::bsr) {
      if constexpr (kind == mv_hint)
        return as_any(procedures::template bsr_mv<T, I>);
      else
        return as_any(procedures::template bsr_mm<T, I>);
    } else if constexpr (kind == mm_hint) {
      return as_any(procedures::template csr_mm<T, I>);
    } else if constexpr (kind == dotmv_hint) {
      return as_any(sliced == sliced_format::esb ? procedures::template esb_dotmv<T, I> : procedures::template csr_dotmv<T, I>);
    } else {
      // The choice must agree with what was provided: `esb_mv` reads `optimized->esb`, `dia_mv`
      // reads `optimized->dia`, and `csr_mv` reads `optimized->partition`. The other two may be
      // null.
      return as_any(sliced == sliced_format::esb   ? procedures::template esb_mv<T, I>
                    : sliced == sliced_format::dia ? procedures::template dia_mv<T, I>
                                                   : procedures::template csr_mv<T, I>);
    }
  }

  // Turns the way found at run time into a template argument. The default stands for
  // `transposed_triangle` alone, because `inspect_typed` has returned before for `none` and
  // `usual`.
  template <class T, class I>
  static auto procedure_for(way how, sliced_format sliced) {
    switch (how) {
      case way::rows: return procedure<T, I, way::rows>(sliced);
      case way::transposed: return procedure<T, I, way::transposed>(sliced);
      case way::general: return procedure<T, I, way::general>(sliced);
      case way::triangle: return procedure<T, I, way::triangle>(sliced);
      default: return procedure<T, I, way::transposed_triangle>(sliced);
    }
  }

  template <class T, class I>
  static int inspect_typed(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
    if (!handle) return NUQ_SPARSE_MISSING;
    typed_handle<T, I>* const matrix = typed<T>(handle);
    if (!matrix || handle->format != format) return NUQ_SPARSE_INVALID;
    const sparse_matrix_descriptor of = node->descriptor;
    const way how = way_of(kind, format, node->operation, of);
    if (how == way::none) return NUQ_SPARSE_NOT_SUPPORTED;
    if (how == way::usual) {
      node->procedure = as_any(default_csr_mm<T, I>);
      return NUQ_SPARSE_SUCCESS;
    }
    if (const int status = provide_record(*matrix, how, node->operation, of)) return status;
    // Comes after `provide_record`, which has refused a handle without storage, so `storage` can
    // be read here.
    if (!reads_patterns(kind, format, how) && matrix->storage->lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;

    // Looked up anew, because `provide_record` may just have made the general copy.
    storage_record<T, I>& record = *record_for(*matrix, how, node->operation, of.fill);
    // Slices are a second copy of the matrix, hence the condition on the memory hint. Products
    // with several vectors have no sliced procedure.
    const bool may_slice =
        format == storage_format::csr && kind != mm_hint && handle->memory_hint == NUQ_SPARSE_MEMORY_AGGRESSIVE;
    const sliced_format sliced = may_slice ? provide_slices(record, kind, *node) : sliced_format::none;
    if (sliced == sliced_format::none) {
      // Transposing swaps the triangles: a lower fill with `transposed_triangle` gives false !=
      // true, so the upper blocks of the transpose are counted. `prepared::bsr_mv` repeats this
      // expression to find the same partition; change both together.
      const int status = is_triangle(how) ? provide_triangle_partition(record, is_upper(of.fill) != is_transposed(how))
                                          : provide_partition(record);
      if (status != NUQ_SPARSE_SUCCESS) return status;
    }
    node->procedure = procedure_for<T, I>(how, sliced);
    return NUQ_SPARSE_SUCCESS;
  }

  // For callers who don't know the element type. Null is tested first because `with_type` gets the
  // handle by reference.
  template <class I>
  static int inspect(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
    if (!handle) return NUQ_SPARSE_MISSING;
    return with_type(*handle, [&]<class T>(typed_handle<T, I>&) { return inspect_typed<T>(handle, node); });
  }
};

}  // namespace nuq
