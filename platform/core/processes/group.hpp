#pragma once

#include <complex>
#include <cstdint>
#include <utility>

#include "platform/core/processes/wrappers.h"
#include "threading/barrier.hpp"

// The processes that solve one system together, and what they send each other. All of them call every function here in the
// same order, except rank and size; only the thread that called the solver does. Counts and starts have one number for each
// process; they are read on the root alone where there is one.
namespace nuq::distributed {

template <class T>
inline constexpr nuq_mpi_datatype message_type = T::no_such_type;
template <>
inline constexpr nuq_mpi_datatype message_type<float> = nuq_mpi_single;
template <>
inline constexpr nuq_mpi_datatype message_type<double> = nuq_mpi_double;
template <>
inline constexpr nuq_mpi_datatype message_type<std::complex<float>> = nuq_mpi_single_complex;
template <>
inline constexpr nuq_mpi_datatype message_type<std::complex<double>> = nuq_mpi_double_complex;
template <>
inline constexpr nuq_mpi_datatype message_type<std::int32_t> = nuq_mpi_int32;
template <>
inline constexpr nuq_mpi_datatype message_type<std::int64_t> = nuq_mpi_int64;

// A message under way: until it is finished, its values belong to it.
class message {
 public:
  // Doesn't wait, but a message may travel only while its process looks at one.
  bool is_finished() {
    std::int32_t result = 1;
    nuq_core_look_at_message(&request_, &result);
    return result != 0;
  }
  void finish() {
    spin_until([this] { return is_finished(); });
  }

 private:
  friend class group;
  std::int64_t request_ = 0;
};

class group {
 public:
  // -1: this process alone. The communicator stays the caller's.
  explicit group(std::int64_t communicator) : communicator_(communicator) {
    const nuq_mpi_wrappers* wrappers = nuq_serv_get_mpi_wrappers();
    if (wrappers->comm_size(communicator_, &size_) != 0 || wrappers->comm_rank(communicator_, &rank_) != 0) size_ = 0;
  }
  group(group&& other) noexcept { swap(other); }
  group& operator=(group&& other) noexcept {
    group(std::move(other)).swap(*this);
    return *this;
  }
  ~group() {
    if (!owned_) return;
    std::int32_t communicator = static_cast<std::int32_t>(communicator_);
    nuq_serv_get_mpi_wrappers()->comm_free(&communicator);
  }

  // False: the program has no message-passing library that could reach the others. Nothing else may be called then.
  explicit operator bool() const { return size_ > 0; }
  std::int64_t communicator() const { return communicator_; }
  int rank() const { return rank_; }
  int size() const { return size_; }

  template <class T>
  void sum(T* values, std::int64_t count) const {  // in place, on every process
    nuq_cpds_cpds_mpi_allreduce(values, values, count, message_type<T>, nuq_mpi_sum, communicator_);
  }
  template <class T>
  void sum_at(int root, T* values, std::int64_t count) const {  // in place, on the root; the others keep theirs
    nuq_cpds_cpds_mpi_reduce(values, values, count, message_type<T>, nuq_mpi_sum, root, communicator_);
  }
  template <class T>
  void sum_at(int root, const T* values, T* sums, std::int64_t count) const {  // into `sums` of the root, which are others
    nuq_cpds_cpds_mpi_reduce(values, sums, count, message_type<T>, nuq_mpi_sum, root, communicator_);
  }
  std::int64_t least(std::int64_t value) const {
    nuq_cpds_cpds_mpi_allreduce(&value, &value, 1, nuq_mpi_int64, nuq_mpi_min, communicator_);
    return value;
  }
  template <class T>
  void least(T* values, std::int64_t count) const {  // of each integer, in place, on every process
    nuq_cpds_cpds_mpi_allreduce(values, values, count, message_type<T>, nuq_mpi_min, communicator_);
  }

  template <class T>
  void broadcast(T* values, std::int64_t count, int root = 0) const {
    nuq_cpds_cpds_mpi_bcast(values, count, message_type<T>, root, communicator_);
  }
  template <class T>
  void gather(const T* own, std::int64_t count, T* all, const std::int64_t* counts, const std::int64_t* starts,
              int root = 0) const {
    nuq_cpds_cpds_mpi_gatherv(own, count, message_type<T>, all, counts, starts, message_type<T>, root, communicator_);
  }
  // Everyone gets everyone's `count` elements, in the order of ranks.
  template <class T>
  void gather_everywhere(const T* own, std::int64_t count, T* all) const {
    nuq_cpds_cpds_mpi_allgather(own, count, message_type<T>, all, count, message_type<T>, communicator_);
  }
  template <class T>
  void scatter(const T* all, const std::int64_t* counts, const std::int64_t* starts, T* own, std::int64_t count,
               int root = 0) const {
    nuq_cpds_cpds_mpi_scatterv(all, counts, starts, message_type<T>, own, count, message_type<T>, root, communicator_);
  }
  // Each process sends a piece to every other, itself included.
  template <class T>
  void exchange(const T* out, const std::int64_t* out_counts, const std::int64_t* out_starts, T* in,
                const std::int64_t* in_counts, const std::int64_t* in_starts) const {
    nuq_cpds_cpds_mpi_alltoallv(out, out_counts, out_starts, message_type<T>, in, in_counts, in_starts, message_type<T>,
                                communicator_);
  }
  // Not collective: `to` and `from` are ranks of other processes, and messages between two arrive in the order sent.
  template <class T>
  void send(const T* values, std::int64_t count, int to, int tag = 0) const {
    nuq_cpds_cpds_mpi_send(values, count, message_type<T>, to, tag, communicator_);
  }
  template <class T>
  void receive(T* values, std::int64_t count, int from, int tag = 0) const {
    nuq_cpds_cpds_mpi_recv(values, count, message_type<T>, from, tag, communicator_, nullptr);
  }

  // The same two, for a sender and a receiver that go on with other work.
  template <class T>
  message start_send(const T* values, std::int64_t count, int to, int tag = 0) const {
    message started;
    nuq_core_start_send(values, count, message_type<T>, to, tag, communicator_, &started.request_);
    return started;
  }
  template <class T>
  message start_receive(T* values, std::int64_t count, int from, int tag = 0) const {
    message started;
    nuq_core_start_receive(values, count, message_type<T>, from, tag, communicator_, &started.request_);
    return started;
  }

  // The processes with the same colour, which is at least 0, in the order of their ranks here.
  group split(int colour) const {
    std::int32_t part = -1;
    nuq_serv_get_mpi_wrappers()->comm_split(communicator_, colour, 0, &part);
    group result(part);
    result.owned_ = true;
    return result;
  }
  // Where `root` works alone for long, the others wait here, asleep: in every other function they keep cores busy.
  void wait_for(int root) const { nuq_core_wait_for_process(root, communicator_); }

 private:
  void swap(group& other) noexcept {
    std::swap(communicator_, other.communicator_);
    std::swap(rank_, other.rank_);
    std::swap(size_, other.size_);
    std::swap(owned_, other.owned_);
  }

  std::int64_t communicator_ = -1;
  std::int32_t rank_ = 0;
  std::int32_t size_ = 1;
  bool owned_ = false;
};

}  // namespace nuq::distributed
