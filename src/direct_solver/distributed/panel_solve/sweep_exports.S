/* The exported names of sweep_exports.def, one jump each through the table in sweep_exports.cpp, whose order is the same. */
#define NUQ_JUMP_TABLE nuq_shared_sweeps
#define NUQ_JUMP_ROWS "direct_solver/distributed/panel_solve/sweep_exports.def"
#include "platform/core/solver/exports/jump_table.h"
