#pragma once

#include <nuq/service.h>

#include <algorithm>
#include <cmath>

#include "blas/common_range.hpp"
#include "blas/magnitude.hpp"
#include "blas/shared_kernels.hpp"
#include "blas/split.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/barrier.hpp"
#include "threading/paying_threads.hpp"

// Householder factorization of a panel, reflector by reflector, with the panel's long side cut among the members of a team.
//
// A panel has few long lines: the columns of a tall one, the rows of a wide one. Before reflector i is known, one product of
// all lines with line i gives nearly everything that it needs: the squared norm of what is to be eliminated, what the reflector
// does to the lines behind, and how it joins the earlier ones in their triangular factor. The members add up their parts of
// that product once a line, in order of their ranks.
namespace nuq {

// The columns of a matrix. In all kinds of lines `places` count along a line.
template <class T>
struct column_lines {
  T* a;
  index_t lda;

  static constexpr bool reflects_single_elements = true;  // a complex one becomes real
  T& at(index_t place, index_t line) const { return a[place + line * lda]; }
  T adjoint_at(index_t place, index_t line) const { return conjugate(at(place, line)); }
  T* open(index_t line, range) const { return &at(0, line); }
  void close(index_t, range) const {}

  void multiply(range places, range lines, const T* x, T* products) const {
    const T one = 1, zero = 0;
    const index_t unit = 1;
    xgemv("C", &places.length, &lines.length, &one, &at(places.start, lines.start), &lda, x + places.start, &unit, &zero,
          products + lines.start, &unit);
  }
  void add_product(range places, range lines, const T* x, const T* factors) const {
    const T one = 1;
    const index_t unit = 1;
    xgerc(&places.length, &lines.length, &one, x + places.start, &unit, factors + lines.start, &unit,
          &at(places.start, lines.start), &lda);
  }
};

// The rows of a matrix, each as the conjugate that its factorization is about. The line in work stands in a buffer.
template <class T>
struct row_lines {
  T* a;
  index_t lda;
  T* buffer;

  static constexpr bool reflects_single_elements = false;
  T& at(index_t place, index_t line) const { return a[line + place * lda]; }
  T adjoint_at(index_t place, index_t line) const { return at(place, line); }
  T* open(index_t line, range places) const {
    for (index_t i = places.start; i < places.end(); ++i) buffer[i] = conjugate(at(i, line));
    return buffer;
  }
  void close(index_t line, range places) const {
    for (index_t i = places.start; i < places.end(); ++i) at(i, line) = conjugate(buffer[i]);
  }

  void multiply(range places, range lines, const T* x, T* products) const {
    const T one = 1, zero = 0;
    const index_t unit = 1;
    xgemv("N", &lines.length, &places.length, &one, &at(places.start, lines.start), &lda, x + places.start, &unit, &zero,
          products + lines.start, &unit);
  }
  void add_product(range places, range lines, const T* x, const T* factors) const {
    const T one = 1;
    const index_t unit = 1;
    xgerc(&lines.length, &places.length, &one, factors + lines.start, &unit, x + places.start, &unit,
          &at(places.start, lines.start), &lda);
  }
};

enum class panel_order { first_to_last, last_to_first };  // the latter for QL: heads stand at the panel's end

struct panel_shape {
  index_t length, lines;
  panel_order order = panel_order::first_to_last;
};

template <class T, class Lines>
class reflector_panel {
 public:
  // Where the products with line i are added up: from `first` + i * `step` on, an element for each line.
  struct sums {
    T* first;
    index_t step;
  };
  // The triangular factor. It may share its columns with the sums; without an address none is made.
  struct factor {
    T* t;
    index_t ldt;
  };

  // `parts` holds the products of all members but the first, an element for each line. Below `threshold` a squared norm is
  // calculated again.
  reflector_panel(Lines lines, panel_shape panel, T* tau, factor joined, sums sum, T* parts, real_of<T> threshold)
      : lines_(lines), panel_(panel), tau_(tau), joined_(joined), sum_(sum), parts_(parts), threshold_(threshold) {}

  // Every member calls this with its places. Rank 0 has those at which the reflectors begin.
  void reduce(int rank, int size, range places) {
    const index_t reflectors = std::min(panel_.length, panel_.lines);
    for (index_t step = 0; step < reflectors; ++step) {
      const line_plan line = plan(is_forward() ? step : reflectors - 1 - step);
      const range own = common(line.vector, places), own_tail = common(line.tail, places);
      T* const x = lines_.open(line.number, own);
      T* const products = products_of(line);
      multiply(own_tail, line, x, rank == 0 ? products : part_of_rank(rank));
      nuq_barrier_wait(&meeting_, rank, size);
      if (rank == 0) make_reflector(line, x, products, size);
      nuq_barrier_wait(&meeting_, rank, size);
      const index_t unit = 1;
      if (scale_ != T{1}) xscal(&own_tail.length, &scale_, x + own_tail.start, &unit);
      if (own.length > 0 && line.behind.length > 0) lines_.add_product(own, line.behind, x, products);
      lines_.close(line.number, own);
      nuq_barrier_wait(&meeting_, rank, size);
      if (rank == 0) finish(line, products);  // the others go on: they read none of this
    }
  }

 private:
  struct line_plan {
    index_t number, head;        // the head's place is where the vector has its 1
    range vector, tail;          // places with and without the head
    range used, before, behind;  // lines: those that meet the reflector at all, with earlier reflectors, still to be reduced
  };

  bool is_forward() const { return panel_.order == panel_order::first_to_last; }

  line_plan plan(index_t i) const {
    const range up_to{0, i}, from{i + 1, panel_.lines - i - 1};
    if (!is_forward()) {
      const index_t head = panel_.length - panel_.lines + i;
      return {i, head, {0, head + 1}, {0, head}, {0, panel_.lines}, from, up_to};
    }
    const range vector{i, panel_.length - i}, tail{i + 1, panel_.length - i - 1};
    const index_t first_used = joined_.t ? 0 : i;
    return {i, i, vector, tail, {first_used, panel_.lines - first_used}, up_to, from};
  }

  T* products_of(const line_plan& line) const { return sum_.first + line.number * sum_.step; }
  T* part_of_rank(int rank) const { return parts_ + (rank - 1) * panel_.lines; }

  void multiply(range places, const line_plan& line, const T* x, T* products) const {
    if (places.length > 0) {
      lines_.multiply(places, line.used, x, products);
    } else {
      std::fill_n(products + line.used.start, line.used.length, T{});
    }
  }

  // 1 when the products can't stand for those with the finished vector.
  index_t checkvec(const line_plan& line, const T* products) const {
    using R = real_of<T>;
    const R norm2 = std::real(products[line.number]);
    if (!(norm2 >= threshold_)) return 1;
    // A sum this small may have lost terms that weren't representable, unless its line has an element that is large enough.
    const R smallest = static_cast<R>(line.tail.length) * core::smallest_square<R>, least_element = smallest / std::sqrt(norm2);
    for (index_t i = line.used.start; i < line.used.end(); ++i) {
      const R size = abs1(products[i]);
      if (!std::isfinite(size) || (size < smallest && has_only_small(line.tail, i, least_element))) return 1;
    }
    return 0;
  }
  bool has_only_small(range places, index_t line, real_of<T> limit) const {
    bool is_zero = true;
    for (index_t place = places.start; place < places.end(); ++place) {
      const real_of<T> size = abs1(lines_.at(place, line));
      if (size >= limit) return false;
      is_zero = is_zero && size == 0;
    }
    return !is_zero;
  }

  // Leaves in `products` the factors by which the vector is added to each line, -tau A^H v.
  void make_reflector(const line_plan& line, T* x, T* products, int size) {
    for (int rank = 1; rank < size; ++rank) {
      const T* const part = part_of_rank(rank);
      for (index_t i = line.used.start; i < line.used.end(); ++i) products[i] += part[i];
    }
    const index_t unit = 1, order = line.vector.length;
    T &norm2 = products[line.number], &tau = tau_[line.number];
    index_t flag = checkvec(line, products);
    if (order == 1 && !Lines::reflects_single_elements) {
      tau = 0;
      norm2 = 1;
      x[line.head] = lines_.at(line.head, line.number);  // without a reflector it stays as it is, not as its conjugate
    } else {
      core::larfgn(&order, x + line.head, x + line.tail.start, &unit, &norm2, &tau, &flag);
    }
    scale_ = norm2;
    diagonal_ = std::exchange(x[line.head], T{1});
    if (flag > 0) {
      lines_.multiply(line.vector, line.used, x, products);
      for (index_t i = line.used.start; i < line.used.end(); ++i) products[i] *= -tau;
    } else {
      for (index_t i = line.used.start; i < line.used.end(); ++i) {
        products[i] = -tau * (scale_ * products[i] + lines_.adjoint_at(line.head, i));
      }
    }
  }

  void finish(const line_plan& line, const T* products) {
    lines_.at(line.head, line.number) = diagonal_;
    if (!joined_.t) return;
    const index_t unit = 1, first = line.before.start, ldt = joined_.ldt;
    T* const column = joined_.t + line.number * ldt;
    if (column != products) std::copy_n(products + first, line.before.length, column + first);
    column[line.number] = tau_[line.number];
    if (line.before.length == 0) return;
    xtrmv(is_forward() ? "U" : "L", "N", "N", &line.before.length, joined_.t + first + first * ldt, &ldt, column + first,
          &unit);
  }

  const Lines lines_;
  const panel_shape panel_;
  T* const tau_;
  const factor joined_;
  const sums sum_;
  T* const parts_;
  const real_of<T> threshold_;
  nuq_barrier meeting_;
  T scale_{}, diagonal_{};  // of the reflector in work
};

// Threads meet three times a line, which takes longer than they gain by sharing a short panel.
struct shortest_panel {
  double base = 0, by_lines = 0;  // its length is the former, and the latter divided by the number of lines
};

// How many of `threads` reduce a panel. The first member has the whole diagonal, so shares must be longer than the panel is
// wide. If those of all threads aren't, the `largest` team for which they are will do, unless the caller wants a fixed one.
inline int panel_team(int threads, bool shares_suffice, index_t largest, panel_shape panel, shortest_panel shortest = {}) {
  if (threads > 1 && !shares_suffice) {
    const bool may_shrink = nuq_serv_get_dynamic() != 0 && largest < threads;
    threads = may_shrink ? static_cast<int>(largest) : 1;
  }
  const auto length = static_cast<double>(panel.length), lines = static_cast<double>(panel.lines);
  if (nuq_core_least_share > 0 && length < shortest.base + shortest.by_lines / lines) return 1;
  return paying_threads(threads, 3 * length * lines * lines, 0);
}

}  // namespace nuq
