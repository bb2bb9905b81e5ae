// Gauss-Seidel steps on what `optimize` has prepared. With A = L + D + U, a step has three half passes and needs no other:
//   above := -alpha * U * x
//   rest := b - L * x;  x := (rest + above) / D     from the first row on
//   y := U * x;  x := (rest - y) / D                from the last row back
// and, for the product, y := y + D * x + L * x.

#include <limits>

#include "sparse_handle/exports.hpp"
#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/smooth/calls.hpp"
#include "sparse_handle/smooth/sweep_both_ways.hpp"
#include "sparse_handle/solve/prepare_sweeps.hpp"
#include "sparse_handle/solve/sweep_block.hpp"

namespace nuq {
namespace {

// One Gauss-Seidel step as `sweep_both_ways` wants it: `begin` and `finish` take a range of
// blocks, `forward` and `backward` one block. The methods are const but write through the
// pointers, and the threads of a team share all vectors, so only the order of the passes and of
// the graph keeps them apart. `forward` leaves in `rest` what `backward` takes as its right side.
template <class T, class I>
struct prepared_step {
  const symgs_optimal_data<T, I>& a;
  T alpha;
  const T* b;
  T *x, *y;  // y may be null
  // `above` holds values only where alpha is not zero. `rest` is written by `forward` in every
  // case.
  T *rest, *above;

  // The half passes: `_add` with `above`, `_mv` with the product.
  static constexpr auto* step_forward = sparse_kernel::sv_fwd_ker0<T, I>;
  static constexpr auto* step_forward_add = sparse_kernel::sv_fwd_ker1<T, I>;
  static constexpr auto* step_backward = sparse_kernel::sv_bwd_ker0<T, I>;
  static constexpr auto* step_backward_mv = sparse_kernel::sv_bwd_ker1<T, I>;

  // Reads x of later rows as it was before the step. It must therefore have ended for all blocks
  // before the first `forward` overwrites x; the barrier between them sees to that.
  void begin(range blocks) const {
    // Here `above` stays without values and the old x is not read. `forward` makes the same test
    // and takes the kernel that has no `above`, so both tests must stay alike.
    if (alpha == T{}) return;
    for (index_t number = blocks.start; number < blocks.end(); ++number) {
      const sweep_block<T, I> block(a, number);
      block.multiply_upper(x, above);
      if (alpha != T{1})
        for (index_t i = block.rows().start; i < block.rows().end(); ++i) above[i] = times(alpha, above[i]);
    }
  }
  // Only b is moved to the first row of the block. x, `rest` and `above` go in whole.
  void forward(index_t number) const {
    const sweep_block<T, I> block(a, number);
    const T* const own_b = b + block.rows().start;
    if (alpha == T{})
      block.solve_lower(step_forward, own_b, x, rest);
    else
      block.solve_lower(step_forward_add, own_b, x, rest, above);
  }
  // With y, the kernel also leaves in y the product of the upper triangle with the new x, which
  // `finish` completes. The null test picks the kernel, so y must be null and not just unused
  // where no product is wanted.
  void backward(index_t number) const {
    const sweep_block<T, I> block(a, number);
    const T* const own_rest = rest + block.rows().start;
    if (y)
      block.solve_upper(step_backward_mv, own_rest, x, y);
    else
      block.solve_upper(step_backward, own_rest, x);
  }
  // The lower part needs the final x of earlier rows, and the sweep back computes those last. So
  // this can't be done block by block inside `backward`.
  void finish(range blocks) const {
    if (!y) return;
    for (index_t number = blocks.start; number < blocks.end(); ++number) sweep_block<T, I>(a, number).add_lower_product(x, y);
  }
};

// Where rows were renumbered, a step reads x all over memory. One thread takes several times as long for it as for a product:
// longer than a team that begins late.
template <class T, class I>
int threads_for_step(const symgs_optimal_data<T, I>& a) {
  // An estimate for the whole step: 1,000,000 entries count as 3,000,000 ns of work.
  constexpr double ns_an_entry = 3;
  const int threads = nuq_serv_get_max_threads();
  if (!a.graph.may_be_shared()) return 1;
  // A sweep reads one triangle, hence half of the entries.
  if (!a.numbering) return paying_for_stages<T, I>(a.graph.meetings(), a.entries / 2);
  return threads_that_pay_for(ns_an_entry * static_cast<double>(a.entries), threads, std::numeric_limits<double>::infinity());
}

}  // namespace

// With y null this is the plain step. The number of rows comes from `data`; the first argument and
// the diagonal are ignored.
template <class T, class I>
int symgs_mv_on_graph(I, const T* b, T* x, T* y, const diagonal_data<T, I>*, const symgs_optimal_data<T, I>* data, T alpha) {
  const symgs_optimal_data<T, I>& a = *data;
  const work_array<T> rest = make_work<T>(a.rows), above = make_work<T>(a.rows);
  // This test and the one for the renumbered copies come before the first write to x or y, so a
  // call that runs short of memory leaves both as they were.
  if (!rest || !above) return NUQ_SPARSE_NO_MEMORY;
  const int threads = threads_for_step(a);
  const auto step = [&](const T* from, T* to, T* product) {
    sweep_both_ways(a.graph, threads, prepared_step<T, I>{a, alpha, from, to, product, rest.get(), above.get()});
  };
  // Rows in their own order: the sweeps work on the caller's vectors directly.
  if (!a.numbering) {
    step(b, x, y);
    return NUQ_SPARSE_SUCCESS;
  }
  const work_array<T> own_b = make_work<T>(a.rows), own_x = make_work<T>(a.rows), own_y = make_work<T>(y ? a.rows : 0);
  if (!own_b || !own_x || !own_y) return NUQ_SPARSE_NO_MEMORY;
  renumber(a.numbering, a.rows, b, own_b.get());
  // With alpha zero the old x has no part in the step, and `forward` writes each row of `own_x`
  // before later rows read it.
  if (alpha != T{}) renumber(a.numbering, a.rows, x, own_x.get());
  // Null has to be passed on as null, because the step decides by the pointer whether to form a
  // product.
  step(own_b.get(), own_x.get(), y ? own_y.get() : nullptr);
  restore(a.numbering, a.rows, own_x.get(), x);
  if (y) restore(a.numbering, a.rows, own_y.get(), y);
  return NUQ_SPARSE_SUCCESS;
}
template <class T, class I>
int symgs_on_graph(I rows, const T* b, T* x, const diagonal_data<T, I>* diagonal, const symgs_optimal_data<T, I>* data,
                   T alpha) {
  return symgs_mv_on_graph<T, I>(rows, b, x, nullptr, diagonal, data, alpha);
}

// Checks nothing: the sweeps for this fill must have been provided, as `inspect_csr_symgs` does
// before it stores this function in a hint.
template <class T, class I>
int prepared_symgs(int, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha, const T* b, T* x) {
  return symgs_on_graph<T, I>(handle->rows, b, x, nullptr, &sweeps_of<T>(handle, of.fill), alpha);
}
template <class T, class I>
int prepared_symgs_mv(int, const sparse_matrix_handle<I>* handle, sparse_matrix_descriptor of, T alpha, const T* b, T* x,
                      T* y) {
  return symgs_mv_on_graph<T, I>(handle->rows, b, x, y, nullptr, &sweeps_of<T>(handle, of.fill), alpha);
}

template <class T, class I>
int inspect_csr_symgs(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
  if (!handle) return NUQ_SPARSE_MISSING;
  typed_handle<T, I>* const matrix = typed<T>(handle);
  if (!matrix || matrix->format != storage_format::csr) return NUQ_SPARSE_INVALID;
  const sparse_matrix_descriptor& of = node->descriptor;
  if (of.type != NUQ_SPARSE_SYMMETRIC || node->operation != NUQ_SPARSE_AS_IS || of.diagonal != NUQ_SPARSE_NON_UNIT)
    return NUQ_SPARSE_NOT_SUPPORTED;
  // On failure the node is left without changes, so it never gets a procedure whose data is
  // absent.
  if (const int status = provide_sweeps(*matrix, of)) return status;
  // `find_step_for_product` reads this: a product with the symmetric matrix may use the sweeps
  // only where both triangles agree.
  node->both_triangles_are_equal = sweeps_of<T>(handle, of.fill).both_triangles_are_equal;
  using any_function = typename hint_node<I>::any_function;
  // The node has one pointer type for all value types. Before a call the pointer must be cast back
  // to the exact type, as `symgs` and `symgs_mv` do. Both procedures are set together, since
  // `symgs_mv` calls the second without a test of its own.
  node->procedure = reinterpret_cast<any_function>(prepared_symgs<T, I>);
  node->second_procedure = reinterpret_cast<any_function>(prepared_symgs_mv<T, I>);
  return NUQ_SPARSE_SUCCESS;
}
template <class I>
int inspect_any_csr_symgs(sparse_matrix_handle<I>* handle, hint_node<I>* node) {
  if (!handle) return NUQ_SPARSE_MISSING;
  return with_type(*handle, [&]<class T>(typed_handle<T, I>&) { return inspect_csr_symgs<T, I>(handle, node); });
}

}  // namespace nuq

NUQ_SPARSE_EXPORT(optimize_csr_symgs, inspect_csr_symgs)
NUQ_SPARSE_EXPORT_UNTYPED(optimize_csr_symgs, inspect_any_csr_symgs)
NUQ_SPARSE_EXPORT(optimized_csr_symgs_ng, prepared_symgs)
NUQ_SPARSE_EXPORT(optimized_csr_symgs_mv_ng, prepared_symgs_mv)

// One function has all three names.
NUQ_SPARSE_EXPORT(csr__g_n_symgs, symgs_on_graph)
NUQ_SPARSE_EXPORT(csr__g_n_symgs_avx512, symgs_on_graph)
NUQ_SPARSE_EXPORT(csr__g_n_symgs_avx512_high_opt, symgs_on_graph)
NUQ_SPARSE_EXPORT(csr__g_n_symgs_mv, symgs_mv_on_graph)
NUQ_SPARSE_EXPORT(csr__g_n_symgs_mv_avx512, symgs_mv_on_graph)
NUQ_SPARSE_EXPORT(csr__g_n_symgs_mv_avx512_high_opt, symgs_mv_on_graph)
