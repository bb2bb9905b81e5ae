#pragma once

#include "direct_solver/disk/panel_store.hpp"
#include "platform/core/solver/supernode/panel.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {

// A factor whose values stand on disk, in the order of its panels. U is never longer than L: what has room for a run of L has
// room for its U.
template <class I>
struct paged_factor {
  bool in_use = false;
  position buffer_length = 0;  // numbers of L that are in memory at a time
  std::unique_ptr<nameless_file> file;
  panel_stream<I> l, u;

  // Takes the room in `folder`. A status, or an error of `transfer`; without room for the largest panel nothing is begun.
  // `length` 0: a quarter of the factor, or more where a panel is larger.
  template <class T>
  int open(const solver_record<I>& record, const char* folder, position length) {
    in_use = false;
    const position area = record.block_size * record.block_size;
    const I* const first = record.first_column.data();
    const panel_starts<I> l_start(record.block_value_start ? record.block_value_start.data() : record.column_start.data(),
                                  first);
    position largest = 0;
    for (I s = 1; s <= record.supernode_count; ++s) largest = std::max(largest, (l_start(s + 1) - l_start(s)) * area);
    if (length == 0) length = std::max(largest, record.value_count / 4);
    if (length < largest) return status::out_of_memory;
    buffer_length = std::min(length, record.value_count);
    l.describe(record.supernode_count, l_start, area * sizeof(T));
    if (is_unsymmetric(record.kind)) {
      u.describe(record.supernode_count, panel_starts<I>(record.u_column_start.data(), first), area * sizeof(T));
    }
    if (const int error = open_together<I>(file, folder, {&l, &u}); error != transfer::done) return error;
    l.use_buffer(buffer_length / area);
    in_use = true;
    return transfer::done;
  }
};

// A run of a factor's panels in memory. Any number of windows may read at a time.
template <class T, class I>
class panel_window {
 public:
  panel_window(const factor<T, I>& all, paged_factor<I>& from) : view_(all), from_(from) {}

  [[nodiscard]] bool allocate() {
    l_ = make_work<T>(from_.buffer_length);
    if (has_u()) u_ = make_work<T>(from_.buffer_length);
    return l_ && (u_ || !has_u());
  }

  // How many panels have room, from `panel` on up to `end` or down to it.
  I count_that_fit(I panel, I end) const { return from_.l.count_that_fit(panel, end); }

  // The factor as if all of it were there, but only these panels are.
  const factor<T, I>& place(I first, I last) {
    first_ = first;
    last_ = last;
    const position area = view_.shape.size * view_.shape.size;
    view_.values = l_.get() - (from_.l.start()(first) - 1) * area;
    if (has_u()) view_.u_values = u_.get() - (from_.u.start()(first) - 1) * area;
    return view_;
  }
  // Errors of `transfer`.
  int read(I first, I last) {
    place(first, last);
    const int error = from_.l.read(first, last, l_.get());
    return error == transfer::done && has_u() ? from_.u.read(first, last, u_.get()) : error;
  }
  void announce(I first, I last) const {
    from_.l.announce(first, last);
    if (has_u()) from_.u.announce(first, last);
  }
  int write() const {
    const int error = write(from_.l, l_.get());
    return error == transfer::done && has_u() ? write(from_.u, u_.get()) : error;
  }

  const factor<T, I>& panels() const { return view_; }

 private:
  bool has_u() const { return view_.u_column_start != nullptr; }
  int write(panel_stream<I>& to, const T* values) const {
    return to.write(first_, to.start()(last_ + 1) - to.start()(first_), values);
  }

  factor<T, I> view_;
  paged_factor<I>& from_;
  work_array<T> l_, u_;
  I first_ = 1, last_ = 0;
};

}  // namespace nuq::solver
