/*
 * Hands calls on a communicator to one of two transports: the one for a process alone where the
 * handle is -1, the program's message-passing library for other handles. The entry points with
 * 32-bit counts stand at fixed places in a constant table, those with 64-bit counts are functions
 * of their own, and one template serves both where an operation has both. `carry` chooses the
 * transport anew on each call, so nothing is remembered here in between. Messages under way leave
 * that path: they start through `carry`, but are looked at and finished by their request alone.
 */
#include <cstddef>

#include "platform/core/processes/transport.hpp"

namespace {

using nuq::processes::transport;

constexpr int no_library = 5;  // what the library itself says of a communicator that isn't one

// Calls the operation of whoever carries this communicator's messages.
template <class Operation>
int32_t carry(int64_t communicator, Operation&& operation) {
  // Only the low 32 bits count, so a caller may extend the sign or clear the upper half:
  // 0xFFFFFFFFFFFFFFFF and 0x00000000FFFFFFFF both become -1.
  const int handle = static_cast<int>(communicator);
  // Decided before the library is asked for, so that a lone process gets its work done in a
  // program without one.
  if (handle == -1) return operation(nuq::processes::one_process(), handle);
  const transport* library = nuq::processes::mpi_library();
  // Without a library the operation doesn't run, and output parameters keep what they held.
  // Whoever needs a defined value there sets it beforehand, as the two starts do with `request`.
  return library != nullptr ? operation(*library, handle) : no_library;
}

// One function for both widths of counts.
template <class I>
int32_t gatherv(const void* send, I count, int32_t type, void* receive, const I* counts, const I* starts, int32_t receive_type,
                int32_t root, int64_t communicator) {
  // Capturing by reference is enough, because `carry` runs the lambda before it returns. `count`
  // widens to 64 bits by itself, but arrays can't, so the type of `counts` and `starts` picks
  // between the two overloads of `gather`.
  return carry(communicator, [&](const transport& way, int handle) {
    return way.gather(send, count, type, receive, counts, starts, receive_type, root, handle);
  });
}
template <class I>
int32_t scatterv(const void* send, const I* counts, const I* starts, int32_t type, void* receive, I count, int32_t receive_type,
                 int32_t root, int64_t communicator) {
  // The arrays describe the sending side here and the single count the receiving one, the reverse
  // of `gatherv`.
  return carry(communicator, [&](const transport& way, int handle) {
    return way.scatter(send, counts, starts, type, receive, count, receive_type, root, handle);
  });
}
template <class I>
int32_t allgather(const void* send, I count, int32_t type, void* receive, I receive_count, int32_t receive_type,
                  int64_t communicator) {
  return carry(communicator, [&](const transport& way, int handle) {
    return way.gather_everywhere(send, count, type, receive, receive_count, receive_type, handle);
  });
}
template <class I>
int32_t allreduce(const void* send, void* receive, I count, int32_t type, int32_t operation, int64_t communicator) {
  // Both buffers go on as they came. Equal pointers, which ask for a reduction in place, are left
  // for the transport to recognise.
  return carry(communicator, [&](const transport& way, int handle) {
    return way.reduce_everywhere(send, receive, count, type, operation, handle);
  });
}
template <class I>
int32_t reduce(const void* send, void* receive, I count, int32_t type, int32_t operation, int32_t root, int64_t communicator) {
  return carry(communicator, [&](const transport& way, int handle) {
    return way.reduce(send, receive, count, type, operation, root, handle);
  });
}
template <class I>
int32_t bcast(void* buffer, I count, int32_t type, int32_t root, int64_t communicator) {
  return carry(communicator,
               [&](const transport& way, int handle) { return way.broadcast(buffer, count, type, root, handle); });
}
template <class I>
int32_t send(const void* buffer, I count, int32_t type, int32_t destination, int32_t tag, int64_t communicator) {
  return carry(communicator,
               [&](const transport& way, int handle) { return way.send(buffer, count, type, destination, tag, handle); });
}
// The unnamed last parameter is the caller's status. It is never written, so success or failure
// shows in the result alone.
template <class I>
int32_t recv(void* buffer, I count, int32_t type, int32_t source, int32_t tag, int64_t communicator, void*) {
  return carry(communicator,
               [&](const transport& way, int handle) { return way.receive(buffer, count, type, source, tag, handle); });
}

int32_t barrier(int64_t communicator) {
  return carry(communicator, [](const transport& way, int handle) { return way.barrier(handle); });
}
int32_t comm_rank(int64_t communicator, int32_t* result) {
  return carry(communicator, [=](const transport& way, int handle) { return way.rank(handle, result); });
}
int32_t comm_size(int64_t communicator, int32_t* result) {
  return carry(communicator, [=](const transport& way, int handle) { return way.size(handle, result); });
}
int32_t comm_split(int64_t communicator, int32_t colour, int32_t key, int32_t* result) {
  return carry(communicator, [=](const transport& way, int handle) { return way.split(handle, colour, key, result); });
}
int32_t comm_free(int32_t* communicator) {
  // The handle serves only to choose the transport, which then gets the pointer itself and can
  // change the caller's variable. Widening to 64 bits keeps the sign, so a stored -1 is still -1
  // in `carry`.
  return carry(*communicator, [=](const transport& way, int) { return way.release(communicator); });
}
// Needs no transport: the stored integer, widened with its sign, is already what the other
// functions take as a communicator.
int64_t comm_f2c(const int32_t* communicator) { return *communicator; }

}  // namespace

// A member before_N fills the places in front of place N, where the next function stands: before_7
// takes 4 to 6, and `barrier` is at 7. The gaps hold null pointers. Designators have to follow the
// order of the declaration, so an entry can't be moved here alone.
const nuq_mpi_wrappers nuq_serv_mpi_wrappers = {
    .before_1 = {},
    .allgather = allgather<int32_t>,
    .before_3 = {},
    .allreduce = allreduce<int32_t>,
    .before_7 = {},
    .barrier = barrier,
    .bcast = bcast<int32_t>,
    .before_16 = {},
    .comm_free = comm_free,
    .before_19 = {},
    .comm_rank = comm_rank,
    .comm_size = comm_size,
    .comm_split = comm_split,
    .before_24 = {},
    .gatherv = gatherv<int32_t>,
    .before_39 = {},
    .recv = recv<int32_t>,
    .reduce = reduce<int32_t>,
    .before_42 = {},
    .scatterv = scatterv<int32_t>,
    .send = send<int32_t>,
    .before_62 = {},
    .comm_f2c = comm_f2c,
};
const nuq_mpi_wrappers* nuq_serv_get_mpi_wrappers() { return &nuq_serv_mpi_wrappers; }

// Turns a byte offset into a place, as the members are all pointers or arrays of them. With
// pointers of 8 bytes, `barrier` lies at offset 56, which is place 7.
constexpr size_t place(size_t offset) { return offset / sizeof(void*); }
// Callers go by place, so a gap of the wrong length would make them call a different function with
// arguments meant for another. `comm_f2c` comes last, and its 62 covers the sum of all gaps and
// functions before it.
static_assert(place(offsetof(nuq_mpi_wrappers, barrier)) == 7 && place(offsetof(nuq_mpi_wrappers, comm_free)) == 16 &&
              place(offsetof(nuq_mpi_wrappers, gatherv)) == 24 && place(offsetof(nuq_mpi_wrappers, recv)) == 39 &&
              place(offsetof(nuq_mpi_wrappers, comm_f2c)) == 62);

int32_t nuq_cpds_cpds_mpi_allgather(const void* from, int64_t count, int32_t type, void* to, int64_t receive_count,
                                    int32_t receive_type, int64_t communicator) {
  return allgather(from, count, type, to, receive_count, receive_type, communicator);
}
int32_t nuq_cpds_cpds_mpi_allreduce(const void* from, void* to, int64_t count, int32_t type, int32_t operation,
                                    int64_t communicator) {
  return allreduce(from, to, count, type, operation, communicator);
}
int32_t nuq_cpds_cpds_mpi_bcast(void* buffer, int64_t count, int32_t type, int32_t root, int64_t communicator) {
  return bcast(buffer, count, type, root, communicator);
}
int32_t nuq_cpds_cpds_mpi_reduce(const void* from, void* to, int64_t count, int32_t type, int32_t operation, int32_t root,
                                 int64_t communicator) {
  return reduce(from, to, count, type, operation, root, communicator);
}
int32_t nuq_cpds_cpds_mpi_gatherv(const void* from, int64_t count, int32_t type, void* to, const int64_t* counts,
                                  const int64_t* starts, int32_t receive_type, int32_t root, int64_t communicator) {
  return gatherv(from, count, type, to, counts, starts, receive_type, root, communicator);
}
int32_t nuq_cpds_cpds_mpi_scatterv(const void* from, const int64_t* counts, const int64_t* starts, int32_t type, void* to,
                                   int64_t count, int32_t receive_type, int32_t root, int64_t communicator) {
  return scatterv(from, counts, starts, type, to, count, receive_type, root, communicator);
}
int32_t nuq_cpds_cpds_mpi_alltoallv(const void* from, const int64_t* counts, const int64_t* starts, int32_t type, void* to,
                                    const int64_t* receive_counts, const int64_t* receive_starts, int32_t receive_type,
                                    int64_t communicator) {
  // Calls `carry` directly, without a template: the table has no such entry, so there is just the
  // one width of counts.
  return carry(communicator, [&](const transport& way, int handle) {
    return way.exchange(from, counts, starts, type, to, receive_counts, receive_starts, receive_type, handle);
  });
}
int32_t nuq_cpds_cpds_mpi_send(const void* buffer, int64_t count, int32_t type, int32_t destination, int32_t tag,
                               int64_t communicator) {
  return send(buffer, count, type, destination, tag, communicator);
}
int32_t nuq_cpds_cpds_mpi_recv(void* buffer, int64_t count, int32_t type, int32_t source, int32_t tag, int64_t communicator,
                               void* status) {
  return recv(buffer, count, type, source, tag, communicator, status);
}

int32_t nuq_core_wait_for_process(int32_t root, int64_t communicator) {
  return carry(communicator, [=](const transport& way, int handle) { return way.wait_for(root, handle); });
}

// The request is cleared first because `carry` may return without starting anything. The 0 then
// tells the two functions at the end that there is nothing to wait for, where a leftover value
// would be taken for a message.
int32_t nuq_core_start_send(const void* buffer, int64_t count, int32_t type, int32_t destination, int32_t tag,
                            int64_t communicator, int64_t* request) {
  *request = 0;
  return carry(communicator, [&](const transport& way, int handle) {
    return way.start_send(buffer, count, type, destination, tag, handle, request);
  });
}
int32_t nuq_core_start_receive(void* buffer, int64_t count, int32_t type, int32_t source, int32_t tag, int64_t communicator,
                               int64_t* request) {
  *request = 0;
  return carry(communicator, [&](const transport& way, int handle) {
    return way.start_receive(buffer, count, type, source, tag, handle, request);
  });
}
int32_t nuq_core_look_at_message(int64_t* request, int32_t* is_finished) {
  *is_finished = 1;
  // A request of 0 counts as finished, hence the 1 set beforehand. Any other goes straight to the
  // library, whatever communicator it began on, so the transport for a lone process has to leave
  // its requests at 0.
  return *request != 0 ? nuq::processes::mpi_library()->look_at(request, is_finished) : 0;
}
int32_t nuq_core_finish_message(int64_t* request) {  // 0: nothing is under way
  // Once `look_at` has found a message finished, its request is 0, and a call here does nothing
  // more.
  return *request != 0 ? nuq::processes::mpi_library()->finish(request) : 0;
}
