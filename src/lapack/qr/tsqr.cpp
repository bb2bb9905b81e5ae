/*
 * Computes the QR factorization of a tall matrix by blocks of rows and multiplies a matrix by its
 * Q or Q^H from either side. plan_tree chooses the cut, getsqr records it at the head of T, and
 * gemtsqr rebuilds the same row_tree from there, so A and T have to reach it as getsqr left them.
 * The blocks don't depend on each other and are dealt out to the threads in turn, while the stack
 * of their triangles is handled outside the parallel region. Whether the stack or the blocks come
 * first in a product depends on side and trans.
 */
#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/region.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/common/workspace.hpp"
#include "lapack/drivers.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/paying_threads.hpp"
#include "threading/processor.hpp"

// QR factorization of tall and narrow matrices, and products with its Q.
//
// The rows are cut into blocks, one for each thread. A thread factors the first panel of its block and then again and again the
// triangle that it has got on top of the next few rows: all of that fits into its cache. In the end the triangles of all blocks
// are stacked and factored, which gives R. So Q is the product of a block diagonal matrix with the small Q of the stack.
namespace nuq {
namespace {

constexpr index_t highest_panel = 10000;

// What is where. The array T begins with its length, the kind of factorization and the last three of these numbers; then come
// the scalars of the stack's reflectors and, block by block, those of its panels.
struct row_tree {
  // plan_tree keeps panel_height above n, so that every step takes in at least one new row and the
  // divisions by rows_a_step() are defined. It also keeps blocks at 1 or more and, if m >= n,
  // gives each block enough rows for a full n x n triangle.
  index_t m, n, panel_height, blocks;

  static constexpr index_t header = 5, kind = 2;
  index_t rows_a_step() const { return panel_height - n; }
  // An upper bound that is the same for all blocks, so that a block's place in T follows from its
  // number alone. With m = 1000, n = 10, panel_height = 60 and 3 blocks, a step takes 50 rows and
  // this gives (333 + 50) / 50 * 10 = 70 scalars, enough for the 7 panels of a block of 334 rows.
  index_t scalars_a_block() const { return (m / blocks + rows_a_step()) / rows_a_step() * n; }
  index_t t_length() const { return header + n + blocks * scalars_a_block(); }
  // With the numbers above, panel 2 of block 1 has its scalars at 5 + 10 + 70 + 20 = 105.
  index_t scalars(index_t block, index_t panel) const { return header + n + block * scalars_a_block() + panel * n; }

  range block(index_t i) const { return split::balanced(m, blocks, i); }
  // Panel 0 may take panel_height rows, later ones n fewer because the triangle lies on top of
  // them. In a block of 334 rows with panel_height 60 and n = 10, panel 0 has 60 rows, panels 1 to
  // 5 have 50 each, and panel 6 starts 310 rows into the block and gets the last 24.
  range panel(index_t i, index_t number) const {
    const range rows = block(i);
    const index_t first = std::min(panel_height, rows.length);
    if (number == 0) return {rows.start, first};
    const index_t before = first + (number - 1) * rows_a_step();
    return {rows.start + before, std::min(rows_a_step(), rows.length - before)};
  }
  // A block no higher than panel_height is a single panel, and no panel counted here is empty.
  index_t panels(index_t i) const {
    const index_t length = block(i).length, behind_first = length - std::min(panel_height, length);
    return 1 + quotient_up(behind_first, rows_a_step());
  }
};

// Only getsqr asks for a plan. A product must not plan anew, since another number of threads could
// give another cut.
template <class T>
row_tree plan_tree(index_t m, index_t n, index_t threads) {
  constexpr routine<T> self("GETSQR");
  constexpr index_t tsqr_by_number = 1, height_factor = 2, block_count = 6;
  const auto by_number = [=](index_t query) { return nuq_lapack_ilaenv_dt(type_index<T>, tsqr_by_number, query, m, n); };
  index_t height = by_number(height_factor) * n, blocks = by_number(block_count);
  if (nuq_serv_cpu_detect() == processor::many_core) {
    constexpr index_t highest_small = 200;
    height = m <= highest_small ? 2 * n : self.tuning(query::block, " ", m, n, threads, 1);
    blocks = m <= highest_small ? threads : self.tuning(query::block, " ", m, n, threads, 2);
  }
  blocks = std::min(blocks, threads);
  // At most m / n blocks, so that none has fewer rows than columns: 1000 x 300 allows 3, however
  // many threads there are. The bound n + 1 is applied last and so wins over highest_panel. n = 0
  // is taken out before the division.
  return {m, n, std::max(n + 1, std::min(height, highest_panel)), std::max<index_t>(n == 0 ? 1 : std::min(blocks, m / n), 1)};
}

template <class T>
index_t as_length(const T& answer) {
  return static_cast<index_t>(std::real(answer));
}

// The triangle with zeros below it.
template <class T>
void copy_triangle(index_t n, const T* from, index_t ld_from, T* to, index_t ld_to) {
  for (index_t j = 0; j < n; ++j) {
    std::copy_n(from + j * ld_from, j + 1, to + j * ld_to);
    // The target is work space with arbitrary contents, and in A the reflectors of the first panel
    // stand below the triangle. Neither may get into the next factorization.
    std::fill_n(to + j * ld_to + j + 1, n - j - 1, T{});
  }
}

// On return the top of A holds R. The first panel's reflectors stay below the diagonal of each
// block, those of later panels fill their own rows, and the stack's reflectors take the place of
// the other blocks' triangles.
template <class T>
void getsqr(const index_t* m, const index_t* n, T* a, const index_t* lda, T* t, const index_t* tsize, T* work,
            const index_t* lwork, index_t* info) {
  const row_tree tree = plan_tree<T>(*m, *n, nuq_serv_get_max_threads());
  // Panels are factored both in A and in a buffer with leading dimension `height`, so the query
  // below names the larger of the two leading dimensions.
  const index_t stacked = tree.blocks * *n, height = tree.panel_height, question = -1, longest = std::max(*lda, height);
  T answer{};
  driver::geqrf(&stacked, n, static_cast<T*>(nullptr), &stacked, static_cast<T*>(nullptr), &answer, &question, info);
  const index_t stack_work = as_length(answer);
  core::xgeqrf(&height, n, static_cast<T*>(nullptr), &longest, static_cast<T*>(nullptr), &answer, &question, info);
  // The front of the work space serves twice: first cut into one piece for each rank, then as a
  // whole for the stack. Hence the maximum and not the sum.
  const index_t panel_work = as_length(answer), qr_work = std::max(stack_work, panel_work * tree.blocks);
  const index_t length = std::max<index_t>(1, qr_work + stacked * *n + tree.blocks * height * *n);

  answer_length(t, tree.t_length());
  t[1] = static_cast<real_of<T>>(row_tree::kind);
  t[2] = static_cast<real_of<T>>(*n);
  t[3] = static_cast<real_of<T>>(height);
  t[4] = static_cast<real_of<T>>(tree.blocks);
  answer_length(work, length);
  // By now the lengths and the header are written, so a query for either array answers for both. T
  // therefore needs room for the header even in a query.
  if (*tsize == -1 || *lwork == -1) return;
  *info = *m < *n ? -2 : *tsize < tree.t_length() ? -6 : 0;
  if (*info != 0 || *n == 0) return;
  const workspace<T> space(work, *lwork, length);
  if (!space) {
    *info = -8;
    return;
  }
  T *const stack = space.get() + qr_work, *const buffers = stack + stacked * *n;

  const double elements = static_cast<double>(*m) * static_cast<double>(*n);
  // About 2 m n^2 operations: 100000 x 50 counts as 5e8. There are buffers for as many ranks as
  // blocks, so the region must not have more threads than that.
  const int threads = paying_threads(static_cast<int>(tree.blocks), 2 * elements * static_cast<double>(*n), 0);
  run_region(threads, [&](int rank, int size) {
    // Each rank reuses its buffer for all its blocks. `status` is local as well, since the ranks
    // must not write to the shared `info` at the same time.
    T *const buffer = buffers + rank * height * *n, *const own_work = space.get() + rank * panel_work;
    index_t status;
    for (index_t i = rank; i < tree.blocks; i += size) {
      const range first = tree.panel(i, 0);
      core::xgeqrf(&first.length, n, a + first.start, lda, t + tree.scalars(i, 0), own_work, &panel_work, &status);
      copy_triangle(*n, a + first.start, *lda, buffer, height);
      for (index_t k = 1; k < tree.panels(i); ++k) {
        const range rows = tree.panel(i, k);
        const index_t order = *n + rows.length;
        // The triangle of the previous panel is still on top of the buffer, with zeros below its
        // diagonal. The factorization keeps these zeros, because each reflector is zero in the
        // triangle's rows except for its leading one.
        core::xlacpy("A", &rows.length, n, a + rows.start, lda, buffer + *n, &height);
        core::xgeqrf(&order, n, buffer, &height, t + tree.scalars(i, k), own_work, &panel_work, &status);
        // For the same reason only the rows below the triangle have to be kept: they replace the
        // rows of A that they came from.
        core::xlacpy("A", &rows.length, n, buffer + *n, &height, a + rows.start, lda);
      }
      copy_triangle(*n, buffer, height, stack + i * *n, stacked);
    }
  });
  // The region has ended, so the pieces of the ranks are free and the whole front can be used.
  driver::geqrf(&stacked, n, stack, &stacked, t + row_tree::header, space.get(), &qr_work, info);
  // Reflector j of stacked triangles reaches no further than row j of each triangle, so the upper
  // part of every n x n piece is all there is to save. It overwrites the block's old triangle and
  // leaves the first panel's reflectors below it alone. Piece 0 is R.
  for (index_t i = 0; i < tree.blocks; ++i) {
    core::xlacpy("U", n, n, stack + i * *n, &stacked, a + tree.block(i).start, lda);
  }
  answer_length(work, length);
}

// The side of C that Q changes, its rows or its columns, cut as the rows of the factored matrix were.
template <class T>
struct changed_side {
  T* c;
  index_t ldc, others;
  bool is_left;

  // A position is a row of C from the left and a column from the right: position 3 with ldc = 100
  // is element 3 or element 300.
  T* at(index_t position) const { return is_left ? c + position : c + position * ldc; }
  changed_side from(index_t position) const { return {at(position), ldc, others, is_left}; }
  void copy_to(const changed_side& to, index_t count) const {
    core::xlacpy("A", is_left ? &count : &others, is_left ? &others : &count, c, &ldc, to.c, &to.ldc);
  }
};

// Applies the Q of one block, which is the product of its panels' Qs in the order of factoring. It
// keeps a reference to the tree and bare pointers, so all of these must outlive it. Its methods
// change only C and what the caller hands in, so threads may share one object if each has its own
// buffers and blocks.
template <class T>
class tree_application {
 public:
  // With `trans` "N" or not, as for Q.
  tree_application(const row_tree& tree, const char* side, const char* trans, index_t k, const T* a, index_t lda, const T* t,
                   const changed_side<T>& c)
      : tree_(tree), side_(side), trans_(trans), k_(k), a_(a), lda_(lda), t_(t), c_(c) {}

  struct buffers {
    T* work;
    index_t work_length;
    changed_side<T> c;  // what belongs to the block's triangle, and the rows of one panel
    T* v;
  };

  // Panels in the order in which they were factored. The part that belongs to the block's triangle goes to `top`.
  void apply_first_to_last(index_t i, const buffers& own, const changed_side<T>& top) const {
    // The first panel works on C in place. Only afterwards are the n positions of the triangle
    // fetched, since the later panels need them as the first has left them.
    apply_first_panel(i, own);
    c_.from(tree_.block(i).start).copy_to(own.c, tree_.n);
    clear_top(own.v);
    for (index_t panel = 1; panel < tree_.panels(i); ++panel) apply_panel(i, panel, own);
    own.c.copy_to(top, tree_.n);
  }

  void apply_last_to_first(index_t i, const buffers& own, const changed_side<T>& top) const {
    top.copy_to(own.c, tree_.n);
    clear_top(own.v);
    for (index_t panel = tree_.panels(i) - 1; panel > 0; --panel) apply_panel(i, panel, own);
    // The exact reverse: the triangle's part has to be back in C before the first panel, which
    // covers those positions too.
    own.c.copy_to(c_.from(tree_.block(i).start), tree_.n);
    apply_first_panel(i, own);
  }

 private:
  void apply_first_panel(index_t i, const buffers& own) const {
    const range rows = tree_.panel(i, 0);
    multiply(rows.length, a_ + rows.start, lda_, t_ + tree_.scalars(i, 0), c_.from(rows.start), own);
  }

  // The panel's reflectors are those of a triangle on top of its rows: unit vectors there, which no longer stand in A.
  void apply_panel(index_t i, index_t panel, const buffers& own) const {
    const range rows = tree_.panel(i, panel);
    // Only the part under the triangle is replaced from panel to panel, so clearing the top once
    // for each block is enough.
    core::xlacpy("A", &rows.length, &tree_.n, a_ + rows.start, &lda_, own.v + tree_.n, &tree_.panel_height);
    // The first n positions of the buffer stay from one panel to the next. Only those of the
    // panel's own rows go back to C.
    c_.from(rows.start).copy_to(own.c.from(tree_.n), rows.length);
    multiply(tree_.n + rows.length, own.v, tree_.panel_height, t_ + tree_.scalars(i, panel), own.c, own);
    own.c.from(tree_.n).copy_to(c_.from(rows.start), rows.length);
  }

  void clear_top(T* v) const {
    for (index_t j = 0; j < tree_.n; ++j) std::fill_n(v + j * tree_.panel_height, tree_.n, T{});
  }

  void multiply(index_t order, const T* v, index_t ldv, const T* tau, const changed_side<T>& c, const buffers& own) const {
    const index_t *const rows = c.is_left ? &order : &c.others, *const columns = c.is_left ? &c.others : &order;
    index_t status;
    core::xunmqr(side_, trans_, rows, columns, &k_, v, &ldv, tau, c.c, &c.ldc, own.work, &own.work_length, &status);
  }

  const row_tree& tree_;
  const char *const side_, *const trans_;
  const index_t k_;
  const T* const a_;
  const index_t lda_;
  const T* const t_;
  const changed_side<T> c_;
};

template <class T>
void gemtsqr(const char* side, const char* trans, const index_t* m, const index_t* n, const index_t* k, const T* a,
             const index_t* lda, const T* t, const index_t*, T* c, const index_t* ldc, T* work, const index_t* lwork,
             index_t* info) {
  const bool is_left = !same_letter(side, 'R'), is_plain = same_letter(trans, 'N');
  const index_t order = is_left ? *m : *n, others = is_left ? *n : *m, question = -1;
  // The cut is that of the factorization only if `order` equals its number of rows; otherwise the
  // blocks would start elsewhere.
  const row_tree tree{order, as_length(t[2]), as_length(t[3]), as_length(t[4])};
  const index_t stacked = tree.blocks * tree.n, ld_stack = std::max<index_t>(1, stacked), height = tree.panel_height;
  const index_t threads = std::min<index_t>(nuq_serv_get_max_threads(), tree.blocks);

  const auto work_of = [&](const auto& apply, index_t changed, index_t ldv) {
    const index_t rows = is_left ? changed : others, columns = is_left ? others : changed;
    const index_t ldc = std::max<index_t>(1, rows);
    T answer{};
    apply(is_left ? "L" : "R", "N", &rows, &columns, k, static_cast<const T*>(nullptr), &ldv, static_cast<const T*>(nullptr),
          static_cast<T*>(nullptr), &ldc, &answer, &question, info);
    return as_length(answer);
  };
  *info = 0;
  const index_t block_work = work_of(core::xunmqr, height, height);
  // As in getsqr, the stack and the ranks use this part at different times.
  const index_t q_work = std::max(work_of(driver::unmqr, stacked, ld_stack), block_work * threads);
  const index_t length = std::max<index_t>(
      1, q_work + ld_stack * tree.n + std::max<index_t>(1, is_left ? stacked : others) * (is_left ? others : stacked) +
             threads * (others + tree.n) * height);
  answer_length(work, length);
  // From either side the conjugate transpose is asked for with 'C' for complex types and with 'T'
  // for real ones.
  const bool is_known = (is_left == same_letter(side, 'L')) && (is_plain || same_letter(trans, is_complex<T> ? 'C' : 'T'));
  if (*lwork == -1 || !is_known || std::min({*m, *n, *k}) == 0) return;
  const workspace<T> space(work, *lwork, length);
  if (!space) {
    *info = -13;
    return;
  }

  T* const stack = space.get() + q_work;
  // A compact array for `positions` rows or columns of C. From the left its leading dimension is
  // `positions`, from the right it is `others`, and it is at least 1 even when empty.
  const auto in_buffer = [&](T* start, index_t positions) {
    return changed_side<T>{start, std::max<index_t>(1, is_left ? positions : others), others, is_left};
  };
  const changed_side<T> whole{c, *ldc, others, is_left}, tops = in_buffer(stack + ld_stack * tree.n, stacked);
  T *const c_buffers = tops.c + stacked * others, *const v_buffers = c_buffers + threads * others * height;
  const tree_application<T> panels(tree, side, trans, *k, a, *lda, t, whole);
  const auto for_each_block = [&](const auto& visit) {
    const double operations = 4.0 * static_cast<double>(*m) * static_cast<double>(*n) * static_cast<double>(*k);
    // Work space was counted for `threads` ranks, which is the most that may run here.
    run_region(paying_threads(static_cast<int>(threads), operations, 0), [&](int rank, int size) {
      const typename tree_application<T>::buffers own{space.get() + rank * block_work, block_work,
                                                      in_buffer(c_buffers + rank * others * height, height),
                                                      v_buffers + rank * tree.n * height};
      for (index_t i = rank; i < tree.blocks; i += size) visit(i, own);
    });
  };
  const auto multiply_with_stack = [&] {
    const index_t *const rows = is_left ? &stacked : &others, *const columns = is_left ? &others : &stacked;
    driver::unmqr(side, trans, rows, columns, k, stack, &ld_stack, t + row_tree::header, tops.c, &tops.ldc, space.get(),
                  &q_work, info);
  };

  // Puts the stack's reflectors together again from the upper triangles of the blocks. The zeros
  // are needed, as A has other reflectors there. R in the first triangle does no harm: a product
  // with Q doesn't read the diagonal or what is above it.
  for (index_t i = 0; i < tree.blocks; ++i) {
    copy_triangle(tree.n, a + tree.block(i).start, *lda, stack + i * tree.n, ld_stack);
  }
  const auto top_of = [&](index_t i) { return tops.from(i * tree.n); };
  // With Q = B S, B for the blocks and S for the stack, Q C = B (S C) and C Q^H = (C S^H) B^H
  // begin with S, whereas Q^H C = S^H (B^H C) and C Q = (C B) S begin with B. In the first two
  // cases the panels within a block run backwards too.
  if (is_left == is_plain) {  // Q C or C Q^H: the stack's Q comes first
    for_each_block([&](index_t i, const auto&) { whole.from(tree.block(i).start).copy_to(top_of(i), tree.n); });
    multiply_with_stack();
    for_each_block([&](index_t i, const auto& own) { panels.apply_last_to_first(i, own, top_of(i)); });
  } else {
    for_each_block([&](index_t i, const auto& own) { panels.apply_first_to_last(i, own, top_of(i)); });
    multiply_with_stack();
    // Until this copy, C still has old values at the first n positions of each block, because the
    // results of the panels and the stack went to `tops`.
    for_each_block([&](index_t i, const auto&) { top_of(i).copy_to(whole.from(tree.block(i).start), tree.n); });
  }
  answer_length(work, length);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT(getsqr, getsqr)
NUQ_LAPACK_EXPORT(gemtsqr, gemtsqr)
