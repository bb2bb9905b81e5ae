/* The exported names of dispatcher.def, one jump each through the table in dispatcher.cpp, whose order is the same. */
#define NUQ_JUMP_TABLE nuq_solve_dispatchers
#define NUQ_JUMP_ROWS "direct_solver/solve/dispatcher.def"
#include "platform/core/solver/exports/jump_table.h"
