#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

#include "platform/core/solver/ordering/gain_queue.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {
// The logarithm makes the largest product the cheapest sum: an entry costs what it is smaller than the largest one of its
// column. All numbers count from 0 here.
template <class I>
struct cost_matrix {
  I count;
  work_array<I> start, column;
  work_array<double> cost;
  work_array<double> largest;  // of each column, as a logarithm; 0 for an empty one
  double dearest = 0;          // of all entries

  // `values` null: all entries have the same.
  template <class T>
  bool read(I n, const I* row_start, const I* columns, const T* values, bool one_triangle) {
    count = n;
    start = make_work<I>(n + std::int64_t{2});
    largest = make_work<double>(n);
    const I entries = row_start[n] - 1;
    const auto sizes = make_work<double>(entries);
    if (!start || !largest || !sizes) return false;
    for (I p = 0; p < entries; ++p) sizes[p] = values != nullptr ? std::log2(static_cast<double>(std::abs(values[p]))) : 0;
    const auto for_each_entry = [&](const auto& visit) {
      for (I i = 0; i < n; ++i)
        for (I p = row_start[i] - 1; p < row_start[i + 1] - 1; ++p) {
          if (!std::isfinite(sizes[p])) continue;
          const I j = columns[p] - 1;
          visit(i, j, sizes[p]);
          if (one_triangle && i != j) visit(j, i, sizes[p]);
        }
    };
    std::fill_n(start.get(), n + 2, I{0});
    std::fill_n(largest.get(), n, -std::numeric_limits<double>::infinity());
    for_each_entry([&](I i, I j, double size) {
      ++start[i + 2];
      largest[j] = std::max(largest[j], size);
    });
    std::partial_sum(start.get(), start.get() + n + 2, start.get());
    column = make_work<I>(start[n + 1]);
    cost = make_work<double>(start[n + 1]);
    if (!column || !cost) return false;
    for_each_entry([&](I i, I j, double size) {
      column[start[i + 1]] = j;
      dearest = std::max(dearest, largest[j] - size);
      cost[start[i + 1]++] = largest[j] - size;
    });
    std::replace(largest.get(), largest.get() + n, -std::numeric_limits<double>::infinity(), 0.0);
    return true;
  }

  // The diagonal then counts as larger than it is, by a power of two.
  void favour_diagonal(double exponent) {
    for (I i = 0; i < count; ++i)
      for (I p = start[i]; p < start[i + 1]; ++p)
        if (column[p] == i) cost[p] -= exponent;
  }
};

// Pairs rows and columns at the least cost. Prices on both sides prove it: no entry costs less than its row's and its column's
// price together, and those of the pairs cost just that. Each row finds its column along the cheapest way through the pairs
// that stand already.
template <class I>
class assignment {
 public:
  explicit assignment(const cost_matrix<I>& costs) : a_(costs) {}

  bool allocate() {
    const std::int64_t n = a_.count;
    prices_ = make_work<double>(4 * n);
    numbers_ = make_work<I>(7 * n);
    if (!prices_ || !numbers_) return false;
    row_price_ = prices_.get(), column_price_ = row_price_ + n, distance_ = column_price_ + n, gain_ = distance_ + n;
    row_of_ = numbers_.get(), column_of_ = row_of_ + n, reached_from_ = column_of_ + n, heap_ = reached_from_ + n;
    place_ = heap_ + n, reached_ = place_ + n, turn_ = reached_ + n;
    return true;
  }

  // Rows choose in the order in which they stand. Where that leaves some that have to look through many others, it takes less
  // time to begin anew, with another order and better prices. Those that are left then search in the usual order again, since
  // free columns are mostly near, and where entries are alike, the pivots are better. But it may take many times as long as a
  // random one, which keeps some free columns near for the last rows. That shows only on the way: both take turns, longer each
  // time.
  I run() {
    const std::int64_t n = a_.count;
    std::iota(turn_, turn_ + n, I{0});
    std::fill_n(column_price_, n, 0.0);
    take_columns();
    if (!find_columns_in_order(10 * n)) {
      sort_turns();
      price_columns();
      take_columns();
      std::int64_t may_reach = 10 * n;
      while (!find_columns_in_order(may_reach) && !find_columns_at_random(may_reach)) may_reach *= 10;
    }
    return a_.count - static_cast<I>(std::count(column_of_, column_of_ + n, none));
  }

  I row_of(I j) const { return row_of_[j]; }
  I column_of(I i) const { return column_of_[i]; }
  double row_price(I i) const { return row_price_[i]; }
  double column_price(I j) const { return column_price_[j]; }

  // More than a tenth of all rows don't get their own column.
  bool exchanges_many() const {
    I exchanged = 0;
    for (I i = 0; i < a_.count; ++i) exchanged += column_of_[i] != i;
    return exchanged > a_.count / 10;
  }

  // Rows and columns for which nothing was found.
  void pair_the_rest() {
    for (I i = 0, j = 0; i < a_.count; ++i) {
      if (column_of_[i] != none) continue;
      while (row_of_[j] != none) ++j;
      pair(i, j);
    }
  }

  // A pair's prices may move against each other as far as the other entries of its row and of its column leave room. In the
  // middle of that, entries that couple two parts weakly stay small on both sides. Where one side has no others, the prices
  // come as near to each other as they can.
  void center_prices() {
    constexpr int most_rounds = 3;
    constexpr double little = 1, weak = 20;  // a factor of 2, and a millionth
    if (a_.dearest < weak) return;
    for (int round = 0; round < most_rounds && move_to_the_middle() > little; ++round);
  }
  // Rows that have too few columns between them outbid each other without end. Then prices tell nothing, and each entry is as
  // large as it is.
  void forget_prices() {
    std::fill_n(row_price_, a_.count, 0.0);
    std::copy_n(a_.largest.get(), a_.count, column_price_);
  }

 private:
  static constexpr I none = -1;
  static constexpr double infinite = std::numeric_limits<double>::infinity();

  // All pairs at once, each half of its way: two that are tied to each other share it. Answers with the longest way.
  double move_to_the_middle() {
    double longest = 0;
    double *const in_row = distance_, *const in_column = gain_;
    std::fill_n(in_column, a_.count, infinite);
    for (I i = 0; i < a_.count; ++i) {
      double least = infinite;
      const double own = std::exchange(column_price_[column_of_[i]], -infinite);  // the pair itself leaves all room
      for (I p = a_.start[i]; p < a_.start[i + 1]; ++p) {
        const double room = above_prices(i, p);
        double& in_own_column = in_column[a_.column[p]];
        in_own_column = std::min(in_own_column, room);
        least = std::min(least, room);
      }
      column_price_[column_of_[i]] = own;
      in_row[i] = least;
    }
    for (I i = 0; i < a_.count; ++i) {
      double &own = row_price_[i], &other = column_price_[column_of_[i]];
      const double up = in_row[i], down = in_column[column_of_[i]];
      const double way = std::isfinite(up - down) ? (up - down) / 2 : std::clamp((other - own) / 2, -down, up);
      own += way / 2;
      other -= way / 2;
      longest = std::max(longest, std::abs(way));
    }
    return longest;
  }

  // Quickly, which leaves some rows without one.
  void take_columns() {
    const I n = a_.count;
    std::fill_n(row_of_, n, none);
    std::fill_n(column_of_, n, none);
    std::fill_n(row_price_, n, 0.0);
    std::fill_n(distance_, n, infinite);
    for (I k = 0; k < n; ++k)
      for (I next = turn_[k], steps = 0; next != none && steps < 100; ++steps) next = take_cheapest_column(next);
  }

  // For the rows that are left. False: that reached more columns than it may, and some rows may still have none.
  bool find_columns_in_order(std::int64_t may_reach) {
    std::iota(turn_, turn_ + a_.count, I{0});
    return find_columns(may_reach);
  }
  bool find_columns_at_random(std::int64_t may_reach) {
    std::iota(turn_, turn_ + a_.count, I{0});
    ordering::random_numbers(1).shuffle(turn_, a_.count);
    return find_columns(may_reach);
  }
  bool find_columns(std::int64_t may_reach) {
    for (I k = 0; k < a_.count && may_reach >= 0; ++k)
      if (column_of_[turn_[k]] == none) find_column(turn_[k], may_reach);
    return may_reach >= 0;
  }

  // Rows with the most to lose come first. Where entries change little by little, as along the steps of a control problem,
  // each row would else look through all those before it for the one that loses least.
  void sort_turns() {
    double* const most_loss = gain_;
    for (I i = 0; i < a_.count; ++i) {
      const double *const first = a_.cost.get() + a_.start[i], *const end = a_.cost.get() + a_.start[i + 1];
      const auto [least, most] = std::minmax_element(first, end);
      most_loss[i] = first != end ? *most - *least : 0;
    }
    std::sort(turn_, turn_ + a_.count,
              [&](I a, I b) { return most_loss[a] != most_loss[b] ? most_loss[a] > most_loss[b] : a < b; });
  }

  // Costs are those of columns that are scaled by their largest entry, and begin without prices. Where rows have units of their
  // own, the prices that rows scaled before would bring are nearer to the end: the sum over rows and columns is larger. In
  // symmetric matrices both sums are equal, but for rounding.
  void price_columns() {
    double gained = 0;
    std::fill_n(column_price_, a_.count, infinite);
    for (I i = 0; i < a_.count; ++i) {
      if (a_.start[i] == a_.start[i + 1]) continue;
      double largest = -infinite, least = infinite;
      for (I p = a_.start[i]; p < a_.start[i + 1]; ++p) {
        largest = std::max(largest, a_.largest[a_.column[p]] - a_.cost[p]);
        least = std::min(least, a_.cost[p]);
      }
      gained -= largest + least;
      for (I p = a_.start[i]; p < a_.start[i + 1]; ++p) {
        double& price = column_price_[a_.column[p]];
        price = std::min(price, largest + a_.cost[p]);
      }
    }
    std::replace(column_price_, column_price_ + a_.count, infinite, 0.0);  // no entries
    gained = std::accumulate(column_price_, column_price_ + a_.count, gained);
    if (gained < 1) std::fill_n(column_price_, a_.count, 0.0);
  }

  void pair(I i, I j) { row_of_[j] = i, column_of_[i] = j; }
  double above_prices(I i, I p) const { return a_.cost[p] - row_price_[i] - column_price_[a_.column[p]]; }

  // Takes the cheapest column, and raises its price until the second cheapest would do as well. The answer is the row that had
  // it before. Of equal columns a row takes its own: exchanges make a symmetric pattern unsymmetric. Quick, but rows that want
  // the same columns outbid each other for long: most are settled so, not all.
  I take_cheapest_column(I i) {
    I cheapest = none;
    double least = infinite, second = infinite;
    for (I p = a_.start[i]; p < a_.start[i + 1]; ++p) {
      const double cost = a_.cost[p] - column_price_[a_.column[p]];
      if (cost < least || (cost == least && a_.column[p] == i))
        second = least, least = cost, cheapest = a_.column[p];
      else
        second = std::min(second, cost);
    }
    if (cheapest == none) return none;
    row_price_[i] = least;
    const I before = row_of_[cheapest];
    if (second == infinite || second == least) {
      if (before == none) pair(i, cheapest);
      return none;
    }
    row_price_[i] = second;
    column_price_[cheapest] -= second - least;
    if (before != none) column_of_[before] = none;
    pair(i, cheapest);
    return before;
  }

  // Takes from `may_reach` how many columns it has reached.
  void find_column(I first, std::int64_t& may_reach) {
    ordering::gain_queue<I, double> near;  // columns whose rows could look for another one; the nearest gains most
    near.use(heap_, place_, gain_);
    I reached = 0, end = none;
    double to_end = infinite, so_far = 0;
    for (I i = first;;) {
      for (I p = a_.start[i]; p < a_.start[i + 1]; ++p) {
        const I j = a_.column[p];
        const double distance = so_far + std::max(above_prices(i, p), 0.0);
        if (distance >= distance_[j] || distance >= to_end) continue;
        const bool is_new = distance_[j] == infinite;
        if (is_new) reached_[reached++] = j;
        reached_from_[j] = i;
        if (row_of_[j] == none)
          to_end = distance, end = j;
        else if (is_new)
          near.add(j, -distance);
        else
          near.change(j, distance_[j] - distance);
        distance_[j] = distance;
      }
      if (near.empty() || -near.gain(near.best()) >= to_end) break;
      const I nearest = near.best();
      near.remove(nearest);
      so_far = std::max(so_far, distance_[nearest]);  // rounding may have let a farther one pass: no way leads back
      i = row_of_[nearest];
    }
    may_reach -= reached;
    if (end != none) {
      row_price_[first] += to_end;
      for (I k = 0; k < reached; ++k) {
        const I j = reached_[k];
        if (row_of_[j] == none || distance_[j] >= to_end) continue;
        column_price_[j] += distance_[j] - to_end;
        row_price_[row_of_[j]] += to_end - distance_[j];
      }
      for (I j = end, next; j != none; j = next) {
        const I i = reached_from_[j];
        next = column_of_[i];
        pair(i, j);
      }
    }
    // Where no way ends, none that comes by here later does either.
    for (I k = 0; k < reached; ++k) distance_[reached_[k]] = end != none ? infinite : -infinite;
  }

  const cost_matrix<I>& a_;
  work_array<double> prices_;
  work_array<I> numbers_;
  double *row_price_, *column_price_, *distance_, *gain_;
  I *row_of_, *column_of_, *reached_from_, *heap_, *place_, *reached_, *turn_;
};

}  // namespace nuq::solver
