/*
 * Works out how the matrix values of each process get to the processes that factor them. The own
 * entries are first placed in the factor as a whole, then sorted by the owner of their panel, and
 * at last each owner is told the places it will receive. What stays is the route in the record:
 * the sender's list of entries and the receiver's list of places, in matching order. Later steps
 * can then send bare values along it, as often as the values change. All processes must call run()
 * together.
 */
#pragma once

#include "direct_solver/processes/analysis/together.hpp"
#include "platform/core/solver/analysis/value_places.hpp"

namespace nuq::solver {

// Finds for each of the process's entries who factors its panel, and tells them the places.
template <class I>
class route_search {
 public:
  explicit route_search(distributed_record<I>& record)
      : record_(record), whole_(record.whole), all_(record.processes), tree_(record.tree()) {}

  int run() {
    // The places must be found first, as the sorting reads the map they leave in whole_. The
    // agreement keeps a process without memory from missing the exchange.
    if (const int error = agree_on_memory(record_, find_places() && sort_by_owner()); error != status::done) return error;
    value_route<I>& route = record_.route;
    const int size = all_.size();
    // Each process sends one number to every other, the one at the other's rank. The sorting used
    // ranks_ for its write positions, so it is filled anew.
    for (int rank = 0; rank < size; ++rank) ones_[rank] = 1, ranks_[rank] = rank;
    all_.exchange(route.send_count.data(), ones_.data(), ranks_.data(), route.receive_count.data(), ones_.data(),
                  ranks_.data());
    std::int64_t received = 0;
    for (int rank = 0; rank < size; ++rank) {
      // Received counts 2, 0, 3 give the starts 0, 2, 2 and room for 5 places.
      route.receive_start[rank] = received;
      received += route.receive_count[rank];
    }
    // How much arrives differs between processes, so this memory needs an agreement of its own.
    if (const int error = agree_on_memory(record_, route.place.allocate(received, memory())); error != status::done)
      return error;
    all_.exchange(places_.data(), route.send_count.data(), route.send_start.data(), route.place.data(),
                  route.receive_count.data(), route.receive_start.data());
    return status::done;
  }

 private:
  memory_use& memory() const { return whole_.memory; }

  // As if the matrix had no other rows.
  bool find_places() {
    const own_rows<I>& own = record_.own;
    array<I> start, columns;
    if (!start.allocate(record_.order + std::int64_t{1}, memory()) || !columns.allocate(own.entries(), memory())) return false;
    for (I row = 0; row <= record_.order; ++row) {
      // Rows before the own ones get the first start and rows behind them the last, so both are
      // empty. With order 6, first row 3, and own starts 0, 2, 5 from base 0, the result is 1, 1,
      // 1, 3, 6, 6, 6.
      const I place = std::clamp<I>(row - (own.first - 1), 0, own.count);
      start[row] = own.count > 0 ? own.start[place] - own.base + 1 : 1;
    }
    for (std::int64_t e = 0; e < own.entries(); ++e) columns[e] = own.columns[e] - own.base + 1;
    matrix_pattern<I> rows{.kind = whole_.kind, .order = record_.order, .start = start.data(), .columns = columns.data()};
    rows.stores_blocks = static_cast<bool>(whole_.block_start);
    return value_places<I>(rows, whole_).write();
  }

  // A counting sort: one walk counts the entries for each owner, the second writes them. Both
  // walks must meet the same entries.
  bool sort_by_owner() {
    value_route<I>& route = record_.route;
    const int size = all_.size();
    for (array<std::int64_t>* table :
         {&route.send_count, &route.send_start, &route.receive_count, &route.receive_start, &ones_, &ranks_}) {
      if (!table->allocate(size, memory(), 0)) return false;
    }
    if (!route.entry.allocate(whole_.entries, memory()) || !places_.allocate(whole_.entries, memory())) return false;
    each_entry([&](I owner, I, position) { ++route.send_count[owner]; });
    for (int rank = 1; rank < size; ++rank) route.send_start[rank] = route.send_start[rank - 1] + route.send_count[rank - 1];
    // The next free position for each owner. A copy, because the second walk moves it on while the
    // route still needs the starts.
    std::copy_n(route.send_start.data(), size, ranks_.data());
    each_entry([&](I owner, I entry, position place) {
      route.entry[ranks_[owner]] = entry;
      places_[ranks_[owner]++] = place;
    });
    // Only now, since both walks read this map. The route takes its place.
    whole_.map_column_start.release();
    whole_.map_target.release();
    whole_.map_source.release();
    whole_.map_scale_index.release();
    whole_.u_map_column_start.release();
    whole_.u_map_target.release();
    whole_.entry_column.release();
    return true;
  }

  // visit(owner, entry, place with the owner), by columns of the factor.
  template <class Visit>
  void each_entry(const Visit& visit) const {
    const value_map<I> map = whole_.map();
    const position* const l_start = record_.value_start();
    const position* const u_start = whole_.u_column_start.data();
    // The sources of U follow those of L in one array. If L has 7 entries, the first source of U
    // is at index 7.
    const I in_l = map.column_start[whole_.order] - 1;
    for (I s = 1; s <= whole_.supernode_count; ++s) {
      const I first = whole_.first_column[s - 1], end = whole_.first_column[s], owner = tree_.owner(s);
      // Turns a place in the whole factor into one in the owner's part. If the panel starts at 101
      // in the whole and at 40 with the owner, target 105 becomes 44.
      const position l = tree_.place(l_start, owner, s) - l_start[first - 1];
      for (I k = map.column_start[first - 1] - 1; k < map.column_start[end - 1] - 1; ++k) {
        // A negative target marks an entry that goes to the mirrored place. The mark moves to the
        // entry's number, which is one-based and so never zero, and send_values() reads it there.
        const bool is_mirrored = map.target[k] < 0;
        visit(owner, is_mirrored ? -map.source[k] : map.source[k], l + std::abs(map.target[k]));
      }
      if (u_start == nullptr) continue;
      // The owner's places for U are counted on behind all its values of L, so one number tells
      // both the array and the place.
      const position u = record_.value_count(owner) + tree_.place(u_start, owner, s) - u_start[first - 1];
      for (I k = map.u_column_start[first - 1] - 1; k < map.u_column_start[end - 1] - 1; ++k)
        visit(owner, map.source[in_l + k], u + map.u_target[k]);
    }
  }

  distributed_record<I>& record_;
  solver_record<I>& whole_;
  const distributed::group& all_;
  process_tree<I> tree_;
  array<position> places_;
  array<std::int64_t> ones_, ranks_;
};

}  // namespace nuq::solver
