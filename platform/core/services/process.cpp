#include <cstdlib>

#include "platform/core/services.h"

extern "C" void nuq_serv_exit(int code) { std::exit(code); }
extern "C" void nuq_serv_load_lapack_dll() {}
extern "C" void* nuq_serv_load_lapack_fun(const char*) { return nullptr; }
extern "C" int nuq_serv_print(int, int, int, ...) { return 0; }
