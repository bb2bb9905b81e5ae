#pragma once

#include "sparse_handle/records.hpp"

// What every operation on a handle may ask for before it begins. All answer with a status.
namespace nuq {

// Leaves the transposed record on the handle, with the values that the operation needs: conjugated ones for a complex matrix
// and NUQ_SPARSE_CONJUGATED.
template <class T, class I>
int provide_transposed(typed_handle<T, I>& handle, int operation);

// Gives the matrix arrays of its own in which the lines follow each other; nothing to do if they do.
template <class T, class I>
int pack_lines(typed_handle<T, I>& handle);

// Gives the matrix packed arrays of its own, so that its entries may be moved; nothing to do if it has them.
template <class T, class I>
int own_arrays(typed_handle<T, I>& handle);

// Sorts the lines of one of the handle's records by index unless they are sorted. Never moves entries in the caller's arrays:
// without memory for a copy, `sorted` stays false and the answer is false.
template <class T, class I>
bool sort_if_required(typed_handle<T, I>& handle, storage_record<T, I>& record);

}  // namespace nuq
