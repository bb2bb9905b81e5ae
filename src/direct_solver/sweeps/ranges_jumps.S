/* The exported names of ranges.def, one jump each through the table in ranges.cpp, whose order is the same. */
#define NUQ_JUMP_TABLE nuq_range_sweeps
#define NUQ_JUMP_ROWS "direct_solver/sweeps/ranges.def"
#include "platform/core/solver/exports/jump_table.h"
