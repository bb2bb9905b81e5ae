#pragma once

#include <nuq/direct_solver.h>

#include <atomic>
#include <cstdint>

#include "blas/scalar.hpp"
#include "platform/core/solver/array.hpp"
#include "platform/core/solver/row_graph.hpp"

// What the phases of the direct solver hand to each other. Conventions that hold for all of them:
//
// - Stored numbers (columns, rows, supernodes, positions) count from 1; only the starts of update lists count from 0.
//   Positions in values and row lists have 64 bits in every build.
// - A panel holds the columns of one supernode: dense, column-major, its row count the leading dimension, its own columns
//   first, then the rows below them in increasing order. Positive definite factors have L with its diagonal; LU has unit L
//   and U in the same diagonal block. U to the right of that block lies transposed in the U values: one run for each column
//   of the panel, as long as there are rows below.
// - Pivoting never leaves a panel's diagonal block, and pivot entries are local: 1 to the panel's width.
//   Bunch-Kaufman: block, D and entries as LAPACK's sytrf and hetrf leave them for "L".
//   Diagonal pivoting: rows and columns are exchanged as laswp does, entries 1 to width - 1; D stands on the diagonal, D times
//   the transposed L above it.
//   LU: the rows' exchanges in the first array, the columns' in the second, each the identity where nobody exchanges.
// - Rows and columns of a matrix in blocks count blocks everywhere; pivots, right-hand sides and scale factors count scalars.
// - A scaled matrix has row r times s(n + r) and column j times s(j); a symmetric one uses s(1) to s(n) for both.
//   `second_permutation` names the row that stands at each place before `permutation` is applied.
namespace nuq::solver {

using position = std::int64_t;

enum class matrix_kind : int {
  real_positive = NUQ_PDS_REAL_POSITIVE,
  real_indefinite = NUQ_PDS_REAL_INDEFINITE,
  hermitian_positive = NUQ_PDS_HERMITIAN_POSITIVE,
  hermitian_indefinite = NUQ_PDS_HERMITIAN_INDEFINITE,
  complex_symmetric = NUQ_PDS_COMPLEX_SYMMETRIC,
  real_unsymmetric = NUQ_PDS_REAL_UNSYMMETRIC,
  complex_unsymmetric = NUQ_PDS_COMPLEX_UNSYMMETRIC,
};
constexpr bool is_unsymmetric(matrix_kind kind) { return static_cast<int>(kind) > 10; }
constexpr bool is_positive(matrix_kind kind) {
  return kind == matrix_kind::real_positive || kind == matrix_kind::hermitian_positive;
}
constexpr bool is_complex_kind(matrix_kind kind) {
  using enum matrix_kind;
  return kind == hermitian_positive || kind == hermitian_indefinite || kind == complex_symmetric || kind == complex_unsymmetric;
}
constexpr bool is_known(matrix_kind kind) {
  return is_complex_kind(kind) || is_positive(kind) || kind == matrix_kind::real_indefinite ||
         kind == matrix_kind::real_unsymmetric;
}
// How the kernels tell the factors apart: this number, whether U is stored, and the sign of mirrored imaginary parts.
inline constexpr int cholesky_factor = 0, other_factor = 2;
constexpr int factor_kind(matrix_kind kind) { return is_positive(kind) ? cholesky_factor : other_factor; }
constexpr int conj_sign(matrix_kind kind) {
  return kind == matrix_kind::hermitian_positive || kind == matrix_kind::hermitian_indefinite ? -1 : 1;
}

// Pivoting of indefinite factors, as the kernels and solves take it: any number but 0 is diagonal pivoting. Of an unsymmetric
// matrix, diagonal pivoting exchanges the rows of a block, and the other one its columns too.
namespace pivoting {
enum : int { bunch_kaufman = 0, complete = 0, diagonal = 1 };
// From the caller's parameter, which counts the other way round.
constexpr int from_parameter(std::int64_t value) { return value == 0 || value == 2 ? diagonal : bunch_kaufman; }
}  // namespace pivoting

namespace phase {
enum : int {
  analyse = NUQ_PDS_ANALYSE,
  analyse_and_factor = NUQ_PDS_ANALYSE_AND_FACTOR,
  all = NUQ_PDS_ALL,
  factor = NUQ_PDS_FACTOR,
  factor_and_solve = NUQ_PDS_FACTOR_AND_SOLVE,
  solve = NUQ_PDS_SOLVE,
  forward = NUQ_PDS_SOLVE_FORWARD,
  diagonal = NUQ_PDS_SOLVE_DIAGONAL,
  backward = NUQ_PDS_SOLVE_BACKWARD,
  release = NUQ_PDS_RELEASE,
};
}

// Steps of one solve.
namespace step {
enum : int { all = 0, forward = 1, diagonal = 2, backward = 3, none = 4 };
}

// Positive: the column at which a positive definite factorisation failed.
namespace status {
enum : int {
  done = NUQ_PDS_DONE,
  invalid = NUQ_PDS_INVALID,
  out_of_memory = NUQ_PDS_NO_MEMORY,
  not_positive = NUQ_PDS_NOT_POSITIVE,
  stopped = NUQ_PDS_STOPPED,
  disk_failed = NUQ_PDS_DISK_FAILED,
};
}

// The caller's parameters, counted from 0; the public header says what their values mean. Those without a name here are
// accepted with every value.
namespace parameter {
enum : int {
  are_set = NUQ_PDS_ARE_SET,
  factored_once = 1,  // -1, as our own callers say it: the best order is the one that is found first
  solution_replaces_rhs = NUQ_PDS_SOLUTION_REPLACES_B,
  refinement_done = NUQ_PDS_REFINEMENT_DONE,
  refinement_allowed = NUQ_PDS_REFINEMENT_ALLOWED,
  pivot_digits = NUQ_PDS_PIVOT_DIGITS,
  transposed = NUQ_PDS_TRANSPOSED,
  scaling = NUQ_PDS_SCALING,
  replaced_pivots = NUQ_PDS_REPLACED_PIVOTS,
  pivoting_kind = NUQ_PDS_PIVOTING,
  positive_eigenvalues = NUQ_PDS_POSITIVE_EIGENVALUES,
  negative_eigenvalues = NUQ_PDS_NEGATIVE_EIGENVALUES,
  check_values = NUQ_PDS_CHECK_VALUES,
  single_precision = NUQ_PDS_SINGLE_PRECISION,
  partial_solve = NUQ_PDS_PARTIAL_SOLVE,
  zero_based = NUQ_PDS_ZERO_BASED,
  schur_complement = NUQ_PDS_SCHUR_COMPLEMENT,
  row_similarity = 36,  // minus the percentage of neighbours that rows of one block share
  changed_rows = NUQ_PDS_CHANGED_ROWS,
  spread = NUQ_PDS_SPREAD,
  inverted_blocks = NUQ_PDS_INVERTED_BLOCKS,
  out_of_core = NUQ_PDS_OUT_OF_CORE,
  count = 64,
};
}

// How many scalars stand behind a row or column of the matrix.
struct blocks {
  std::int64_t size = 1;
  const position* start = nullptr;  // where blocks differ in size: the first scalar of each, and one past the last

  bool scalar() const { return size == 1 && start == nullptr; }
  std::int64_t before(std::int64_t block) const { return start != nullptr ? start[block - 1] - 1 : (block - 1) * size; }
  std::int64_t in(std::int64_t block) const { return start != nullptr ? start[block] - start[block - 1] : size; }
};

// The structure of a factor, seen through the arrays that make it up.
template <class I>
struct supernodes {
  I count = 0;
  const I* first_column = nullptr;           // count + 1
  const position* row_start = nullptr;       // count + 1: where the supernode's row list starts
  const I* rows = nullptr;                   // its own columns, then the rows below
  const position* column_start = nullptr;    // order + 1, in blocks: where a column's values start
  const position* u_column_start = nullptr;  // order + 1, the same in the U values

  // In blocks, its own columns included. Not every caller's `row_start` says where the last list ends, so the columns tell.
  I rows_of(I panel) const {
    const I first = first_column[panel - 1];
    return static_cast<I>(column_start[first] - column_start[first - 1]);
  }
};

// Values of blocks that differ in size lie elsewhere than `column_start` says.
struct block_places {
  const position* value_start = nullptr;   // order + 1: where a block column's values start
  const position* row_offset = nullptr;    // for each entry of the row lists: scalar rows above it in the panel
  const position* entry_offset = nullptr;  // for each block of the matrix: where its values start, counted from 0
};

class panels_on_disk;

template <class T, class I>
struct factor : supernodes<I> {
  T* values = nullptr;
  T* u_values = nullptr;
  I* pivots = nullptr;         // one for each scalar column
  I* column_pivots = nullptr;  // the same; only LU has them
  blocks shape;
  block_places places;
  panels_on_disk* on_disk = nullptr;  // has the values, if any: then whoever uses a panel has to hold it
};

// Which supernodes update each one. Sources increase; each comes with the number of its last rows, from the first that is a
// column of the target on.
template <class I>
struct update_lists {
  const position* start = nullptr;  // count + 1, counted from 0
  const I* source = nullptr;
  const I* rows = nullptr;
  const I* has_any = nullptr;  // for each supernode, 0: its list doesn't count; null: all do

  position begin(I s) const { return has_any != nullptr && has_any[s - 1] == 0 ? start[s] : start[s - 1]; }
};

// Where each entry of the matrix goes, by column of the factor: first all entries of L, then those of U, which stand by row.
// A negative target is a mirrored entry of a symmetric matrix: its value stands in the row of the column's own node.
template <class I>
struct value_map {
  const I* column_start = nullptr;  // order + 1
  const position* target = nullptr;
  const I* source = nullptr;       // L and U
  const I* scale_index = nullptr;  // L and U: the matrix row whose scale factor counts
  const I* u_column_start = nullptr;
  const position* u_target = nullptr;
  const I* entry_column = nullptr;  // for each entry of the matrix its column, whose scale factor counts too
  const I* u_source = nullptr;      // null: U's entries follow those of L, here and among the scale indices
  const I* u_scale_index = nullptr;
};

// The dissection: (first, last) pairs of supernodes, for N leaf domains, a power of two. Pairs 0 to N - 1 are the leaves from
// left to right, pair N all separators, N + 1 to 2N - 1 each of them in pre-order. An empty range has its last below its first.
// Behind them, at `by_thread`, stand the pairs of each thread's way from leaf to root. Threads count their leaves from the
// right.
template <class I>
struct tree_table {
  static constexpr int by_thread = 16383;
  static constexpr int most_leaves = 2048;

  const I* pairs = nullptr;
  I leaves = 1;

  I first(std::int64_t pair) const { return pairs[2 * pair]; }
  I last(std::int64_t pair) const { return pairs[2 * pair + 1]; }
};

// What a factorisation leaves: the values, and what it counted.
template <class I>
struct factor_set {
  value_array scaling;  // as in the record, for the values of this matrix; none: those of the record count
  value_array values, u_values;
  array<I> pivots, column_pivots;
  bool complete = false;
  bool has_overflown = false;         // its numbers have left their range: only the matrix may tell solutions
  int pivoting = pivoting::diagonal;  // of this factor: a solve has to go by it, whatever the caller's parameters say then
  std::int64_t replaced_pivots = 0, small_pivots = 0, negative = 0, positive = 0;

  // Leaves the scaling, which the next factorisation has already.
  void release_values() {
    value_array next = std::move(scaling);
    *this = {};
    scaling = std::move(next);
  }
};

// Everything that the solver knows of one matrix. The analysis fills it, all factorisations and solves read it. What only one
// of them needs stands in a struct of its own.
template <class I>
struct solver_record {
  solver_record() = default;
  solver_record(const solver_record&) = delete;  // arrays know where their memory is counted
  solver_record& operator=(const solver_record&) = delete;

  memory_use memory;  // first: the arrays below count in it until they are gone

  matrix_kind kind = matrix_kind::real_positive;
  I order = 0;                    // in blocks
  std::int64_t scalar_order = 0;  // in scalars
  std::int64_t entries = 0;       // of the matrix, in blocks
  std::int64_t last_rows = 0;     // that come last as they stand in the matrix, in panels of their own
  I parameters[parameter::count] = {};
  // Of the latest call, for functions of several right-hand sides that don't take their number. Several threads may solve.
  std::atomic<std::int64_t> rhs_count = 1;

  array<I> permutation;  // the matrix row at each place of the factor, and the reverse
  array<I> inverse_permutation;
  array<I> second_permutation;  // a matrix that is scaled has it too, if only as the identity
  value_array scaling;          // real, one for each scalar; two for unsymmetric matrices. Of the values that it knew
  bool lacks_pivots = false;    // whatever their order, those values make a singular matrix

  I supernode_count = 0;
  array<I> first_column;
  array<position> row_start;
  array<I> rows;
  array<position> column_start;
  array<position> u_column_start;
  array<I> column_supernode;
  array<I> parent;              // of each supernode; 0 for a root
  array<I> order_of_work;       // supernodes with children before parents
  std::int64_t total_work = 0;  // rows times columns of all panels
  std::int64_t value_count = 0, u_value_count = 0;
  std::int64_t work_length = 0;  // blocks of buffer that a thread's updates need

  array<position> update_start;
  array<I> update_source;
  array<I> update_rows;
  array<I> has_updates;

  array<I> map_column_start;
  array<position> map_target;
  array<I> map_source;
  array<I> map_scale_index;
  array<I> u_map_column_start;
  array<position> u_map_target;
  array<I> entry_column;

  array<I> tree;  // see tree_table
  I part_count = 1;

  std::int64_t block_size = 1;
  array<position> block_start;  // all four: only where blocks differ in size
  array<position> block_value_start;
  array<position> block_row_offset;
  array<position> block_entry_offset;

  factor_set<I> factored;

  row_graph<I> rows_to_order;  // while the parallel analysis looks for an order

  blocks shape() const { return {block_size, block_start.data()}; }
  // The first panel of the rows that come last; one past all where there are none.
  I first_last_panel() const {
    const std::int64_t rows_before = scalar_order - last_rows;
    I panel = supernode_count + 1;
    while (panel > 1 && shape().before(first_column[panel - 2]) >= rows_before) --panel;
    return panel;
  }
  supernodes<I> structure() const {
    return {supernode_count, first_column.data(), row_start.data(), rows.data(), column_start.data(), u_column_start.data()};
  }
  update_lists<I> updates() const {
    return {update_start.data(), update_source.data(), update_rows.data(), has_updates.data()};
  }
  value_map<I> map() const {
    return {map_column_start.data(),   map_target.data(),   map_source.data(),  map_scale_index.data(),
            u_map_column_start.data(), u_map_target.data(), entry_column.data()};
  }
  tree_table<I> dissection() const { return {tree.data(), part_count}; }
  // Null: the factor's matrix is as it was.
  template <class R>
  const R* scaling_of(const factor_set<I>& set) const {
    return (set.scaling ? set.scaling : scaling).template values<R>();
  }
  template <class T>
  solver::factor<T, I> factor(const factor_set<I>& set) const {
    return {structure(),
            set.values.template values<T>(),
            set.u_values.template values<T>(),
            set.pivots.data(),
            set.column_pivots.data(),
            shape(),
            {block_value_start.data(), block_row_offset.data(), block_entry_offset.data()}};
  }
};

}  // namespace nuq::solver
