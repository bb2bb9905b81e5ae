#include "lapack/common/exports.hpp"
#include "platform/core/lapack/routines.hpp"

// Drivers without threads of their own are the core layer's routines.
#define NUQ_FORWARD(name) NUQ_EXPORT_AS(nuq_lapack_##name, nuq_lapack_x##name)
NUQ_FORWARD(sgelqf)
NUQ_FORWARD(dgelqf)
NUQ_FORWARD(cgelqf)
NUQ_FORWARD(zgelqf)
