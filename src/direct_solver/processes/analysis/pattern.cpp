// Every process gets the pattern of the whole matrix: from there on each finds the structure by itself, as one process would.

#include <limits>

#include "direct_solver/analysis/record_routines.hpp"
#include "direct_solver/processes/analysis/steps.hpp"
#include "direct_solver/processes/analysis/together.hpp"

namespace nuq::solver {
namespace {

// The same steps for one process.
template <class I>
struct record_steps {
  // The plain names take 64-bit indices; the specialisation below swaps in the lp64 ones for
  // 32-bit indices.
  static constexpr auto make_graph = nuq_pds_pds_create_pattern_for_metis_omp;
  static constexpr auto gather_rows = nuq_pds_pds_create_vbsr_omp;
};
template <>
struct record_steps<std::int32_t> {
  static constexpr auto make_graph = nuq_pds_lp64_pds_create_pattern_for_metis_omp;
  static constexpr auto gather_rows = nuq_pds_lp64_pds_create_vbsr_omp;
};

// copy_rows() cleans the own rows into lengths_ and columns_, find_places() works out from
// everyone's counts where those rows lie in the whole, and gather() puts the parts together on all
// processes. All processes must call run() together, as it sends messages.
template <class I>
class pattern_gathering {
 public:
  explicit pattern_gathering(distributed_record<I>& record) : record_(record), all_(record.processes) {}

  int run() {
    share_settings();
    // copy_rows() sends nothing and may fail on one process alone. Without this agreement that
    // process would leave while the others wait in the next exchange.
    if (const int error = agree_on(record_, copy_rows()); error != status::done) return error;
    // Needs no agreement: every process judges the same gathered numbers and so comes to the same
    // status.
    if (const int error = find_places(); error != status::done) return error;
    const std::int64_t rows = record_.order, entries = entry_begin()[all_.size()];
    const bool has_memory =
        record_.pattern_start.allocate(rows + 1, memory()) && record_.pattern_columns.allocate(entries, memory());
    if (const int error = agree_on_memory(record_, has_memory); error != status::done) {
      // All or none: later steps ask their own process whether there is a pattern.
      record_.pattern_start.release();
      record_.pattern_columns.release();
      return error;
    }
    gather(lengths_.data(), row_begin(), record_.pattern_start.data() + 1);
    gather(columns_.data(), entry_begin(), record_.pattern_columns.data());
    record_.pattern_start[0] = 0;
    for (I row = 0; row < record_.order; ++row) record_.pattern_start[row + 1] += record_.pattern_start[row];
    return status::done;
  }

 private:
  void share_settings() {
    std::int32_t numbers[] = {record_.settings.leaf_domains, record_.settings.panel_width, record_.settings.separator_width};
    all_.broadcast(numbers, 3);
    record_.settings = {numbers[0], numbers[1], numbers[2]};
  }

  // The own rows in order, each column once, the diagonal always there.
  int copy_rows() {
    const own_rows<I>& own = record_.own;
    if ((own.count > 0 && own.start == nullptr) || (own.entries() > 0 && own.columns == nullptr)) return status::invalid;
    // The first row is one-based, and is checked only if there are rows. With order 10 and 4 rows
    // it may be 1 to 7. The bound is a difference, so that a large first row cannot overflow a
    // sum.
    if (own.count < 0 || record_.order < 1 || (own.count > 0 && (own.first < 1 || own.first - 1 > record_.order - own.count)))
      return status::invalid;
    for (I row = 0; row < own.count; ++row)
      if (own.start[row + 1] < own.start[row]) return status::invalid;
    // The numbers hold three for each process, two tables of size + 1 and one of size: 6 * size +
    // 2. The columns get one more place for each row, for the diagonal that is added.
    if (!numbers_.allocate(6 * std::int64_t{all_.size()} + 2, memory()) || !lengths_.allocate(own.count, memory()) ||
        !columns_.allocate(own.entries() + own.count, memory()))
      return status::out_of_memory;
    I* next = columns_.data();
    for (I row = 0; row < own.count; ++row) {
      // With base 1, a row whose number is 3 and whose columns are 3, 5, 5 is written as 2, 2, 4,
      // 4 and shrinks to 2, 4, so its length is 2.
      I* const begin = next;
      *next++ = own.first - 1 + row;
      for (I e = own.start[row] - own.base; e < own.start[row + 1] - own.base; ++e) {
        const I column = own.columns[e] - own.base;
        if (column < 0 || column >= record_.order) return status::invalid;
        *next++ = column;
      }
      std::sort(begin, next);
      // The end moves back over the duplicates, so the next row follows without a gap. gather()
      // needs the columns packed like this.
      next = std::unique(begin, next);
      lengths_[row] = static_cast<I>(next - begin);
    }
    entries_ = next - columns_.data();
    return status::done;
  }

  // From here on everyone finds the same.
  int find_places() {
    const int size = all_.size();
    // Rows, entries and the zero-based first row, in 64 bits so that the sums over all processes
    // do not overflow with 32-bit indices.
    const std::int64_t own[] = {record_.own.count, entries_, record_.own.first - std::int64_t{1}};
    all_.gather_everywhere(own, 3, numbers_.data());
    row_begin()[0] = entry_begin()[0] = 0;
    for (int rank = 0; rank < size; ++rank) {
      const std::int64_t* const of = numbers_.data() + 3 * rank;
      // The rows must follow one another in the order of the ranks, without gap or overlap. A
      // process without rows may name any first row: counts 3, 0, 2 with first rows 0, 9, 3 pass
      // and give the starts 0, 3, 3, 5.
      if (of[0] > 0 && of[2] != row_begin()[rank]) return status::invalid;
      row_begin()[rank + 1] = row_begin()[rank] + of[0];
      entry_begin()[rank + 1] = entry_begin()[rank] + of[1];
    }
    if (row_begin()[size] != record_.order) return status::invalid;
    // Starts and columns are stored as I, so a pattern with too many entries for that type is
    // refused before anything is allocated for it.
    return entry_begin()[size] < std::numeric_limits<I>::max() ? status::done : status::out_of_memory;
  }
  // Behind the three numbers of each process; the last of its size + 1 places holds the number of
  // all rows.
  std::int64_t* row_begin() const { return numbers_.data() + 3 * all_.size(); }
  std::int64_t* entry_begin() const { return row_begin() + all_.size() + 1; }

  void gather(const I* own, const std::int64_t* begin, I* whole) const {
    const int size = all_.size();
    // The last part of numbers_, written anew by each call: first for the rows, then for the
    // entries.
    std::int64_t* const counts = entry_begin() + size + 1;
    for (int rank = 0; rank < size; ++rank) counts[rank] = begin[rank + 1] - begin[rank];
    // The parts are put together first and the result is then sent to all, so the array for the
    // whole must have its full size on every process.
    all_.gather(own, counts[all_.rank()], whole, counts, begin);
    all_.broadcast(whole, begin[size]);
  }

  memory_use& memory() { return record_.whole.memory; }

  distributed_record<I>& record_;
  const distributed::group& all_;
  // Length of each own row, and the zero-based columns of these rows one after the other.
  array<I> lengths_, columns_;
  std::int64_t entries_ = 0;
  array<std::int64_t> numbers_;  // by process
};

}  // namespace

template <class I>
int gather_pattern(distributed_record<I>& record) {
  return pattern_gathering<I>(record).run();
}
// Other files see only the declaration, so both index types must be instantiated here.
template int gather_pattern(distributed_record<std::int64_t>&);
template int gather_pattern(distributed_record<std::int32_t>&);

namespace {

// The patterns that an earlier analysis left would only take memory.
template <class I>
void forget_earlier(distributed_record<I>& record) {
  record.whole.rows_to_order = {};
  record.whole.factored = {};
  record.unfinished = {};
  record.route = {};
}

template <class I>
std::int32_t make_pattern(distributed_record<I>& record) {
  // Comes first, so that the old structures are gone before the new pattern asks for memory.
  forget_earlier(record);
  if (const int error = gather_pattern(record); error != status::done) return error;
  row_graph<I>& rows = record.whole.rows_to_order;
  rows.threads = record.threads;
  rows.rows = record.order;
  rows.is_whole = is_unsymmetric(record.whole.kind);
  // The graph gets pointers into the record's pattern, not a copy: the pattern must stay as long
  // as the graph's input is read.
  rows.input_start = record.pattern_start.data();
  rows.input_columns = record.pattern_columns.data();
  return agree_on(record, record_steps<I>::make_graph(&record.whole));
}

// Rows that come last share no block with others.
template <class I>
std::int32_t gather_similar_rows(distributed_record<I>& record) {
  row_graph<I>& rows = record.whole.rows_to_order;
  // This way out sends no messages, so all processes must decide alike here, or some would wait in
  // the agreement below.
  if (record.whole.parameters[parameter::row_similarity] >= 0 || record.group) return status::done;
  bool has_memory = true;
  if (record.last != nullptr) {
    has_memory = rows.stands_alone.allocate(record.order, record.whole.memory);
    if (has_memory) std::copy_n(record.last, record.order, rows.stands_alone.data());
  }
  const int gathered = has_memory ? record_steps<I>::gather_rows(&record.whole) : status::out_of_memory;
  // Any failure counts as missing memory here, so that it is reported. If there was one, all
  // processes agree a second time, now on the status that the step itself gave.
  const int error = agree_on_memory(record, gathered == status::done);
  return error == status::done ? error : static_cast<int>(distributed::agree(record.processes, gathered));
}

}  // namespace
}  // namespace nuq::solver

// R is not used: the pattern does not depend on the type of the values, so double and float names
// with the same index type run the same code.
#define NUQ_SPREAD_PATTERN(prefix, R, I)                                                                     \
  extern "C" std::int32_t prefix##create_pattern_for_metis_omp(nuq::solver::distributed_record<I>* record) { \
    return nuq::solver::make_pattern(*record);                                                               \
  }                                                                                                          \
  extern "C" std::int32_t prefix##create_vbsr_omp(nuq::solver::distributed_record<I>* record) {              \
    return nuq::solver::gather_similar_rows(*record);                                                        \
  }
NUQ_FOR_EACH_SPREAD_ANALYSIS(NUQ_SPREAD_PATTERN)
