// The setters of the programming interface. Each is one store: none reads the environment.

#include "threading/settings.hpp"

#include <nuq/service.h>

namespace nuq {

thread_settings settings;

}  // namespace nuq

using nuq::settings;

extern "C" {

void nuq_serv_set_num_threads(int count) {
  if (count > 0) settings.num_threads[NUQ_DOMAIN_ALL] = count;
}

int nuq_serv_domain_set_num_threads(int count, int domain) {
  if (count < 0 || domain < 0 || domain >= nuq::domain_count) return 0;
  settings.num_threads[domain] = count;
  return 1;
}

void nuq_serv_set_dynamic(int flag) { settings.nuq_dynamic = flag != 0; }

void nuq_serv_set_num_stripes(int count) {
  if (count >= 0) settings.nuq_num_stripes = count;
}

void nuq_serv_mpi_safe(int flag) { settings.mpi_safety = flag == 1; }

}  // extern "C"
