// The whole matrix on process 0, from rows that the processes hold in any order. Where nobody shares a row, process 0 gathers
// the pieces as they are. Else the processes first exchange rows, so that each one adds up an even share of the matrix: its
// result is a piece like any other, and no two share a row.

#include <utility>

#include "direct_solver/processes/input_output/pieces.hpp"
#include "direct_solver/processes/input_output/routines.hpp"
#include "direct_solver/processes/input_output/row_merge.hpp"
#include "sparse_blas/split.hpp"

namespace nuq::distributed {
namespace {

// Some rows of the matrix, one behind the other. Starts and columns count from the caller's base.
template <class T, class I>
struct matrix_piece {
  range rows;
  const I *start, *columns;
  const T* values;
};

// A piece without rows counts as 0 before `start` is looked at, so `start` may then be null.
// Subtracting start[0] rather than the base matters for parts cut out of a larger piece, whose
// first start lies further on.
template <class T, class I>
std::int64_t entries_in(const matrix_piece<T, I>& piece) {
  return piece.rows.length > 0 ? piece.start[piece.rows.length] - piece.start[0] : 0;
}

template <class T, class I>
struct matrix_arrays {
  // `start` has one element more than there are rows: the last one tells where the last row ends.
  work_array<I> start, columns;
  work_array<T> values;

  bool allocate(std::int64_t rows, std::int64_t entries, std::int64_t numbers) {
    // Counted from 1, the last start is entries + 1, and that must still fit into I. With 32 bits,
    // 2147483646 entries pass and 2147483647 are refused. The caller sees this as lack of memory.
    if (entries >= std::numeric_limits<I>::max()) return false;  // I couldn't count them
    start = make_work<I>(rows + 1);
    columns = make_work<I>(entries);
    values = make_work<T>(numbers);
    return start && columns && values;
  }
};

// Most steps here are collective: every process has to make the same calls in the same order, so a
// failure on one is agreed on before anybody returns. `run` sets holders_ and has_values_ first,
// and everything below it relies on both. The group is held by reference and must outlive this
// object.
template <class T, class I>
class assembly {
 public:
  assembly(const group& processes, std::int64_t n, const piece_parameters& form)
      : processes_(processes),
        n_(n),
        base_(static_cast<I>(form.base)),
        block_size_(form.block_size),
        holders_(processes.size()) {}

  bool has_values() const { return has_values_; }

  // Process 0 gets `whole`, counted from 1.
  int run(const matrix_piece<T, I>& own, bool wants_values_of_sums, matrix_arrays<T, I>& whole) {
    // `ask` writes into the tables of holders_, so they have to exist on all processes before it
    // is called.
    if (!all_have(processes_, static_cast<bool>(holders_))) return solver::status::out_of_memory;
    holders_.ask(processes_, own.rows);
    const bool overlap = holders_.overlap();
    // Values are left out for everyone as soon as one process has entries without values. all_have
    // is reached only if the left side is true, so wants_values_of_sums must be the same on all
    // processes, as `overlap` already is.
    has_values_ = (!overlap || wants_values_of_sums) && all_have(processes_, own.values != nullptr || entries_in(own) == 0);
    if (!overlap) return gather(own, whole);

    matrix_arrays<T, I> sums;
    range share;
    if (const int error = add_up(own, sums, share); error != 0) return error;
    // By now holders_ describes the shares instead of the caller's rows, which is what `gather`
    // needs to place the sums.
    return gather({share, sums.start.get(), sums.columns.get(), sums.values.get()}, whole);
  }

 private:
  // Turns a number of entries into a number of values. The answer is 0 without values, so adding
  // it to a null pointer of values leaves that pointer as it is.
  std::int64_t numbers_in(std::int64_t entries) const { return has_values_ ? entries * block_size_ * block_size_ : 0; }
  int agree_on(bool has_memory, bool is_valid = true) const {
    return static_cast<int>(agree(processes_, !has_memory ? solver::status::out_of_memory
                                              : !is_valid ? solver::status::invalid
                                                          : solver::status::done));
  }

  // Needs pieces that share no row, ranges of them in holders_, and starts that begin at base_.
  int gather(const matrix_piece<T, I>& own, matrix_arrays<T, I>& whole) {
    const std::int64_t entries = own.rows.length > 0 ? own.start[own.rows.length] - base_ : 0;
    const portions of_rows(processes_.size()), of_entries(processes_.size());
    if (const int error = agree_on(of_rows && of_entries); error != 0) return error;
    processes_.gather_everywhere(&entries, 1, of_entries.counts());
    std::int64_t total = 0;
    // Going by first row instead of by rank puts the entries in the order of the rows. If rank 1
    // has rows 0 and 1 with 5 entries and rank 0 has rows 2 and 3 with 3 entries, rank 1's entries
    // go to 0 and rank 0's to 5.
    for (const int p : holders_) {
      const range rows = holders_.of(p);
      of_rows.set(p, rows.start, rows.length);
      of_entries.set(p, total, of_entries.counts()[p]);
      total += of_entries.counts()[p];
    }
    const bool is_root = processes_.rank() == 0;
    // Only process 0 needs room, but the others must hear of a failure, or they would go on to a
    // gather that process 0 doesn't join.
    if (const int error = agree_on(!is_root || whole.allocate(n_, total, numbers_in(total))); error != 0) return error;

    // Each process sends one start per row and leaves out its closing one. count_from_one fills in
    // the end of the matrix.
    processes_.gather(own.start, own.rows.length, whole.start.get(), of_rows.counts(), of_rows.starts());
    processes_.gather(own.columns, entries, whole.columns.get(), of_entries.counts(), of_entries.starts());
    // This has to come before of_entries is multiplied, because it reads the places as numbers of
    // entries.
    if (is_root) count_from_one(whole, of_entries, total);
    if (!has_values_) return 0;
    of_entries.multiply(block_size_ * block_size_);
    processes_.gather(own.values, numbers_in(entries), whole.values.get(), of_entries.counts(), of_entries.starts());
    if (is_root && base_ == 0 && block_size_ > 1) transpose_blocks(whole.values.get(), total);
    return 0;
  }

  // The rows' starts came as each process counts them. Rows that nobody holds are empty.
  void count_from_one(const matrix_arrays<T, I>& whole, const portions& of_entries, std::int64_t total) const {
    // With base 0 and the pieces above, starts 0, 2 from rank 1 and 0, 1 from rank 0 become 1, 3,
    // 6, 7, and the closing start is 9. Rank 0's 0 turns into 6 by the 5 entries before it and a
    // shift of 1.
    const I shift = 1 - base_;
    I* const start = whole.start.get();
    std::int64_t next = 0;
    for (const int p : holders_) {
      const range rows = holders_.of(p);
      // Processes without rows come last in holders_, so nothing is left to do after the first of
      // them.
      if (rows.length == 0) break;
      const I before = static_cast<I>(of_entries.starts()[p]);
      // Rows in the gap before this piece get the start of its first row, which makes them empty.
      std::fill(start + next, start + rows.start, before + 1);
      for (next = rows.start; next < rows.end(); ++next) start[next] += before + shift;
    }
    // Covers rows after the last piece and the closing start. If nobody has rows, all starts
    // become 1.
    std::fill(start + next, start + n_ + 1, static_cast<I>(total + 1));
    for (std::int64_t e = 0; shift != 0 && e < total; ++e) whole.columns[e] += shift;
  }

  // Arrays that count from 0 come with blocks by rows.
  void transpose_blocks(T* values, std::int64_t count) const {
    const std::int64_t size = block_size_;
    for (T* block = values; count-- > 0; block += size * size) {
      for (std::int64_t i = 0; i < size; ++i) {
        // Beginning at i + 1 swaps each pair once; a full loop would swap it back. A block 1 2 3 4
        // becomes 1 3 2 4.
        for (std::int64_t j = i + 1; j < size; ++j) std::swap(block[i * size + j], block[j * size + i]);
      }
    }
  }

  // What the other processes sent for this one's share of the rows, in the order of ranks. Whoever has rows here also sent
  // where the last one ends.
  struct received {
    // Counts and places by sender, in elements of the arrays below. A sender of 3 rows counts as 4
    // in `rows`, for the closing start.
    portions rows, entries;
    work_array<I> start, columns;
    work_array<T> values;
    work_array<matrix_piece<T, I>> pieces;  // by process; that of this one lies in the caller's arrays

    explicit received(int processes) : rows(processes), entries(processes), pieces(make_work<matrix_piece<T, I>>(processes)) {}
  };

  // Everyone adds up the rows of one `share`.
  int add_up(const matrix_piece<T, I>& own, matrix_arrays<T, I>& sums, range& share) {
    const int size = processes_.size(), rank = processes_.rank();
    const auto before = make_work<std::int64_t>(n_ + 1);  // entries in earlier rows, all processes together
    const portions rows_out(size), entries_out(size);
    received in(size);
    const bool has_tables = before && rows_out && entries_out && in.rows && in.entries && in.pieces;
    if (const int error = agree_on(has_tables); error != 0) return error;
    // The longest row is counted before equal columns are added up, so it is an upper bound.
    const std::int64_t longest_row = count_entries(own, before.get());
    // `before` is the same everywhere once it is summed, so each process can work out the share of
    // any other without asking.
    const auto share_of = [&](int p) { return split::rows_by_entries(before.get(), n_, size, p); };
    share = share_of(rank);
    for (int p = 0; p < size; ++p) {
      const matrix_piece<T, I> out = part_of(own, share_of(p));
      // The sender takes its rows within p's share, the receiver takes p's rows within its own
      // share. Both find the same range, so the counts match without a message. The null pointers
      // are filled in by `exchange`.
      in.pieces[p] = p == rank ? out : matrix_piece<T, I>{common(holders_.of(p), share), nullptr, nullptr, nullptr};
      const auto sent = [&](range rows) { return p != rank && rows.length > 0 ? rows.length + 1 : 0; };
      in.rows.counts()[p] = sent(in.pieces[p].rows);
      rows_out.set(p, out.start - own.start, sent(out.rows));
      // What this process holds of its own share isn't sent; merge_rows reads it from the caller's
      // arrays.
      entries_out.set(p, out.columns - own.columns, p != rank ? entries_in(out) : 0);
    }
    in.rows.put_one_behind_the_other();

    // The size of the share is known from `before`, so room can be made before it is known how
    // many entries each sender has.
    const std::int64_t entries = before[share.end()] - before[share.start], to_come = entries - entries_in(in.pieces[rank]);
    in.start = make_work<I>(in.rows.total());
    in.columns = make_work<I>(to_come);
    in.values = make_work<T>(numbers_in(to_come));
    // `sums` has room for all entries as they come, although fewer may remain after adding up.
    const bool has_room = in.start && in.columns && in.values && sums.allocate(share.length, entries, numbers_in(entries));
    // A merged row has at most one entry per column, hence the bound n_. The constructor just
    // stores the pointers into `sums`, so the check that follows still comes before their first
    // use.
    row_merge<T, I> merge(n_, base_, block_size_ * block_size_, sums.columns.get(), has_values_ ? sums.values.get() : nullptr,
                          std::min(longest_row, n_));
    if (const int error = agree_on(has_room && merge); error != 0) return error;

    exchange(own, rows_out, entries_out, in);
    merge_rows(share, in, merge, sums.start.get());
    // Must wait until in.pieces is set up, since that reads the caller's rows from holders_.
    holders_.set(share_of);
    // Bad columns show up only while merging. The agreed error then keeps `run` from gathering.
    return agree_on(true, merge.is_valid());
  }

  // Copies nothing: the result points into the caller's arrays. With base 1, rows 4 to 6 and
  // starts 1, 3, 6, 10, the part from row 5 on begins at start 3, so it skips 2 columns and, with
  // blocks of size 2, 8 values.
  matrix_piece<T, I> part_of(const matrix_piece<T, I>& own, range rows) const {
    const range both = common(own.rows, rows);
    // Keeping own's pointers makes the offsets in add_up 0, and own.start isn't read, which may be
    // null here.
    if (both.length == 0) return {both, own.start, own.columns, own.values};
    const I* const start = own.start + (both.start - own.rows.start);
    const std::int64_t before = start[0] - base_;
    return {both, start, own.columns + before, own.values + numbers_in(before)};
  }

  // Answers the longest row that could come out.
  std::int64_t count_entries(const matrix_piece<T, I>& own, std::int64_t* before) const {
    // Each row's count goes one place further on, so that the partial sums give the entries before
    // a row. If two processes have 2 and 3 entries in row 0 and one has 1 in row 1, then 0, 5, 1
    // becomes 0, 5, 6 and the longest row is 5.
    std::fill_n(before, n_ + 1, 0);
    for (std::int64_t r = 0; r < own.rows.length; ++r) before[own.rows.start + r + 1] = own.start[r + 1] - own.start[r];
    processes_.sum(before, n_ + 1);
    const std::int64_t longest = *std::max_element(before, before + n_ + 1);
    std::partial_sum(before, before + n_ + 1, before);
    return longest;
  }

  // Starts travel first, because the number of entries from each sender follows from them. Only
  // then can columns and values be placed.
  void exchange(const matrix_piece<T, I>& own, const portions& rows_out, const portions& entries_out,
                const received& in) const {
    const auto pass = [&](const auto* from, const portions& out, auto* to, const portions& here) {
      processes_.exchange(from, out.counts(), out.starts(), to, here.counts(), here.starts());
    };
    const auto for_others = [&](const auto& visit) {
      for (int p = 0; p < processes_.size(); ++p) {
        if (p != processes_.rank()) visit(p, in.pieces[p]);
      }
    };
    // for_others skips this process, so its count has to be set to 0 here before the places are
    // added up.
    in.entries.set(processes_.rank(), 0, 0);
    pass(own.start, rows_out, in.start.get(), in.rows);
    for_others([&](int p, matrix_piece<T, I>& piece) {
      piece.start = in.start.get() + in.rows.starts()[p];
      in.entries.counts()[p] = entries_in(piece);
    });
    in.entries.put_one_behind_the_other();
    pass(own.columns, entries_out, in.columns.get(), in.entries);
    // Set before in.entries is multiplied, while its places still count entries.
    for_others([&](int p, matrix_piece<T, I>& piece) { piece.columns = in.columns.get() + in.entries.starts()[p]; });
    if (!has_values_) return;
    entries_out.multiply(block_size_ * block_size_);
    in.entries.multiply(block_size_ * block_size_);
    pass(own.values, entries_out, in.values.get(), in.entries);
    for_others([&](int p, matrix_piece<T, I>& piece) { piece.values = in.values.get() + in.entries.starts()[p]; });
  }

  // Needs the pieces that `exchange` completed. Parts of a row are added in the order of ranks,
  // which fixes the order of summation. A row that nobody holds is ended too and repeats the start
  // before it.
  void merge_rows(range share, const received& in, row_merge<T, I>& merge, I* start) const {
    *start = base_;
    for (std::int64_t row = share.start; row < share.end(); ++row) {
      for (int p = 0; p < processes_.size(); ++p) {
        const matrix_piece<T, I>& piece = in.pieces[p];
        if (row < piece.rows.start || row >= piece.rows.end()) continue;
        const I* const here = piece.start + (row - piece.rows.start);
        // Starts still count as the sender had them. In a piece with starts 3, 6, 10 the second
        // row begins at entry 3 and has 4 entries.
        const std::int64_t first = here[0] - piece.start[0];
        merge.add(piece.columns + first, piece.values + numbers_in(first), here[1] - here[0]);
      }
      *++start = base_ + merge.end_row();
    }
  }

  const group& processes_;
  std::int64_t n_;
  I base_;
  std::int64_t block_size_;
  row_holders holders_;
  bool has_values_ = false;
};

// Columns and values may be null where there are no entries.
template <class T, class I>
bool is_sound(const matrix_piece<T, I>& piece, std::int64_t base) {
  if (piece.rows.length == 0) return true;
  // `gather` takes the last start minus the base as the number of entries, so the first start must
  // be the base. Sorted starts rule out rows of negative length; equal ones are empty rows.
  return piece.start != nullptr && piece.start[0] == base && std::is_sorted(piece.start, piece.start + piece.rows.length + 1) &&
         (piece.columns != nullptr || entries_in(piece) == 0);
}

template <class T, class I>
int assemble(const group& processes, std::int64_t n, const piece_parameters& form, const matrix_piece<T, I>& own,
             bool wants_values_of_sums, I** all_starts, I** all_columns, void** all_values) {
  // The rows are checked first, so the arrays aren't read when a process names rows outside the
  // matrix.
  const bool is_valid = form.fit(n) && is_sound(own, form.base);
  if (const auto error = agree(processes, is_valid ? solver::status::done : solver::status::invalid); error != 0)
    return static_cast<int>(error);
  matrix_arrays<T, I> whole;
  assembly<T, I> work(processes, n, form);
  const int error = work.run(own, wants_values_of_sums, whole);
  // The caller's pointers are set on process 0 alone and only after success. Otherwise they stay
  // as they were, and `whole` frees what it has.
  if (error != 0 || processes.rank() != 0) return error;
  *all_starts = whole.start.release();
  *all_columns = whole.columns.release();
  // Without values, *all_values isn't touched.
  if (work.has_values()) *all_values = whole.values.release();
  return 0;
}

}  // namespace
}  // namespace nuq::distributed

// `zero` carries nothing but the type of the values, real or complex. An unusable communicator
// ends the call before the processes exchange anything.
#define NUQ_ASSEMBLE(prefix, R, I)                                                                                          \
  void prefix##assemble_csr_full(const void*, const I* n, const I* matrix_type, const I* parameters, const I* starts,       \
                                 const I* columns, const void* values, I** all_starts, I** all_columns, void** all_values,  \
                                 const void*, const void*, const void*, const I* phase, const std::int32_t* communicator,   \
                                 I* error) {                                                                                \
    using namespace nuq::distributed;                                                                                       \
    const group processes(*communicator);                                                                                   \
    const piece_parameters form(parameters);                                                                                \
    *error = !processes ? nuq::solver::status::invalid : with_element<R>(*matrix_type, [&](auto zero) {                     \
      const matrix_piece<decltype(zero), I> own{form.rows, starts, columns, static_cast<const decltype(zero)*>(values)};    \
      return assemble(processes, *n, form, own, *phase > nuq::solver::phase::analyse, all_starts, all_columns, all_values); \
    });                                                                                                                     \
  }
NUQ_FOR_EACH_SPREAD_BUILD(NUQ_ASSEMBLE)
