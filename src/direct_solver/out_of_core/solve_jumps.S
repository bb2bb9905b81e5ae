/* The exported names of solve.def, one jump each through the table in solve.cpp. */
#define NUQ_JUMP_TABLE nuq_disk_solves
#define NUQ_JUMP_ROWS "direct_solver/out_of_core/solve.def"
#include "platform/core/solver/exports/jump_table.h"
