/*
 * Stands in for message passing where a process works alone: it is rank 0 of 1, and what it would
 * send to itself is copied from one buffer to the other. Collective functions turn into one copy,
 * or into nothing where the data is already in place. A message to oneself needs two calls, a
 * started send and a started receive, which meet in a slot of their thread. Blocking sends and
 * receives report an error.
 */
#include <cstring>
#include <utility>

#include "platform/core/processes/transport.hpp"

namespace nuq::processes {
namespace {

// The default covers the types of 8 bytes: single complex, double and 64-bit integers.
std::int64_t bytes_of(int type) {
  switch (type) {
    case nuq_mpi_int32:
    case nuq_mpi_single: return 4;
    case nuq_mpi_double_complex: return 16;
    default: return 8;
  }
}

// Starts and counts are in elements, not bytes. Work in place comes with equal pointers and costs
// nothing; memmove allows buffers that overlap in part.
int copy(const void* from, std::int64_t from_start, void* to, std::int64_t to_start, std::int64_t count, int type) {
  const std::int64_t size = bytes_of(type);
  const char* source = static_cast<const char*>(from) + from_start * size;
  char* target = static_cast<char*>(to) + to_start * size;
  if (source != target) std::memmove(target, source, count * size);
  return 0;
}

// Callers with nothing to move may have no arrays of counts and starts.
template <class I>
int gather_own(const void* send, std::int64_t count, int type, void* receive, const I* starts) {
  return count > 0 ? copy(send, 0, receive, starts[0], count, type) : 0;
}
template <class I>
int scatter_own(const void* send, const I* starts, int type, void* receive, std::int64_t count) {
  return count > 0 ? copy(send, starts[0], receive, 0, count, type) : 0;
}

// One side of a message to oneself: a thread that starts the one starts the other next.
struct half_message {
  // A send fills `from` and a receive fills `to`; the other one stays null and tells which side is
  // still open.
  const void* from;
  void* to;
  std::int64_t count;
  int type, tag;
};
int start(const half_message& half) {
  static thread_local half_message waiting{};
  // Takes the waiting half out whatever happens next, so a pair that doesn't fit leaves nothing
  // behind for later messages.
  const half_message other = std::exchange(waiting, half_message{});
  // Nothing was waiting: this half is kept, and its buffer must stay valid until the second one
  // arrives. If a send of 3 doubles with tag 5 waits, a receive with the same count and tag then
  // copies 24 bytes.
  if (!other.from && !other.to) {
    waiting = half;
    return 0;
  }
  const void* const from = half.from ? half.from : other.from;
  void* const to = half.to ? half.to : other.to;
  // Two sends or two receives in a row leave one side null and end here too.
  if (!from || !to || half.tag != other.tag || half.count != other.count) return 1;
  return copy(from, 0, to, 0, half.count, half.type);
}

class copies final : public transport {
 public:
  // The assignment yields 0, which is both the rank and the status for success.
  int rank(int, std::int32_t* result) const override { return *result = 0; }
  int size(int, std::int32_t* result) const override {
    *result = 1;
    return 0;
  }
  // The part is the whole again, under the same communicator; `release` does nothing, so the
  // original stays usable.
  int split(int communicator, int, int, std::int32_t* result) const override {
    *result = communicator;
    return 0;
  }
  int release(std::int32_t*) const override { return 0; }
  int barrier(int) const override { return 0; }
  int wait_for(int, int) const override { return 0; }
  int broadcast(void*, std::int64_t, int, int, int) const override { return 0; }
  int gather_everywhere(const void* send, std::int64_t count, int type, void* receive, std::int64_t, int, int) const override {
    return count > 0 ? copy(send, 0, receive, 0, count, type) : 0;
  }
  // The sum or minimum over one process is its own value, so the operation doesn't matter.
  int reduce_everywhere(const void* send, void* receive, std::int64_t count, int type, int, int) const override {
    return count > 0 ? copy(send, 0, receive, 0, count, type) : 0;
  }
  int reduce(const void* send, void* receive, std::int64_t count, int type, int, int, int) const override {
    return count > 0 ? copy(send, 0, receive, 0, count, type) : 0;
  }
  int exchange(const void* send, const std::int64_t* counts, const std::int64_t* starts, int type, void* receive,
               const std::int64_t*, const std::int64_t* receive_starts, int, int) const override {
    // Entry 0 is the piece for oneself. The sender's count decides, and the receiver's isn't read.
    return counts[0] > 0 ? copy(send, starts[0], receive, receive_starts[0], counts[0], type) : 0;
  }
  // Nobody is there to take or send a message.
  int send(const void*, std::int64_t, int, int, int, int) const override { return 1; }
  int receive(void*, std::int64_t, int, int, int, int) const override { return 1; }

  int start_send(const void* buffer, std::int64_t count, int type, int, int tag, int, std::int64_t*) const override {
    return start({buffer, nullptr, count, type, tag});
  }
  int start_receive(void* buffer, std::int64_t count, int type, int, int tag, int, std::int64_t*) const override {
    return start({nullptr, buffer, count, type, tag});
  }
  int finish(std::int64_t*) const override { return 0; }  // what is started is done
  int look_at(std::int64_t*, std::int32_t* is_finished) const override {
    *is_finished = 1;
    return 0;
  }

  int gather(const void* send, std::int64_t count, int type, void* receive, const std::int32_t*, const std::int32_t* starts,
             int, int, int) const override {
    return gather_own(send, count, type, receive, starts);
  }
  int gather(const void* send, std::int64_t count, int type, void* receive, const std::int64_t*, const std::int64_t* starts,
             int, int, int) const override {
    return gather_own(send, count, type, receive, starts);
  }
  int scatter(const void* send, const std::int32_t*, const std::int32_t* starts, int type, void* receive, std::int64_t count,
              int, int, int) const override {
    return scatter_own(send, starts, type, receive, count);
  }
  int scatter(const void* send, const std::int64_t*, const std::int64_t* starts, int type, void* receive, std::int64_t count,
              int, int, int) const override {
    return scatter_own(send, starts, type, receive, count);
  }
};

}  // namespace

const transport& one_process() {
  // Initialized at compile time, so it can be used even while other static objects are being
  // constructed.
  static constinit const copies instance;
  return instance;
}

}  // namespace nuq::processes
