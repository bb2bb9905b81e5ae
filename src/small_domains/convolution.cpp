#include <nuq/service.h>

#include "threading/team.hpp"

// Runs a function of the convolution layer once on every thread; it shares out the work by itself.
extern "C" NUQ_VISIBLE void nuq_conv_do_parallel(void (*function)(int thread, int threads, void* argument), void* argument) {
  nuq::run_team(nuq_serv_domain_get_max_threads(NUQ_DOMAIN_FFT), [=](int rank, int size) { function(rank, size, argument); });
}
