/*
 * Carries the solver's messages through the MPI library that the calling program has loaded and
 * started. `mpi_library` first asks whether MPI is initialized, then looks up all functions once
 * and hands out the transport if none is missing; otherwise it returns null. The transport's
 * methods translate the solver's codes for types and operations and pass on MPI's own error codes.
 * Most are plain calls; waiting for a root and reducing to a root other than 0 take several steps.
 * Without MPICH's header at build time, the answer is null at once.
 */
#include "platform/core/processes/transport.hpp"

#if __has_include(<mpi_proto.h>)  // only MPICH has it

#define MPICH_SKIP_MPICXX
#include <dlfcn.h>
#include <mpi.h>
#include <time.h>

#include <algorithm>
#include <atomic>
#include <cstring>

// We compile against MPICH's header but don't link it: its functions are found in the caller's program. So it costs nothing
// to programs that don't use it. Those that end in _c take 64-bit counts.
namespace nuq::processes {
namespace {

// One list makes both the pointers and the test for completeness. A function added here is looked
// up and also required: a library without it is no longer used at all.
#define NUQ_FOR_EACH_MPI_FUNCTION(X)                                                                                          \
  X(Comm_rank)                                                                                                                \
  X(Comm_size)                                                                                                                \
  X(Comm_split)                                                                                                               \
  X(Comm_free)                                                                                                                \
  X(Barrier)                                                                                                                  \
  X(Bcast_c) X(Allgather_c) X(Allreduce_c) X(Reduce_c) X(Alltoallv_c) X(Send_c) X(Recv_c) X(Gatherv) X(Gatherv_c) X(Scatterv) \
      X(Scatterv_c) X(Ibcast) X(Test) X(Isend_c) X(Irecv_c) X(Wait)

// An unknown code becomes the null datatype rather than being taken for some other type.
MPI_Datatype datatype(int code) {
  switch (code) {
    case nuq_mpi_single_complex: return MPI_C_FLOAT_COMPLEX;
    case nuq_mpi_double: return MPI_DOUBLE;
    case nuq_mpi_double_complex: return MPI_C_DOUBLE_COMPLEX;
    case nuq_mpi_single: return MPI_FLOAT;
    case nuq_mpi_int32: return MPI_INT32_T;
    case nuq_mpi_int64: return MPI_INT64_T;
    default: return MPI_DATATYPE_NULL;
  }
}
// Bytes of one element, for stepping through untyped buffers. The default covers single complex,
// double and 64-bit integers, which all take 8.
std::int64_t size_of(int code) {
  switch (code) {
    case nuq_mpi_single:
    case nuq_mpi_int32: return 4;
    case nuq_mpi_double_complex: return 16;
    default: return 8;
  }
}
// Every code but the minimum means a sum.
MPI_Op operation(int code) { return code == nuq_mpi_min ? MPI_MIN : MPI_SUM; }

template <class Function>
Function find(const char* name) {
  // Searches what the program has loaded globally and gives null where the name is missing, so a
  // pointer must be tested before its first call.
  return reinterpret_cast<Function>(dlsym(RTLD_DEFAULT, name));
}

class library final : public transport {
 public:
  // Open MPI 4 has none of the _c functions.
  bool complete() const {
// Each entry leaves a trailing && behind, and the `true` after the list closes the chain.
#define NUQ_IS_THERE(name) name##_ != nullptr&&
    return NUQ_FOR_EACH_MPI_FUNCTION(NUQ_IS_THERE) true;
#undef NUQ_IS_THERE
  }

  int rank(int communicator, std::int32_t* result) const override { return Comm_rank_(communicator, result); }
  int size(int communicator, std::int32_t* result) const override { return Comm_size_(communicator, result); }
  int split(int communicator, int colour, int key, std::int32_t* result) const override {
    return Comm_split_(communicator, colour, key, result);
  }
  int release(std::int32_t* communicator) const override { return Comm_free_(communicator); }
  int barrier(int communicator) const override { return Barrier_(communicator); }

  // A broadcast of one byte serves as the signal: it can't finish on the others before the root
  // has joined it. Between looks the thread sleeps, first 10 microseconds, then 20, 40 and so on
  // up to 1 millisecond, so a short wait ends quickly and a long one costs little time on the
  // core.
  int wait_for(int root, int communicator) const override {
    MPI_Request request;
    char nothing = 0;
    // `done` holds the error code of this call first and serves as the flag of the test later.
    // `nothing` has to live until the request is finished, which is why the loop stays in this
    // function.
    int done = Ibcast_(&nothing, 1, MPI_CHAR, root, communicator, &request);
    if (done != MPI_SUCCESS) return done;
    for (long nanoseconds = 10'000;; nanoseconds = std::min(nanoseconds * 2, 1'000'000L)) {
      const int error = Test_(&request, &done, MPI_STATUS_IGNORE);
      if (error != MPI_SUCCESS || done) return error;
      const timespec pause{0, nanoseconds};
      nanosleep(&pause, nullptr);
    }
  }

  int broadcast(void* buffer, std::int64_t count, int type, int root, int communicator) const override {
    return Bcast_c_(buffer, count, datatype(type), root, communicator);
  }
  int gather_everywhere(const void* send, std::int64_t count, int type, void* receive, std::int64_t receive_count,
                        int receive_type, int communicator) const override {
    return Allgather_c_(send, count, datatype(type), receive, receive_count, datatype(receive_type), communicator);
  }
  int reduce_everywhere(const void* send, void* receive, std::int64_t count, int type, int op,
                        int communicator) const override {
    // MPI forbids the same buffer on both sides. Equal pointers are how callers ask for a result
    // in place, and MPI wants its own marker for that.
    return Allreduce_c_(send == receive ? MPI_IN_PLACE : send, receive, count, datatype(type), operation(op), communicator);
  }
  int reduce(const void* send, void* receive, std::int64_t count, int type, int op, int root, int communicator) const override {
    int own;
    if (const int error = Comm_rank_(communicator, &own); error != MPI_SUCCESS) return error;
    // The choice depends on the root alone, which all processes know. If it depended on whether
    // the operands are in place, the root could make many short reductions while the others make
    // one long one, and they would no longer match.
    if (root != 0) return reduce_in_pieces(send, receive, count, type, op, root, own, communicator);
    // Only the root may give the in-place marker. The others may well come with equal pointers
    // too, so they send from their real buffer and name no place for a result.
    if (own != root) return Reduce_c_(send, nullptr, count, datatype(type), operation(op), root, communicator);
    return Reduce_c_(send == receive ? MPI_IN_PLACE : send, receive, count, datatype(type), operation(op), root, communicator);
  }
  int exchange(const void* send, const std::int64_t* counts, const std::int64_t* starts, int type, void* receive,
               const std::int64_t* receive_counts, const std::int64_t* receive_starts, int receive_type,
               int communicator) const override {
    return Alltoallv_c_(send, counts, starts, datatype(type), receive, receive_counts, receive_starts, datatype(receive_type),
                        communicator);
  }
  int send(const void* buffer, std::int64_t count, int type, int destination, int tag, int communicator) const override {
    return Send_c_(buffer, count, datatype(type), destination, tag, communicator);
  }
  int receive(void* buffer, std::int64_t count, int type, int source, int tag, int communicator) const override {
    return Recv_c_(buffer, count, datatype(type), source, tag, communicator, MPI_STATUS_IGNORE);
  }

  int start_send(const void* buffer, std::int64_t count, int type, int destination, int tag, int communicator,
                 std::int64_t* request) const override {
    // MPICH's requests are integers, so they fit into the caller's 64-bit number. Starting from
    // the null request gives that number a defined value even if the call fails.
    MPI_Request started = MPI_REQUEST_NULL;
    const int error = Isend_c_(buffer, count, datatype(type), destination, tag, communicator, &started);
    *request = started;
    return error;
  }
  int start_receive(void* buffer, std::int64_t count, int type, int source, int tag, int communicator,
                    std::int64_t* request) const override {
    MPI_Request started = MPI_REQUEST_NULL;
    const int error = Irecv_c_(buffer, count, datatype(type), source, tag, communicator, &started);
    *request = started;
    return error;
  }
  int finish(std::int64_t* request) const override {
    auto started = static_cast<MPI_Request>(*request);
    return Wait_(&started, MPI_STATUS_IGNORE);
  }
  int look_at(std::int64_t* request, std::int32_t* is_finished) const override {
    auto started = static_cast<MPI_Request>(*request);
    int done = 0;
    const int error = Test_(&started, &done, MPI_STATUS_IGNORE);
    // A finished test releases the request, so its old number must not be used again. 0 is also
    // what a `message` starts with.
    if (done) *request = 0;
    *is_finished = done;
    return error;
  }

  int gather(const void* send, std::int64_t count, int type, void* receive, const std::int32_t* counts,
             const std::int32_t* starts, int receive_type, int root, int communicator) const override {
    // This overload is for callers whose counts and starts have 32 bits; `count` must fit into an
    // int as well. The overload below keeps 64 bits throughout.
    return Gatherv_(send, static_cast<int>(count), datatype(type), receive, counts, starts, datatype(receive_type), root,
                    communicator);
  }
  int gather(const void* send, std::int64_t count, int type, void* receive, const std::int64_t* counts,
             const std::int64_t* starts, int receive_type, int root, int communicator) const override {
    return Gatherv_c_(send, count, datatype(type), receive, counts, starts, datatype(receive_type), root, communicator);
  }
  int scatter(const void* send, const std::int32_t* counts, const std::int32_t* starts, int type, void* receive,
              std::int64_t count, int receive_type, int root, int communicator) const override {
    return Scatterv_(send, counts, starts, datatype(type), receive, static_cast<int>(count), datatype(receive_type), root,
                     communicator);
  }
  int scatter(const void* send, const std::int64_t* counts, const std::int64_t* starts, int type, void* receive,
              std::int64_t count, int receive_type, int root, int communicator) const override {
    return Scatterv_c_(send, counts, starts, datatype(type), receive, count, datatype(receive_type), root, communicator);
  }

 private:
  // MPICH 4.0 crashes where a root other than 0 gives long operands in place. They go through a copy, piece by piece, for which
  // there is always room: a process without memory would leave the others waiting.
  int reduce_in_pieces(const void* send, void* receive, std::int64_t count, int type, int op, int root, int own,
                       int communicator) const {
    alignas(16) char piece[32 * 1024];
    // 32 KiB hold 4096 doubles, so 10000 of them go in pieces of 4096, 4096 and 1808. Every
    // process must come with the same count and type, or the numbers of reductions differ. With a
    // count of 0 no process calls MPI.
    const std::int64_t size = size_of(type), most = sizeof piece / size;
    for (std::int64_t done = 0; done < count; done += most) {
      const std::int64_t part = std::min(most, count - done);
      const char* from = static_cast<const char*>(send) + done * size;
      // Only the root has a place for the result, so `receive` isn't touched elsewhere.
      char* const to = own == root ? static_cast<char*>(receive) + done * size : nullptr;
      // True on a root that works in place. Its operand moves to the stack, and the result can
      // then overwrite the original piece.
      if (from == to) from = static_cast<const char*>(std::memcpy(piece, from, part * size));
      const int error = Reduce_c_(from, to, part, datatype(type), operation(op), root, communicator);
      if (error != MPI_SUCCESS) return error;
    }
    return MPI_SUCCESS;
  }

// The type of each pointer comes from the header's declaration, and the lookup runs when the
// `library` is constructed.
#define NUQ_FUNCTION(name) const decltype(&MPI_##name) name##_ = find<decltype(&MPI_##name)>("MPI_" #name);
  NUQ_FOR_EACH_MPI_FUNCTION(NUQ_FUNCTION)
#undef NUQ_FUNCTION
};

// MPI allows this question before its start. A program without the library has no such function
// and counts as not started.
bool program_started_one() {
  const auto initialized = find<decltype(&MPI_Initialized)>("MPI_Initialized");
  int answer = 0;
  return initialized != nullptr && initialized(&answer) == MPI_SUCCESS && answer != 0;
}

}  // namespace

const transport* mpi_library() {
  // A program may start its library after our first call: only success is kept.
  static constinit std::atomic<bool> started = false;
  // Asks again on each call until the answer is yes. The functions are looked up only after that,
  // and just once, so a library found incomplete stays refused.
  if (!started && !(started = program_started_one())) return nullptr;
  static const library found;
  return found.complete() ? &found : nullptr;
}

}  // namespace nuq::processes

#else  // built without MPICH: processes work alone

// The same answer as for a program whose library isn't started or lacks a function.
const nuq::processes::transport* nuq::processes::mpi_library() { return nullptr; }

#endif
