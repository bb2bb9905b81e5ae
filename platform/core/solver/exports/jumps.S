/* The exported names of kernels.def, one jump each through the table in kernels.cpp. */
#define NUQ_JUMP_TABLE nuq_solver_kernels
#define NUQ_JUMP_ROWS "platform/core/solver/exports/kernels.def"
#include "platform/core/solver/exports/jump_table.h"
