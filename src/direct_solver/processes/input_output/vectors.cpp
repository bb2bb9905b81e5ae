// Right-hand sides on their way to process 0, and solutions on their way back, a column at a time.

#include "direct_solver/processes/input_output/pieces.hpp"
#include "direct_solver/processes/input_output/routines.hpp"

namespace nuq::distributed {
namespace {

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

template <class T>
int collect(const group& processes, const vector_shape& shape, bool fits, const T* own, void** all) {
  const bool is_root = processes.rank() == 0;
  work_array<T> sum = make_work<T>(is_root ? shape.length * shape.columns : shape.length);
  if (const int error = agree_on(processes, fits, sum != nullptr); error != 0) {
    if (is_root) *all = nullptr;
    return error;
  }
  for (std::int64_t k = 0; k < shape.columns; ++k) {
    T* const column = sum.get() + (is_root ? k * shape.length : 0);
    if (is_root || k == 0) std::fill_n(column, shape.length, T{});
    std::copy_n(own + k * shape.own.length, shape.own.length, column + shape.own.start);
    processes.sum_at(0, column, shape.length);
  }
  if (is_root) *all = sum.release();
  return 0;
}

template <class T>
int hand_out(const group& processes, const vector_shape& shape, bool fits, T* all, T* own) {
  const bool is_root = processes.rank() == 0;
  const work_array<T> received = make_work<T>(is_root ? 0 : shape.length);
  if (const int error = agree_on(processes, fits, received != nullptr); error != 0) return error;
  for (std::int64_t k = 0; k < shape.columns; ++k) {
    T* const column = is_root ? all + k * shape.length : received.get();
    processes.broadcast(column, shape.length);
    std::copy_n(column + shape.own.start, shape.own.length, own + k * shape.own.length);
  }
  return 0;
}

// What both have in common: run(processes, shape, fits, T{}) for the type of the values.
template <class R, class I, class Run>
I with_vectors(I n, I nrhs, I matrix_type, const I* parameters, std::int32_t communicator, const Run& run) {
  const group processes(communicator);
  if (!processes) return solver::status::invalid;
  const piece_parameters form(parameters);
  return with_element<R>(matrix_type,
                         [&](auto zero) { return run(processes, vector_shape(n, nrhs, form), form.fit(n), zero); });
}

}  // namespace
}  // namespace nuq::distributed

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
    *error = nuq::distributed::with_vectors<R>(*n, *nrhs, *matrix_type, parameters, *communicator,                             \
                                               [&]<class T>(const auto& processes, const auto& shape, bool fits, T) {          \
                                                 return nuq::distributed::hand_out(processes, shape, fits,                     \
                                                                                   static_cast<T*>(const_cast<void*>(all_x)),  \
                                                                                   static_cast<T*>(x));                        \
                                               });                                                                             \
  }
NUQ_FOR_EACH_SPREAD_BUILD(NUQ_VECTORS)
