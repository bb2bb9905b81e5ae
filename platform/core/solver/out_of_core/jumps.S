/* The names of services.def, one jump each through the table in services.cpp. */
#define NUQ_JUMP_TABLE nuq_solver_disk_services
#define NUQ_JUMP_ROWS "platform/core/solver/out_of_core/services.def"
#include "platform/core/solver/exports/jump_table.h"
