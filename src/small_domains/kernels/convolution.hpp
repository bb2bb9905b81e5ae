#pragma once

#include "threading/dispatch/addresses.hpp"

// The dispatch stubs of the convolution kernels, for other layers: arguments as the kernels take them.
namespace nuq::family::conv {

template <class T> using newtask_f = void*(void*, int, int, int, int, int, int, void*, void*, void*);
template <class T> using newtaskx_f = void*(void*, int, int, int, int, int, int, void*, void*, void*, void*, void*);
template <class T> using copytask_f = addresses<2, void*>;
template <class T> using edittask_f = void*(void*, int, void*);
template <class T> using deletetask_f = addresses<1, void*>;
template <class T> using exec_f = addresses<7, void*>;
template <class T> using execx_f = addresses<5, void*>;

}  // namespace nuq::family::conv

extern "C" {
#define K(name, type, family_type) nuq::family::conv::family_type<type> nuq_conv_##name;
#include "small_domains/kernels/convolution.def"
#undef K
}
