/*
 * Sets the interface between the exported functions and whatever moves the data. There are two
 * sources of it, one for a process alone and one for the message-passing library, which may be
 * absent. Callers choose by communicator and pass the returned int on as their own result, while
 * values such as a rank come back through pointers. Single counts have 64 bits here, so one method
 * serves callers of either width. A message started in the background is known by its request
 * alone until it is finished.
 */
#pragma once

#include <cstdint>

#include "platform/core/processes/wrappers.h"

namespace nuq::processes {

// What carries messages. Arguments as in the wrappers; a communicator has 32 bits that count.
class transport {
 public:
  virtual int rank(int communicator, std::int32_t* result) const = 0;
  virtual int size(int communicator, std::int32_t* result) const = 0;
  virtual int split(int communicator, int colour, int key, std::int32_t* result) const = 0;
  // Takes the pointer where the others take the handle, so that an implementation can overwrite
  // the caller's variable.
  virtual int release(std::int32_t* communicator) const = 0;
  virtual int barrier(int communicator) const = 0;
  virtual int wait_for(int root, int communicator) const = 0;

  virtual int broadcast(void* buffer, std::int64_t count, int type, int root, int communicator) const = 0;
  virtual int gather_everywhere(const void* send, std::int64_t count, int type, void* receive, std::int64_t receive_count,
                                int receive_type, int communicator) const = 0;
  // `send` and `receive` may be the same buffer, here and in `reduce`; an implementation has to
  // detect that itself.
  virtual int reduce_everywhere(const void* send, void* receive, std::int64_t count, int type, int operation,
                                int communicator) const = 0;
  virtual int reduce(const void* send, void* receive, std::int64_t count, int type, int operation, int root,
                     int communicator) const = 0;
  virtual int exchange(const void* send, const std::int64_t* counts, const std::int64_t* starts, int type, void* receive,
                       const std::int64_t* receive_counts, const std::int64_t* receive_starts, int receive_type,
                       int communicator) const = 0;
  virtual int send(const void* buffer, std::int64_t count, int type, int destination, int tag, int communicator) const = 0;
  virtual int receive(void* buffer, std::int64_t count, int type, int source, int tag, int communicator) const = 0;

  // Both starts return at once; the buffers are the message's until `finish`.
  virtual int start_send(const void* buffer, std::int64_t count, int type, int destination, int tag, int communicator,
                         std::int64_t* request) const = 0;
  virtual int start_receive(void* buffer, std::int64_t count, int type, int source, int tag, int communicator,
                            std::int64_t* request) const = 0;
  // The exported function calls this only for a request that isn't 0.
  virtual int finish(std::int64_t* request) const = 0;
  // `is_finished` arrives as 1, so an implementation must write 0 while the message is still under
  // way.
  virtual int look_at(std::int64_t* request, std::int32_t* is_finished) const = 0;  // the request is 0 afterwards if it is

  // Two overloads each for gather and scatter, because an array of 32-bit counts can't be passed
  // as one of 64-bit counts without a copy.
  virtual int gather(const void* send, std::int64_t count, int type, void* receive, const std::int32_t* counts,
                     const std::int32_t* starts, int receive_type, int root, int communicator) const = 0;
  virtual int gather(const void* send, std::int64_t count, int type, void* receive, const std::int64_t* counts,
                     const std::int64_t* starts, int receive_type, int root, int communicator) const = 0;
  virtual int scatter(const void* send, const std::int32_t* counts, const std::int32_t* starts, int type, void* receive,
                      std::int64_t count, int receive_type, int root, int communicator) const = 0;
  virtual int scatter(const void* send, const std::int64_t* counts, const std::int64_t* starts, int type, void* receive,
                      std::int64_t count, int receive_type, int root, int communicator) const = 0;

 protected:
  // Protected and not virtual, so nobody can delete a transport through this type: the functions
  // below lend objects that their callers don't own.
  ~transport() = default;
};

// Copies, for a process that is alone.
const transport& one_process();

// The message-passing library that the caller's program brought along and has started. Null without one.
const transport* mpi_library();

}  // namespace nuq::processes
