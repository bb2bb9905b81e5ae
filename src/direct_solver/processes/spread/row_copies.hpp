#pragma once

#include "direct_solver/processes/analysis/together.hpp"
#include "threading/team.hpp"

namespace nuq::solver {

// Copies that a process needs of rows of spread vectors, whoever has them, and their way there and back. The rows themselves
// follow each other by rank. All processes call every function alike.
template <class I>
class row_copies {
 public:
  // `first_row`: where each process's rows start, from 0, and the end of all. Copy i, of row_of(i), stands at place_of(i).
  template <class RowOf, class PlaceOf>
  int find(distributed_record<I>& record, const std::int64_t* first_row, std::int64_t count, const RowOf& row_of,
           const PlaceOf& place_of) {
    memory_use& memory = record.whole.memory;
    const distributed::group& all = record.processes;
    const int size = all.size();
    const auto owner = [&](std::int64_t i) {
      return std::upper_bound(first_row, first_row + size + 1, row_of(i)) - first_row - 1;
    };
    array<I> wanted;
    const bool has_memory = copies_.allocate(count, size, memory) &&
                            rows_.numbers.allocate(3 * std::int64_t{size}, memory, 0) && wanted.allocate(count, memory);
    if (const int error = agree_on_memory(record, has_memory); error != status::done) return error;

    for (std::int64_t i = 0; i < count; ++i) ++copies_.count(owner(i));
    copies_.find_starts(size, 1);
    for (std::int64_t i = 0; i < count; ++i) {
      const auto rank = owner(i);
      const std::int64_t k = copies_.message_start(rank)++;
      copies_.places[k] = static_cast<I>(place_of(i));
      wanted[k] = static_cast<I>(row_of(i) - first_row[rank]);
    }
    for (int rank = 0; rank < size; ++rank) rows_.message_count(rank) = 1, rows_.message_start(rank) = rank;
    std::int64_t* const ones = &rows_.message_count(0);
    all.exchange(&copies_.count(0), ones, &rows_.message_start(0), &rows_.count(0), ones, &rows_.message_start(0));
    rows_.find_starts(size, 1);
    if (const int error = agree_on_memory(record, rows_.places.allocate(rows_.total(size), memory)); error != status::done)
      return error;
    copies_.find_starts(size, 1);
    all.exchange(wanted.data(), &copies_.message_count(0), &copies_.message_start(0), rows_.places.data(),
                 &rows_.message_count(0), &rows_.message_start(0));
    return status::done;
  }

  // Numbers in the messages, for each column.
  std::int64_t message_length() const { return rows_.places.size() + copies_.places.size(); }

  // `messages` has room for all columns. `scaling`: a factor for each of the process's rows, or null.
  template <class T>
  void fetch(const distributed::group& all, const columns_view<const T>& rows, const columns_view<T>& copies, T* messages,
             int threads, const real_of<T>* scaling = nullptr) {
    carry(
        all, rows_, [&](index_t j, I row) { return rows.values[j * rows.ld + row] * (scaling != nullptr ? scaling[row] : 1); },
        rows.count, copies_, messages, threads,
        [&](index_t j, I place, const T& value) { copies.values[j * copies.ld + place] = value; });
  }
  // use(column, place among the process's rows, value) for each copy of a row, in the order of the ranks that send it.
  template <class T, class Use>
  void give_back(const distributed::group& all, const columns_view<const T>& copies, T* messages, int threads, const Use& use) {
    carry(
        all, copies_, [&](index_t j, I place) { return copies.values[j * copies.ld + place]; }, copies.count, rows_, messages,
        threads, use);
  }

 private:
  // One end of the way: places by process, and the same for messages of several columns.
  struct side {
    array<I> places;
    array<std::int64_t> numbers;

    [[nodiscard]] bool allocate(std::int64_t length, int size, memory_use& memory) {
      return places.allocate(length, memory) && numbers.allocate(3 * std::int64_t{size}, memory, 0);
    }
    std::int64_t& count(std::int64_t rank) const { return numbers[rank]; }
    std::int64_t& message_count(std::int64_t rank) const { return numbers[numbers.size() / 3 + rank]; }
    std::int64_t& message_start(std::int64_t rank) const { return numbers[2 * numbers.size() / 3 + rank]; }
    std::int64_t total(int size) const { return std::accumulate(&count(0), &count(0) + size, std::int64_t{0}); }
    void find_starts(int size, index_t columns) const {
      std::int64_t start = 0;
      for (int rank = 0; rank < size; ++rank) {
        message_count(rank) = columns * count(rank);
        message_start(rank) = start;
        start += message_count(rank);
      }
    }
    // visit(number in the messages, column, place)
    template <class Visit>
    void each(int size, index_t columns, int threads, const Visit& visit) const {
      run_team(static_cast<int>(std::min<index_t>(threads, columns)), [&](int thread, int team) {
        const I* next = places.data();
        for (int rank = 0; rank < size; next += count(rank++)) {
          for (index_t j = thread; j < columns; j += team) {
            const std::int64_t start = message_start(rank) + j * count(rank);
            for (std::int64_t k = 0; k < count(rank); ++k) visit(start + k, j, next[k]);
          }
        }
      });
    }
  };

  template <class T, class Value, class Use>
  static void carry(const distributed::group& all, const side& from, const Value& value, index_t columns, const side& to,
                    T* messages, int threads, const Use& use) {
    const int size = all.size();
    from.find_starts(size, columns);
    to.find_starts(size, columns);
    T *const out = messages, *const in = messages + from.places.size() * columns;
    from.each(size, columns, threads, [&](std::int64_t number, index_t j, I place) { out[number] = value(j, place); });
    all.exchange(out, &from.message_count(0), &from.message_start(0), in, &to.message_count(0), &to.message_start(0));
    to.each(size, columns, threads, [&](std::int64_t number, index_t j, I place) { use(j, place, in[number]); });
  }

  side rows_, copies_;
};

}  // namespace nuq::solver
