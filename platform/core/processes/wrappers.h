/* Messages between the processes of a program, for the distributed solver and all others: the caller's own message-passing
 * library sends them. A communicator is the library's integer, -1 stands for the calling process alone, which needs no
 * library. Every result is 0 or an error; without a library in the program, all but -1 give one. */
#ifndef NUQ_CORE_PROCESSES_WRAPPERS_H
#define NUQ_CORE_PROCESSES_WRAPPERS_H

#include <nuq/export.h>

#include <stdint.h>

NUQ_EXTERN_C_BEGIN

typedef enum nuq_mpi_datatype {
  nuq_mpi_single_complex = 100000005,
  nuq_mpi_double = 100000006,
  nuq_mpi_double_complex = 100000008,
  nuq_mpi_single = 100000013,
  nuq_mpi_int32 = 100000014,
  nuq_mpi_int64 = 100000016
} nuq_mpi_datatype;

typedef enum nuq_mpi_op {
  nuq_mpi_sum = 100000024,
  nuq_mpi_min = 100000025 /* of integers */
} nuq_mpi_op;

/* Operations with 32-bit counts. Callers know them by their place in this table: the gaps are other operations of the message
 * passing standard, which nobody calls. A communicator is handed over as 64 bits, and stored as the low 32 of them: some
 * callers have no more room, and others clear theirs first. */
typedef struct nuq_mpi_wrappers {
  const void* before_1[1];
  int32_t (*allgather)(const void* send, int32_t count, int32_t type, void* receive, int32_t receive_count,
                       int32_t receive_type, int64_t communicator);
  const void* before_3[1];
  int32_t (*allreduce)(const void* send, void* receive, int32_t count, int32_t type, int32_t operation, int64_t communicator);
  const void* before_7[3];
  int32_t (*barrier)(int64_t communicator);
  int32_t (*bcast)(void* buffer, int32_t count, int32_t type, int32_t root, int64_t communicator);
  const void* before_16[7];
  int32_t (*comm_free)(int32_t* communicator);
  const void* before_19[2];
  int32_t (*comm_rank)(int64_t communicator, int32_t* rank);
  int32_t (*comm_size)(int64_t communicator, int32_t* size);
  int32_t (*comm_split)(int64_t communicator, int32_t colour, int32_t key, int32_t* result);
  const void* before_24[2];
  int32_t (*gatherv)(const void* send, int32_t count, int32_t type, void* receive, const int32_t* counts, const int32_t* starts,
                     int32_t receive_type, int32_t root, int64_t communicator);
  const void* before_39[14];
  int32_t (*recv)(void* buffer, int32_t count, int32_t type, int32_t source, int32_t tag, int64_t communicator, void* status);
  int32_t (*reduce)(const void* send, void* receive, int32_t count, int32_t type, int32_t operation, int32_t root,
                    int64_t communicator);
  const void* before_42[1];
  int32_t (*scatterv)(const void* send, const int32_t* counts, const int32_t* starts, int32_t type, void* receive,
                      int32_t count, int32_t receive_type, int32_t root, int64_t communicator);
  int32_t (*send)(const void* buffer, int32_t count, int32_t type, int32_t destination, int32_t tag, int64_t communicator);
  const void* before_62[18];
  int64_t (*comm_f2c)(const int32_t* communicator);
} nuq_mpi_wrappers;
extern NUQ_VISIBLE const nuq_mpi_wrappers nuq_serv_mpi_wrappers;
NUQ_VISIBLE const nuq_mpi_wrappers* nuq_serv_get_mpi_wrappers(void);

/* The same with 64-bit counts. Reductions work in place where both buffers are the same. */
NUQ_VISIBLE int32_t nuq_cpds_cpds_mpi_allgather(const void* send, int64_t count, int32_t type, void* receive,
                                                int64_t receive_count, int32_t receive_type, int64_t communicator);
NUQ_VISIBLE int32_t nuq_cpds_cpds_mpi_allreduce(const void* send, void* receive, int64_t count, int32_t type, int32_t operation,
                                                int64_t communicator);
NUQ_VISIBLE int32_t nuq_cpds_cpds_mpi_bcast(void* buffer, int64_t count, int32_t type, int32_t root, int64_t communicator);
NUQ_VISIBLE int32_t nuq_cpds_cpds_mpi_reduce(const void* send, void* receive, int64_t count, int32_t type, int32_t operation,
                                             int32_t root, int64_t communicator);
NUQ_VISIBLE int32_t nuq_cpds_cpds_mpi_gatherv(const void* send, int64_t count, int32_t type, void* receive,
                                              const int64_t* counts, const int64_t* starts, int32_t receive_type, int32_t root,
                                              int64_t communicator);
NUQ_VISIBLE int32_t nuq_cpds_cpds_mpi_scatterv(const void* send, const int64_t* counts, const int64_t* starts, int32_t type,
                                               void* receive, int64_t count, int32_t receive_type, int32_t root,
                                               int64_t communicator);
NUQ_VISIBLE int32_t nuq_cpds_cpds_mpi_alltoallv(const void* send, const int64_t* counts, const int64_t* starts, int32_t type,
                                                void* receive, const int64_t* receive_counts, const int64_t* receive_starts,
                                                int32_t receive_type, int64_t communicator);
NUQ_VISIBLE int32_t nuq_cpds_cpds_mpi_send(const void* buffer, int64_t count, int32_t type, int32_t destination, int32_t tag,
                                           int64_t communicator);
NUQ_VISIBLE int32_t nuq_cpds_cpds_mpi_recv(void* buffer, int64_t count, int32_t type, int32_t source, int32_t tag,
                                           int64_t communicator, void* status);

/* Returns once process `root` calls it too. The others sleep until then: in every other operation a waiting process keeps a
 * core busy, which the threads of the working one may need. */
NUQ_VISIBLE int32_t nuq_core_wait_for_process(int32_t root, int64_t communicator);

/* Messages that travel while their sender and receiver do other work. Buffers and request are in use until the message is
 * finished on this side. */
NUQ_VISIBLE int32_t nuq_core_start_send(const void* buffer, int64_t count, int32_t type, int32_t destination, int32_t tag,
                                        int64_t communicator, int64_t* request);
NUQ_VISIBLE int32_t nuq_core_start_receive(void* buffer, int64_t count, int32_t type, int32_t source, int32_t tag,
                                           int64_t communicator, int64_t* request);
NUQ_VISIBLE int32_t nuq_core_finish_message(int64_t* request);
NUQ_VISIBLE int32_t nuq_core_look_at_message(int64_t* request, int32_t* is_finished); /* doesn't wait */

NUQ_EXTERN_C_END

#endif
