/* The exported names of drivers.def, one jump each through the table in solve.cpp, whose order is the same. */
#define NUQ_JUMP_TABLE nuq_shared_solves
#define NUQ_JUMP_ROWS "direct_solver/distributed/panel_solve/drivers.def"
#include "platform/core/solver/exports/jump_table.h"
