/* The exported names of one_vector.def, one jump each through the table in one_vector.cpp, whose order is the same. */
#define NUQ_JUMP_TABLE nuq_one_vector_solves
#define NUQ_JUMP_ROWS "direct_solver/sweeps/one_vector.def"
#include "platform/core/solver/exports/jump_table.h"
