#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <new>

#include "direct_solver/disk/nameless_file.hpp"
#include "platform/core/solver/records.hpp"

// Keeps a factor on disk, and what its factorisation reads of the matrix, in one file. Each kind of data has a piece of it, and
// a panel's data stand there where they would stand in one array for all panels: so the store needs no directory, and a run of
// panels is one transfer.
//
// Rows and values are read into a buffer of the caller. It may begin with the panels of some nodes of the dissection, which
// stay there while they are worked on; the rest is the window, which holds one run of panels at a time.
namespace nuq::solver {

// Callers hear of no other error of a transfer.
constexpr int as_status(int result) { return is_transfer_error(result) ? +status::disk_failed : result; }

// Numbers as the drivers pass them. U has data of its own only in LU, scale indices are there only for scaled matrices.
enum class panel_data : int {
  rows = 1,
  values = 2,
  u_values = 3,
  targets = 4,
  u_targets = 5,
  sources = 6,
  u_sources = 7,
  scale_indices = 8,
  u_scale_indices = 9,
  ancestors = 10,
  ancestor_rows = 11,
};

// Where the data of each panel start, from 1: as a list by panel says, or one by column.
template <class I>
class panel_starts {
 public:
  panel_starts() = default;
  template <class Place>  // position or I, which may be the same
  explicit panel_starts(const Place* start, const I* first_column = nullptr) : first_column_(first_column) {
    if constexpr (sizeof(Place) == sizeof(position)) {
      wide_ = start;
    } else {
      narrow_ = start;
    }
  }
  // Of the panel after the last one too.
  position operator()(I panel) const {
    const I at = (first_column_ != nullptr ? first_column_[panel - 1] : panel) - 1;
    return wide_ != nullptr ? wide_[at] : narrow_[at];
  }
  // Rows of the panel's block of values. A list has one column.
  position height(I panel) const {
    if (first_column_ == nullptr) return (*this)(panel + 1) - (*this)(panel);
    const I column = first_column_[panel - 1];
    return wide_ != nullptr ? wide_[column] - wide_[column - 1] : narrow_[column] - narrow_[column - 1];
  }
  // Panels from `panel` up to `end`, or down to it, whose data fit into `room` numbers. 0: not even one.
  I count_that_fit(I panel, I end, position room) const {
    const position from = (*this)(panel), to = (*this)(panel + 1);
    const I step = panel <= end ? 1 : -1;
    I last = panel - step;
    while (last != end && (step > 0 ? (*this)(last + 2) - from : to - (*this)(last - 1)) <= room) last += step;
    return std::abs(last - panel + step);
  }

 private:
  const position* wide_ = nullptr;
  const I* narrow_ = nullptr;
  const I* first_column_ = nullptr;
};

// Panels that stand in a buffer one behind the other, as they do in the file.
template <class I>
struct panel_run {
  I first = 1, last = 0;
  position shift = 0;  // what a place in the file loses on its way to the buffer

  bool has(I panel) const { return first <= panel && panel <= last; }
};

// Where the panels of each node of the dissection stand in a buffer, and where the window begins, both from 1. Nodes count
// from 1.
struct node_places {
  const position* node = nullptr;
  const position* window = nullptr;
};

// One kind of data. Errors are those of `transfer`.
template <class I>
class panel_stream {
 public:
  static constexpr int most_nodes = 16;  // in a buffer at a time

  // What it will keep. `start` must stay as long as the stream. `size`: bytes of a number.
  void describe(I panels, const panel_starts<I>& start, std::int64_t size) {
    start_ = start;
    size_ = size;
    bytes_ = (start(panels + 1) - 1) * size;
    forget();
  }
  std::int64_t bytes() const { return bytes_; }
  // Where, from the byte `begin` on.
  void stand_in(nameless_file* file, std::int64_t begin) {
    file_ = file;
    begin_ = begin;
  }
  void move_to(nameless_file* file) { file_ = file; }
  int error() const { return file_ != nullptr ? file_->error() : transfer::done; }
  const panel_starts<I>& start() const { return start_; }

  [[nodiscard]] int write(I panel, position count, const void* from) {
    return file_->write(from, count * size_, place_of(panel));
  }
  // One after the other, without a trace in the buffer.
  [[nodiscard]] int read(I first, I last, void* to) {
    return file_->read(to, (start_(last + 1) - start_(first)) * size_, place_of(first));
  }
  void announce(I first, I last) const { file_->announce((start_(last + 1) - start_(first)) * size_, place_of(first)); }
  // The last `rows` of `height` rows of each column.
  [[nodiscard]] int read_rows(I panel, position rows, position height, position columns, void* to) {
    char* column = static_cast<char*>(to);
    std::int64_t at = place_of(panel) + (height - rows) * size_;
    if (rows == height) return file_->read(to, rows * columns * size_, at);
    for (position j = 0; j < columns; ++j, at += height * size_, column += rows * size_) {
      if (const int error = file_->read(column, rows * size_, at); error != transfer::done) return error;
    }
    return transfer::done;
  }

  // From here on the caller's buffer has room for `length` numbers, and nothing is in it.
  void use_buffer(position length, const node_places& places = {}) {
    buffer_length_ = length;
    places_ = places;
    forget();
  }
  void forget() {
    window_ = {};
    node_count_ = 0;
    window_place_ = 1;
  }
  // The panels of these nodes stand in the buffer now, until the next call. `pairs`: first and last panel of each node.
  [[nodiscard]] bool hold_nodes(int count, const I* nodes, const I* pairs) {
    forget();
    if (count > most_nodes) return false;
    node_count_ = count;
    for (int i = 0; i < node_count_; ++i) {
      const I first = pairs[2 * (nodes[i] - 1)], last = pairs[2 * (nodes[i] - 1) + 1];
      nodes_[i] = {first, last, first <= last ? start_(first) - places_.node[nodes[i] - 1] : 0};
    }
    window_place_ = places_.window[nodes[0] - 1];
    return true;
  }

  // How many panels the window can take: see panel_starts.
  I count_that_fit(I panel, I end) const { return start_.count_that_fit(panel, end, buffer_length_ - window_place_ + 1); }
  position buffer_length() const { return buffer_length_; }
  // Where the next run goes, from 1.
  position window_place() const { return window_place_; }
  // The window has these panels and no others. `to` is its place in the caller's buffer.
  [[nodiscard]] int read_window(I first, I last, void* to) {
    window_ = {};
    if (start_(last + 1) - start_(first) > buffer_length_ - window_place_ + 1) return transfer::no_window;
    const int error = read(first, last, to);
    if (error == transfer::done) window_ = {first, last, start_(first) - window_place_};
    return error;
  }

  // Where the panel's data begin in the buffer, from 1; 0 if they aren't there. Many threads may ask.
  position place(I panel) const {
    if (window_.has(panel)) return start_(panel) - window_.shift;
    for (int i = 0; i < node_count_; ++i) {
      if (nodes_[i].has(panel)) return start_(panel) - nodes_[i].shift;
    }
    return 0;
  }

 private:
  std::int64_t place_of(I panel) const { return begin_ + (start_(panel) - 1) * size_; }

  nameless_file* file_ = nullptr;
  std::int64_t begin_ = 0, bytes_ = 0;
  panel_starts<I> start_;
  std::int64_t size_ = 0;
  position buffer_length_ = 0;
  position window_place_ = 1;
  node_places places_;
  panel_run<I> window_;
  std::array<panel_run<I>, most_nodes> nodes_;
  int node_count_ = 0;
};

// A file for streams that know what they will keep, one behind the other. An error of `transfer`, or of memory.
template <class I>
[[nodiscard]] int open_together(std::unique_ptr<nameless_file>& file, const char* folder,
                                std::initializer_list<panel_stream<I>*> streams) {
  file.reset(new (std::nothrow) nameless_file);
  if (file == nullptr) return status::out_of_memory;
  std::int64_t end = 0;
  for (panel_stream<I>* stream : streams) {
    stream->stand_in(file.get(), end);
    end += stream->bytes();
  }
  return file->reserve(folder, end);
}

template <class I>
class panel_store {
 public:
  panel_stream<I>& operator[](panel_data kind) { return streams_[static_cast<int>(kind) - 1]; }
  const panel_stream<I>& operator[](panel_data kind) const { return streams_[static_cast<int>(kind) - 1]; }

  // Once all streams know what they will keep. The values come last, since only they change.
  [[nodiscard]] int open(const char* folder) {
    using enum panel_data;
    const auto at = [&](panel_data kind) { return &(*this)[kind]; };
    return open_together<I>(file_, folder,
                            {at(rows), at(targets), at(u_targets), at(sources), at(u_sources), at(scale_indices),
                             at(u_scale_indices), at(ancestors), at(ancestor_rows), at(values), at(u_values)});
  }
  // Before a factorisation writes other values. A forked child gets a file of its own then.
  [[nodiscard]] int begin_changes(const char* folder) {
    if (file_->is_own()) return file_->begin_changes();
    std::unique_ptr<nameless_file> own(new (std::nothrow) nameless_file);
    if (own == nullptr) return status::out_of_memory;
    const std::int64_t values = (*this)[panel_data::values].bytes() + (*this)[panel_data::u_values].bytes();
    std::int64_t all = 0;
    for (const panel_stream<I>& stream : streams_) all += stream.bytes();
    if (const int error = own->reserve(folder, all); error != transfer::done) return error;
    if (const int error = own->copy_from(*file_, all - values); error != transfer::done) return error;
    for (panel_stream<I>& stream : streams_) stream.move_to(own.get());
    file_ = std::move(own);
    return transfer::done;
  }
  // Before each factorisation and solve: what failed in the last one may work now.
  void forget_errors() {
    if (file_ != nullptr) file_->forget_error();
  }

 private:
  std::unique_ptr<nameless_file> file_;
  std::array<panel_stream<I>, 11> streams_;
};

}  // namespace nuq::solver
