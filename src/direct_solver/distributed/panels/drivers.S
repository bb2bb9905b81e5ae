/* The exported names of drivers.def, one jump each through the table in drivers.cpp, whose order is the same. */
#define NUQ_JUMP_TABLE nuq_panel_drivers
#define NUQ_JUMP_ROWS "direct_solver/distributed/panels/drivers.def"
#include "platform/core/solver/exports/jump_table.h"
