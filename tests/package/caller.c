/* Built as C and, through caller.cpp, as C++. */
#include "all_headers.h"

#include <stdio.h>

int main(void) {
  nuq_serv_set_num_threads(1);
  nuq_serv_print_verbose_info(0, "a call from another project", 0.001);
  return nuq_serv_get_max_threads() == 1 ? 0 : 1;
}
