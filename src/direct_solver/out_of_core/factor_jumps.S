/* The exported names of factor.def, one jump each through the table in factor.cpp. */
#define NUQ_JUMP_TABLE nuq_disk_factorisations
#define NUQ_JUMP_ROWS "direct_solver/out_of_core/factor.def"
#include "platform/core/solver/exports/jump_table.h"
