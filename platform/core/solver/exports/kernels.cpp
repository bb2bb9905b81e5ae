/*
 * Turns flat argument lists, with their positions counted from 1 and flags passed as integers,
 * into the solver's own panels, rules, solve objects and process shares, and leaves the numerical
 * work to the routines those belong to. An update is first gathered in a small struct, whether its
 * blocks have one size or many, and then run by one path. Factorizations of symmetric diagonal
 * blocks share one frame that supplies the workspace, reports missing memory and writes the pivot
 * counts. The solve steps must run in the order forward, divide, backward, with the pivots of the
 * factorization. The list included at the end exports the instances.
 */
#include "platform/core/solver/exports/kernels.hpp"

#include <atomic>

#include "platform/core/solver/analysis/process_shares.hpp"
#include "platform/core/solver/analysis/sorting.hpp"
#include "platform/core/solver/supernode/bunch_kaufman.hpp"
#include "platform/core/solver/supernode/update.hpp"
#include "threading/exported_function.hpp"

namespace nuq::solver::entry {

template <class T, class I>
void factor_block(const void*, const void*, int64_t, int64_t, int64_t width, int64_t height, T* l, T* u, T* work,
                  I* column_pivots, I* pivots, I* replaced, I* negative, I* positive, I pivoting, I factor_kind, I unsymmetric,
                  I conj_sign, I* failed, I, T*, T*, real_of<T> smallest_pivot) {
  panel<T, I> p;
  p.values = l;
  p.u_values = u;
  p.height = height;
  p.width = width;
  p.pivots = pivots;
  p.column_pivots = column_pivots;
  pivot_counts counts;
  const factor_rules rules(unsymmetric == 1, static_cast<int>(factor_kind), conj_sign, pivoting);
  *failed = static_cast<I>(factor_panel(p, rules, smallest_pivot, counts, work));
  // The counts cover this panel alone until here, and they are added even if factor_panel has
  // reported a failed column.
  counts.add_to(replaced, negative, positive);
}

namespace {

// An update as its caller describes it: by column starts of the whole factor, and addresses behind which parts of it stand.
template <class T, class I>
struct described_update {
  I count;  // of the source's rows, in blocks
  // Columns count from 1 and the ends lie one behind the last: a source from column 5 with 3
  // columns has source_end 8.
  I source_first, source_end, target_first, target_end;
  // The entries count from 1 too, and column c has its start at index c - 1.
  const position *column_start, *u_column_start;
  const I* rows;
  const T *u, *all_l;
  T *target_l, *target_u;
  const I* pivots;
  blocks shape;
  // Null as long as all blocks have one size. update_varying_block sets the three together, and
  // value_start alone decides which way the sizes are worked out.
  const position *value_start = nullptr, *source_offset = nullptr, *target_offset = nullptr;

  void run(const factor_rules& rules, const position* map, position* places, T* work) const {
    panel<T, I> target = describe(target_first, target_end, target_offset),
                source = describe(source_first, source_end, source_offset);
    target.values = target_l;
    target.u_values = target_u;
    // One formula serves both kinds of blocks. With one size the start counts blocks, so start 11
    // and size 3 lead to (11 - 1) * 9 = 90 numbers. With many sizes value_start already counts
    // numbers, and shape.size is 1.
    const position* start = value_start != nullptr ? value_start : column_start;
    source.values = const_cast<T*>(all_l) + (start[source_first - 1] - 1) * shape.size * shape.size;
    // The caller's list begins at the first row inside the target, but a panel needs all its rows.
    // With 10 rows, of which 4 are left to count, the list goes back by 6.
    source.rows = rows - (source.row_count - count);
    source.pivots = const_cast<I*>(pivots);
    if (rules.unsymmetric) {  // `u` is as far behind its column's beginning as blocks of one size would have it
      const position rows_of_u = u_column_start[source_first] - u_column_start[source_first - 1];
      // The same step back for U: with 7 rows, count 4 and size 2 it is 6 numbers. Where sizes
      // vary, shape.size is 1 and the step is one number for each row of blocks, whatever its true
      // size.
      source.u_values = const_cast<T*>(u) - (rows_of_u - count) * shape.size;
    }
    update_panel(target, source, count, rules, shape, map, places, work);
  }

 private:
  // Describes the columns from `first` up to, but without, `end`. The value pointers, rows and
  // pivots aren't set here; run adds those that differ between source and target.
  panel<T, I> describe(I first, I end, const position* offset) const {
    panel<T, I> p;
    p.first_column = first;
    p.column_count = end - first;
    // The first column stands for the whole panel: starts 21 and 29 give 8 rows of blocks.
    p.row_count = static_cast<I>(column_start[first] - column_start[first - 1]);
    p.width = shape.before(end) - shape.before(first);
    // The numbers in the first block column, divided by its width, give the height: 60 numbers and
    // width 3 make 20. Blocks of one size need no such table: 8 rows of size 3 make 24.
    p.height =
        value_start != nullptr ? (value_start[first] - value_start[first - 1]) / shape.in(first) : p.row_count * shape.size;
    p.row_offset = offset;
    return p;
  }
};

}  // namespace

template <class T, class I>
void update_varying_block(const void*, const void*, int64_t, int64_t, I, int64_t count, int64_t source_columns,
                          int64_t target_first, int64_t target_last, int64_t source_first, const int64_t* column_start,
                          const int64_t* u_column_start, const I* rows, const int64_t* map, int64_t* places, const T*,
                          const T* all_l, T* target_l, T*, T* work, I, const I* pivots, I pivoting, I factor_kind,
                          I unsymmetric, const T* u, T* target_u, T*, I conj_sign, I*, I block_size, I, I,
                          const int64_t* value_start, const int64_t* source_offset, const int64_t* scalar_start,
                          const I* column_supernode, const int64_t* row_start, const I*, I, const int64_t* target_offset) {
  // The values go to the fields by position, so their order must follow the declaration. The last
  // three fields aren't listed and stay null.
  described_update<T, I> update{static_cast<I>(count),
                                static_cast<I>(source_first),
                                static_cast<I>(source_first + source_columns),
                                static_cast<I>(target_first),
                                static_cast<I>(target_last + 1),
                                column_start,
                                u_column_start,
                                rows,
                                u,
                                all_l,
                                target_l,
                                target_u,
                                pivots,
                                {block_size, scalar_start}};
  if (value_start != nullptr) {
    // From a column to the place, from 0, where its supernode's list begins. If column 7 lies in
    // supernode 3 and row_start[2] is 41, the answer is 40.
    const auto list_of = [&](int64_t column) { return row_start[column_supernode[column - 1] - 1] - 1; };
    // The sizes now come from scalar_start. Any other value here would multiply offsets in run
    // that already count numbers.
    update.shape.size = 1;
    update.value_start = value_start;
    update.source_offset = source_offset + list_of(source_first);
    update.target_offset = target_offset + list_of(target_first);
  }
  update.run({unsymmetric == 1, static_cast<int>(factor_kind), conj_sign, pivoting}, map, places, work);
}

template <class T, class I>
void update_block(const void* barrier, const void* unused, int64_t team_size, int64_t team_thread, I half_length, int64_t count,
                  int64_t source_columns, int64_t target_first, int64_t target_last, int64_t source_first,
                  const int64_t* column_start, const int64_t* u_column_start, const I* rows, const int64_t* map,
                  int64_t* places, const T* l, const T* all_l, T* target_l, T* all_target_l, T* work, I length, const I* pivots,
                  I pivoting, I factor_kind, I unsymmetric, const T* u, T* target_u, T* all_target_u, I conj_sign, I* error,
                  I block_size, I update_case, I inside) {
  // The null value_start selects the path for blocks of one size, so none of the other tables
  // after it is read.
  update_varying_block<T, I>(barrier, unused, team_size, team_thread, half_length, count, source_columns, target_first,
                             target_last, source_first, column_start, u_column_start, rows, map, places, l, all_l, target_l,
                             all_target_l, work, length, pivots, pivoting, factor_kind, unsymmetric, u, target_u, all_target_u,
                             conj_sign, error, block_size, update_case, inside, nullptr, nullptr, nullptr, nullptr, nullptr,
                             nullptr, 0, nullptr);
}

namespace {

// `factor` gets the prepared block and decides which factorization runs and in what layout the
// result stays.
template <class T, class I, class Factor>
void factor_symmetric(const I* n, T* a, const I* lda, bool hermitian, I* pivots, I* replaced, I* negative, I* positive,
                      real_of<T> smallest_pivot, I* info, Factor&& factor) {
  const work_array<T> work = make_work<T>(2 * std::int64_t{*n});
  *info = work ? status::done : status::out_of_memory;
  // Without memory the matrix, the pivots and the counts stay as the caller left them; info alone
  // tells.
  if (!work) return;
  pivot_counts counts;
  symmetric_block<T, I> block(*n, a, *lda, hermitian, smallest_pivot, pivots, counts, work.get());
  factor(block);
  counts.write_to(replaced, negative, positive);
}

// The caller has filled both triangles, with or without the conjugate.
template <class T>
bool is_hermitian(index_t n, const T* a, index_t lda) {
  // Real numbers have no conjugate, so a real block always counts as symmetric.
  if constexpr (is_complex<T>) {
    for (index_t j = 0; j < n; ++j) {
      for (index_t i = j + 1; i < n; ++i) {
        // An exact comparison will do, since one triangle mirrors the other. 1+2i on both sides is
        // symmetric; 1+2i against 1-2i makes the block Hermitian. A block whose entries off the
        // diagonal are all real answers false.
        if (a[j * lda + i] != a[i * lda + j]) return true;
      }
    }
  }
  return false;
}

// But for what rounding has left of the diagonal of a Hermitian block.
template <class T>
bool is_real(index_t n, const T* a, index_t lda, real_of<T> rounding) {
  for (index_t j = 0; j < n; ++j) {
    for (index_t i = 0; i < n; ++i) {
      // Put as a negation so that a NaN, for which every comparison fails, makes the block not
      // real.
      if (!(std::abs(std::imag(a[j * lda + i])) <= rounding)) return false;
    }
  }
  return true;
}

}  // namespace

template <class T, class I>
void factor_bunch_kaufman(const char*, const I* n, T* a, const I* lda, I* pivots, I* replaced, I* negative, I* positive,
                          const real_of<T>* smallest_pivot, I* info, int) {
  factor_symmetric(n, a, lda, false, pivots, replaced, negative, positive, *smallest_pivot, info, [](auto& block) {
    // Factor first, then change the layout. factor_from_diagonal leaves the second step out,
    // because its result keeps D times the transposed L above the diagonal.
    block.factor_bunch_kaufman();
    block.as_lapack();
  });
}

template <class T, class I>
void factor_bunch_kaufman_hermitian(const char*, const I* n, T* a, const I* lda, I* pivots, I* replaced, I* negative,
                                    I* positive, const real_of<T>* smallest_pivot, I* info, int) {
  factor_symmetric(n, a, lda, true, pivots, replaced, negative, positive, *smallest_pivot, info, [](auto& block) {
    block.factor_bunch_kaufman();
    block.as_lapack();
  });
}

template <class T, class I>
void factor_from_diagonal(const I*, const I* n, T* a, const I* lda, I* pivots, I* replaced, I* negative, I* positive,
                          const real_of<T>* smallest_pivot, const T*, const I*, I* info) {
  // Both tests must come before the factorization, which overwrites the block. The smallest pivot
  // also serves as the bound up to which an imaginary part passes for rounding.
  const bool hermitian = is_hermitian(*n, a, *lda);
  // A real block is both, and its pivots have signs.
  const bool has_signs = is_complex<T> && !hermitian && is_real(*n, a, *lda, *smallest_pivot);
  factor_symmetric(n, a, lda, hermitian, pivots, replaced, negative, positive, *smallest_pivot, info,
                   [](auto& block) { block.factor_diagonal(); });
  // After a failure the diagonal doesn't hold D, so there are no signs to count.
  if (!has_signs || *info != status::done) return;
  pivot_counts signs;
  // D stands on the diagonal now, in steps of lda + 1: with lda 5, pivot 2 is at index 12.
  for (index_t k = 0; k < *n; ++k) signs.add_sign(std::real(a[k * (*lda + 1)]));
  // Adds to what factor_symmetric has just written, so the order of the two matters.
  signs.add_to(replaced, negative, positive);
}

namespace {

// Where the row or column that pivot k ended in stood before all exchanges.
template <class I>
index_t place_before(index_t k, const I* exchanges, index_t n) {
  // Follows the place back through the exchanges, last first. Those after pivot k's own can't move
  // it any more, hence the limit k + 2, and n for the last pivot. If step 0 exchanged 0 with 2 and
  // step 1 exchanged 1 with 3, pivot 1 goes from 1 to 3, stays there, and so came from place 3.
  index_t place = k;
  each_exchange(false, true, std::min(k + 2, n), exchanges, [&](index_t i, index_t other) {
    if (place == i || place == other) place = place == i ? other : i;
  });
  return place;
}

}  // namespace

template <class T, class I>
void factor_with_all_exchanges(const I* n, T* a, const I* lda, I* rows, I* columns, I* replaced,
                               const real_of<T>* smallest_pivot, T* pivots, const T* block, const I* keeps_pivots, I* info) {
  pivot_counts counts;
  factor_lu_completely<T, I>(*n, a, *lda, rows, columns, *smallest_pivot, counts);
  if (*keeps_pivots == 1) {
    // Possible only now that the exchanges are known. For n = 3, a pivot from column 2 and row 0
    // is read at index 2 * 3 + 0 = 6.
    for (index_t k = 0; k < *n; ++k) pivots[k] = block[place_before(k, columns, *n) * *n + place_before(k, rows, *n)];
  }
  // Relaxed order is enough: threads need the right sum, and no other data depends on when it is
  // seen.
  std::atomic_ref(*replaced).fetch_add(static_cast<I>(counts.replaced), std::memory_order_relaxed);
  *info = status::done;
}

template <class T, class I>
void forward(const char*, const I* n, const I* columns, const T* a, const I* lda, const I* pivots, T* x, const I* ldx, I*,
             int) {
  // The Hermitian case uses this step as well, since L itself is applied without a conjugate.
  bunch_kaufman_solve<T, I>(*n, a, *lda, pivots, false).forward(*columns, x, *ldx);
}

template <class T, class I>
void divide_block(const bunch_kaufman_solve<T, I>& block, index_t n, index_t lda, index_t columns, T* x, index_t ldx) {
  // A leading dimension below n can't belong to a whole block, so D has come alone. With n = 1 the
  // two can't be told apart, and needn't be: the only diagonal number comes first in both.
  lda < n ? block.divide_by_pairs(columns, x, ldx) : block.divide(columns, x, ldx);
}
template <class T, class I>
void divide(const char*, const I* n, const I* columns, const T* a, const I* lda, const I* pivots, T* x, const I* ldx, I*, int) {
  divide_block<T, I>({*n, a, *lda, pivots, false}, *n, *lda, *columns, x, *ldx);
}
template <class T, class I>
void divide_hermitian(const char*, const I* n, const I* columns, const T* a, const I* lda, const I* pivots, T* x, const I* ldx,
                      I*, int) {
  divide_block<T, I>({*n, a, *lda, pivots, true}, *n, *lda, *columns, x, *ldx);
}

template <class T, class I>
void forward_and_divide(const char* uplo, const I* n, const I* columns, const T* a, const I* lda, const I* pivots, T* x,
                        const I* ldx, I* unused, int length) {
  // L has to be dealt with before D; the caller still has to run the backward step.
  forward(uplo, n, columns, a, lda, pivots, x, ldx, unused, length);
  divide(uplo, n, columns, a, lda, pivots, x, ldx, unused, length);
}
template <class T, class I>
void forward_and_divide_hermitian(const char* uplo, const I* n, const I* columns, const T* a, const I* lda, const I* pivots,
                                  T* x, const I* ldx, I* unused, int length) {
  forward(uplo, n, columns, a, lda, pivots, x, ldx, unused, length);
  divide_hermitian(uplo, n, columns, a, lda, pivots, x, ldx, unused, length);
}

template <class T, class I>
void backward(const char*, const I* n, const I* columns, const T* a, const I* lda, const I* pivots, T* x, const I* ldx, I*,
              int) {
  bunch_kaufman_solve<T, I>(*n, a, *lda, pivots, false).backward(*columns, x, *ldx);
}
template <class T, class I>
void backward_hermitian(const char*, const I* n, const I* columns, const T* a, const I* lda, const I* pivots, T* x,
                        const I* ldx, I*, int) {
  // The flag matters here: a Hermitian block needs L transposed with its conjugate.
  bunch_kaufman_solve<T, I>(*n, a, *lda, pivots, true).backward(*columns, x, *ldx);
}

template <class T, class I>
void undo_exchanges(const I* columns, const I* n, T* x, const I* ldx, const I* pivots) {
  // Later exchanges worked on rows that earlier ones had moved, so undoing them has to start from
  // the last.
  exchange_rows(false, true, *n, pivots, *columns, x, *ldx);
}
template <class T, class I>
void exchange_block_columns(const I* rows, const I* n, T* a, const I* lda, const I* pivots) {
  exchange_columns(false, *rows, *n, a, *lda, pivots);
}
template <class T, class I>
void exchange_between_steps(const I* pivoting, const I* ran_before, const I* runs_after, const I* count, const I* first_column,
                            const I* pivots, T* x) {
  // If both steps run, the vectors can stay exchanged between them; if neither does, there is
  // nothing to convert. What remains is one direction or the other, which ran_before decides
  // below.
  if ((*ran_before != 0) == (*runs_after != 0)) return;
  exchange_all(*pivoting == 0, *ran_before != 0, *count, first_column, blocks{}, pivots, 1, x, 0);
}

template <class T, class I>
void print_percentage(const std::int32_t* mode, const std::int32_t* percentage) {
  if (*mode < 0) {
    nuq_serv_printf_s("Factorization of the matrix\n");
  } else {
    nuq_serv_printf_s("%3d %% done\n", *percentage);
  }
}

template <class, class I>
void place_rows(const I* count, const I* rows, int64_t* map) {
  // Rows 4 and 9 set map[3] to 1 and map[8] to 2. Entries of rows outside the list keep their old
  // values, and of a row listed twice the later place stays.
  for (I i = 0; i < *count; ++i) map[rows[i] - 1] = i + 1;
}
template <class, class I>
void place_rows_backwards(int64_t count, const I* rows, int64_t* map) {
  map_rows(count, rows, map);
}
template <class, class I>
void sort_both(const I* count, I* keys, I* others, I*, I*) {
  sort_with(*count, keys, others);
}

template <class, class I>
I find_group_range(I* first, I* last, const I* tree, const I* start, const I* leaves, const I* level, const I*) {
  // Checked before the tree is touched; on a wrong argument `first` and `last` aren't written.
  // Four leaves have three levels, so levels 0 to 2 and starts 0 to 3 pass.
  if (*level < 0 || *level >= tree_levels(*leaves) || *start < 0 || *start >= *leaves) return status::invalid;
  const supernode_range<I> range = range_of_group<I>({tree, *leaves}, *start, *level);
  *first = range.first;
  *last = range.last;
  return status::done;
}

template <class, class I>
void share_out_panels(const I*, const I* leaves_but_one, const I*, const I* processes, I* shares, const I*, const I* levels,
                      const I*, I* status, const int64_t*, const I* first_column, const I* tree, const I*, I* ranks, const I*,
                      const I*, const void*, const void*, const I*, const I*, const I*) {
  const I leaves = *leaves_but_one + 1;
  // The leaves must be a power of two that fits the caller's number of levels: 8 leaves need 4,
  // while 6 are refused. The test for less than one comes first, so that no level is worked out
  // for an empty tree.
  if (leaves < 1 || I{1} << (tree_levels(leaves) - 1) != leaves || *levels != tree_levels(leaves) || *processes < 1) {
    *status = status::invalid;
    // Nothing has been shared out at this point. On success `status` isn't written at all, so it
    // keeps what the caller put there.
    return;
  }
  process_shares<I>{*processes, leaves, shares, ranks}.share_out({tree, leaves}, first_column);
}
// Two processes with many threads need no other shares than the rest: each has its own half of the tree.
template <class, class I>
void revise_shares(const std::int32_t*, const I*, I*, const I*) {}

template <class, class I>
int64_t find_owner(const I* panel, const I* shares, const std::int32_t* processes, I* level, const I* last_level,
                   const I* levels) {
  // The reverse of the check in share_out_panels: 4 levels mean 8 leaves.
  const I leaves = I{1} << (*levels - 1);
  return process_shares<I>{static_cast<I>(*processes), leaves, const_cast<I*>(shares)}.owner(*panel, *level, *last_level);
}

template <class, class I>
I power(I base, I exponent) {
  // An exponent of 0 or less leaves the 1. The loop multiplies once per unit of the exponent, so 3
  // and 4 give 81 after four rounds; the result must fit in I.
  I result = 1;
  for (; exponent > 0; --exponent) result *= base;
  return result;
}

}  // namespace nuq::solver::entry

// kernels.hpp reads the same list with another K to declare the names, so a new row there both
// declares and exports a function. Its template must be defined above this point.
#define K(name, function, T, I) NUQ_EXPORT_AS(name, nuq::solver::entry::function<T, I>)
#include "platform/core/solver/exports/kernels.def"
#undef K
