/*
 * Runs products over records that an inspector has prepared. A procedure finds its record by the
 * way, fixed at compile time, and by the operation and fill of the call, then passes the stored
 * arrays to a kernel. Nothing is made or checked here: operation and descriptor have to be those
 * that the hint was prepared for, or the record found may be null or lack its partition or slices.
 */
#pragma once

#include "sparse_handle/optimize/partition.hpp"
#include "sparse_handle/optimize/sliced.hpp"
#include "sparse_handle/optimize/ways.hpp"
#include "sparse_handle/products/calls.hpp"
#include "sparse_handle/products/drivers.hpp"

// What inspectors install in hints' nodes: a product over the record of each way, with what has been prepared there.
namespace nuq {

template <way how>
struct prepared {
  // The operation matters for the transposed ways only, where it selects the transpose, and the
  // fill for the general way only.
  template <class T, class I>
  static const storage_record<T, I>& record(const sparse_matrix_handle<I>* handle, int operation,
                                            const sparse_matrix_descriptor& of) {
    return *record_for(*typed<T>(handle), how, operation, of.fill);
  }

  // The record already is op(A), so the kernel runs a plain product. For a 3 by 5 matrix with a
  // transposing operation, the record has 5 rows: `y` has 5 elements and `x` has 3.
  template <class T, class I>
  static int csr_mv(const hint_node<I>*, int operation, T alpha, const sparse_matrix_handle<I>* handle,
                    sparse_matrix_descriptor of, const T* x, T beta, T* y) {
    const storage_record<T, I>& a = record<T>(handle, operation, of);
    return xcsr_ng_n_mv<T, I>(a.rows, a.columns, a.starts.get(), a.indices.get(), a.values.get(), x, y,
                              a.optimized->partition.get(), a.base, alpha, beta);
  }
  // Shares the partition with `csr_mv`: a record keeps one, and `provide_partition` leaves an
  // existing one alone.
  template <class T, class I>
  static int csr_dotmv(const hint_node<I>*, int operation, T alpha, const sparse_matrix_handle<I>* handle,
                       sparse_matrix_descriptor of, const T* x, T beta, T* y, T* d) {
    const storage_record<T, I>& a = record<T>(handle, operation, of);
    return xcsr_ng_n_dotmv<T, I>(a.rows, a.columns, a.starts.get(), a.indices.get(), a.values.get(), x, y, d,
                                 a.optimized->partition.get(), a.base, alpha, beta);
  }
  template <class T, class I>
  static int csr_mm(const hint_node<I>*, int operation, T alpha, const sparse_matrix_handle<I>* handle,
                    sparse_matrix_descriptor of, int layout, const T* b, I n, I ldb, T beta, T* c, I ldc) {
    const storage_record<T, I>& a = record<T>(handle, operation, of);
    // Any layout other than NUQ_SPARSE_ROW_MAJOR takes the second driver. `b` and `c` share the
    // one layout.
    const auto driver = layout == NUQ_SPARSE_ROW_MAJOR ? csr_ng_n_mm_c<T, I> : csr_ng_n_mm_f<T, I>;
    return driver(a.rows, a.columns, n, a.values.get(), a.indices.get(), a.starts.get(), a.ends(), b, ldb, c, ldc, a.base,
                  a.optimized->partition.get(), alpha, beta);
  }
  template <class T, class I>
  static int bsr_mm(const hint_node<I>*, int operation, T alpha, const sparse_matrix_handle<I>* handle,
                    sparse_matrix_descriptor of, int layout, const T* b, I n, I ldb, T beta, T* c, I ldc) {
    const storage_record<T, I>& a = record<T>(handle, operation, of);
    // The flag after the values is true unless the dense operands are stored by rows. It is
    // independent of `block_layout`, which describes the inside of the blocks. `a.rows` and
    // `a.columns` count blocks, not elements.
    return bsr_ng_n_mm<T, I>(a.rows, a.columns, n, a.block_size, a.block_layout, a.starts.get(), a.indices.get(),
                             a.values.get(), layout != NUQ_SPARSE_ROW_MAJOR, b, ldb, c, ldc, a.optimized->partition.get(),
                             a.base, alpha, beta);
  }

  template <class T, class I>
  static int bsr_mv(const hint_node<I>*, int operation, T alpha, const sparse_matrix_handle<I>* handle,
                    sparse_matrix_descriptor of, const T* x, T beta, T* y) {
    const storage_record<T, I>& a = record<T>(handle, operation, of);
    // Whole matrices use the partition by all blocks. A triangle needs its own, since shares that
    // are equal over all blocks may be very uneven over those of one triangle.
    if constexpr (!is_triangle(how)) {
      return xbsr_ng_n_mv<T, I>(a.rows, a.columns, a.block_size, a.starts.get(), a.indices.get(), a.values.get(), x, y,
                                a.optimized->partition.get(), a.base, a.block_layout, alpha, beta);
    } else {
      // The triangle as it lies in the record: a lower fill becomes upper when the record is the
      // transpose. It must be the one that `inspect_typed` made the partition for.
      const bool upper = is_upper(of.fill) != is_transposed(how);
      // The driver works on the record, so it has to be told the record's triangle. `of` is a
      // copy, and the caller's descriptor stays as it was.
      of.fill = upper ? NUQ_SPARSE_UPPER : NUQ_SPARSE_LOWER;
      // `way_of` lets only two types come here, so what isn't NUQ_SPARSE_TRIANGULAR is
      // NUQ_SPARSE_BLOCK_TRIANGULAR.
      const auto driver = of.type == NUQ_SPARSE_TRIANGULAR ? bsr_nt_n_mv<T, I> : xbsr_nblt_n_mv<T, I>;
      return driver(a.rows, a.columns, a.block_size, a.starts.get(), a.indices.get(), a.values.get(), x, y,
                    blocks_of_triangle(*a.optimized, upper).get(), a.base, a.block_layout, of, alpha, beta);
    }
  }

  // The partition comes from the slices, because `inspect_typed` makes none for the record once it
  // has them. The kernel needs the rows as well as the slices: 20 rows make 3 slices of 8, of
  // which the last has only 4 rows.
  template <class T, class I>
  static int esb_mv(const hint_node<I>*, int operation, T alpha, const sparse_matrix_handle<I>* handle,
                    sparse_matrix_descriptor of, const T* x, T beta, T* y) {
    const storage_record<T, I>& a = record<T>(handle, operation, of);
    const esb_data<T, I>& e = *a.optimized->esb;
    return xesb0ng_mv<T, I>(a.rows, a.columns, e.height, e.slices, e.starts.get(), e.columns.get(), alpha, beta, e.values.get(),
                            x, y, e.partition.get());
  }
  // Reads the same slices as `esb_mv`, so one preparation of the record serves both.
  template <class T, class I>
  static int esb_dotmv(const hint_node<I>*, int operation, T alpha, const sparse_matrix_handle<I>* handle,
                       sparse_matrix_descriptor of, const T* x, T beta, T* y, T* d) {
    const storage_record<T, I>& a = record<T>(handle, operation, of);
    const esb_data<T, I>& e = *a.optimized->esb;
    return xesb0ng_dotmv<T, I>(a.rows, a.columns, e.height, e.slices, e.starts.get(), e.columns.get(), alpha, beta,
                               e.values.get(), x, y, d, e.partition.get());
  }
  // `multiply_diagonals` gets the whole storage, and with it the starts, offsets and partition
  // that the other kernels take one by one.
  template <class T, class I>
  static int dia_mv(const hint_node<I>*, int operation, T alpha, const sparse_matrix_handle<I>* handle,
                    sparse_matrix_descriptor of, const T* x, T beta, T* y) {
    const storage_record<T, I>& a = record<T>(handle, operation, of);
    const loc_diag_data<T, I>& diagonals = *a.optimized->dia;
    return multiply_diagonals(diagonals, a.rows, a.columns, diagonals.values.get(), x, y, alpha, beta);
  }
};

}  // namespace nuq
