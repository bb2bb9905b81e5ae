/* The exported names of cores.def, one jump each through the table in cores.cpp, whose order is the same. */
#define NUQ_JUMP_TABLE nuq_panel_cores
#define NUQ_JUMP_ROWS "direct_solver/distributed/panels/cores.def"
#include "platform/core/solver/exports/jump_table.h"
