// Right-hand sides on their way to process 0, and solutions on their way back, a column at a time.

#include "direct_solver/processes/input_output/pieces.hpp"
#include "direct_solver/processes/input_output/routines.hpp"

namespace nuq::distributed {
namespace {

// Everything here counts single numbers, not blocks. With n = 100, blocks of size 3 and 10 rows
// from row 10 on, a column has 300 numbers, of which this process holds 30 from 30 on.
struct vector_shape {
  std::int64_t length, columns;  // of the whole vectors
  range own;                     // elements of a column that this process holds

  vector_shape(std::int64_t n, std::int64_t columns, const piece_parameters& form)
      : length(n * form.block_size),
        columns(columns),
        own{form.rows.start * form.block_size, form.rows.length * form.block_size} {}
};

// -1 where a process names rows that don't exist, else -2 where one has no memory.
inline int agree_on(const group& processes, bool fits, bool has_memory) {
  return static_cast<int>(agree(processes, !fits         ? solver::status::invalid
                                           : !has_memory ? solver::status::out_of_memory
                                                         : solver::status::done));
}

// The processes' pieces of one column, of which process 0 has all.
template <class T>
class column_pieces {
 public:
  // Keeps references to the group and the shape, so both must outlive this object. `find` has to
  // return 0 before `collect` or `hand_out` may be called.
  column_pieces(const group& processes, const vector_shape& shape)
      : processes_(processes), shape_(shape), holders_(processes.size()), places_(processes.size()) {}

  // Every process calls this, also one whose own arguments are bad, so that all of them get the
  // same answer.
  int find(bool fits, bool has_memory) {
    // The tables must exist before `ask` and `set` write into them.
    if (const int error = agree_on(processes_, fits, has_memory && holders_ && places_); error != 0) return error;
    holders_.ask(processes_, shape_.own);
    // Without overlap a piece's place is its first row, so it can travel straight into or out of
    // the whole column.
    each_piece([&](int process, const range& rows) { places_.set(process, rows.start, rows.length); });
    if (!holders_.overlap()) return 0;
    // Pieces that overlap can't lie at their rows at the same time, so they are placed by rank
    // instead. If rank 0 has 6 elements from 0 on and rank 1 has 7 from 3 on, they go to 0 and 6,
    // and apart_ needs 13 elements for a column of 10.
    places_.put_one_behind_the_other();
    if (processes_.rank() == 0) apart_ = make_work<T>(places_.total());
    return agree_on(processes_, true, processes_.rank() != 0 || apart_);
  }

  // Becomes the sum of all pieces.
  void collect(const T* own, T* column) const {
    // Has to come before the gather, which may write into `column` itself. Elements that nobody
    // holds stay zero, and sums of overlapping pieces start from zero.
    if (processes_.rank() == 0) std::fill_n(column, shape_.length, T{});
    processes_.gather(own, shape_.own.length, apart_ ? apart_.get() : column, places_.counts(), places_.starts());
    // Ends here on process 0 if nothing overlaps, and on all other processes, as they have no
    // apart_.
    if (!apart_) return;
    each_piece([&](int process, const range& rows) {
      const T* const piece = apart_.get() + places_.starts()[process];
      // In the example above, elements 3 to 5 get a part from both ranks.
      for (std::int64_t i = 0; i < rows.length; ++i) column[rows.start + i] += piece[i];
    });
  }
  void hand_out(const T* column, T* own) const {
    // An element with several holders is copied once for each of them, so each gets its full
    // value. The buffer is used again for every column.
    if (apart_) {
      each_piece([&](int process, const range& rows) {
        std::copy_n(column + rows.start, rows.length, apart_.get() + places_.starts()[process]);
      });
    }
    processes_.scatter(apart_ ? apart_.get() : column, places_.counts(), places_.starts(), own, shape_.own.length);
  }

 private:
  template <class Visit>
  void each_piece(const Visit& visit) const {
    // Also visits processes without rows, with length 0, so that `find` sets the count and place
    // of each one.
    for (int process = 0; process < processes_.size(); ++process) visit(process, holders_.of(process));
  }

  const group& processes_;
  const vector_shape& shape_;
  row_holders holders_;
  portions places_;
  work_array<T> apart_;  // one behind the other, if some overlap
};

// On success process 0 hands the array over to the caller.
template <class T>
int collect(const group& processes, const vector_shape& shape, bool fits, const T* own, void** all) {
  const bool is_root = processes.rank() == 0;
  // One array for all columns. If there is no memory for it, `find` tells all processes before a
  // column is sent.
  work_array<T> sum = is_root ? make_work<T>(shape.length * shape.columns) : nullptr;
  column_pieces<T> pieces(processes, shape);
  const int error = pieces.find(fits, !is_root || sum);
  // Each round is a gather that all processes take part in, so they must agree on the number of
  // columns. A process's own columns lie own.length apart: with 30 elements each, column 2 begins
  // at 60.
  for (std::int64_t k = 0; k < shape.columns && error == 0; ++k)
    pieces.collect(own + k * shape.own.length, is_root ? sum.get() + k * shape.length : nullptr);
  // After an error process 0 gets null; on the other processes *all isn't touched.
  if (is_root) *all = error == 0 ? sum.release() : nullptr;
  return error;
}

// Takes no memory itself, so it reports none missing; the buffer for overlapping pieces is checked
// in `find`. `all` is used on process 0 alone.
template <class T>
int hand_out(const group& processes, const vector_shape& shape, bool fits, const T* all, T* own) {
  column_pieces<T> pieces(processes, shape);
  const int error = pieces.find(fits, true);
  for (std::int64_t k = 0; k < shape.columns && error == 0; ++k)
    pieces.hand_out(processes.rank() == 0 ? all + k * shape.length : nullptr, own + k * shape.own.length);
  return error;
}

// What both have in common: run(processes, shape, fits, T{}) for the type of the values.
template <class R, class I, class Run>
I with_vectors(I n, I nrhs, I matrix_type, const I* parameters, std::int32_t communicator, const Run& run) {
  // The group lives for this one call, and so does the shape made below. `run` must not keep
  // references to them.
  const group processes(communicator);
  // Without a usable group the processes can't agree on an error, so this one returns at once.
  if (!processes) return solver::status::invalid;
  const piece_parameters form(parameters);
  // `fit` compares rows of blocks with n, while the shape is already in single numbers. A misfit
  // is passed on rather than returned, so that `find` can tell the other processes.
  return with_element<R>(matrix_type,
                         [&](auto zero) { return run(processes, vector_shape(n, nrhs, form), form.fit(n), zero); });
}

}  // namespace
}  // namespace nuq::distributed

// The last argument of each lambda has no name, as it serves only to deduce T, which the untyped
// pointers are then cast to.
#define NUQ_VECTORS(prefix, R, I)                                                                                              \
  void prefix##assemble_rhs_full(const void*, const I* n, const I* nrhs, const I* matrix_type, const I* parameters,            \
                                 const void*, const void* b, void** all_b, const std::int32_t* communicator, I* error) {       \
    *error = nuq::distributed::with_vectors<R>(*n, *nrhs, *matrix_type, parameters, *communicator,                             \
                                               [&]<class T>(const auto& processes, const auto& shape, bool fits, T) {          \
                                                 return nuq::distributed::collect(processes, shape, fits,                      \
                                                                                  static_cast<const T*>(b), all_b);            \
                                               });                                                                             \
  }                                                                                                                            \
  void prefix##distr_sol(const void*, const I* n, const I* nrhs, const I* matrix_type, const I* parameters, const void* all_x, \
                         void* x, const std::int32_t* communicator, I* error) {                                                \
    *error = nuq::distributed::with_vectors<R>(                                                                                \
        *n, *nrhs, *matrix_type, parameters, *communicator,                                                                    \
        [&]<class T>(const auto& processes, const auto& shape, bool fits, T) {                                                 \
          return nuq::distributed::hand_out(processes, shape, fits, static_cast<const T*>(all_x), static_cast<T*>(x));         \
        });                                                                                                                    \
  }
NUQ_FOR_EACH_SPREAD_BUILD(NUQ_VECTORS)
