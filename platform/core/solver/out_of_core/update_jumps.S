/* The names of updates.def, one jump each through the table in updates.cpp. */
#define NUQ_JUMP_TABLE nuq_solver_panel_updates
#define NUQ_JUMP_ROWS "platform/core/solver/out_of_core/updates.def"
#include "platform/core/solver/exports/jump_table.h"
