#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <memory>
#include <new>
#include <utility>

#include "threading/work_array.hpp"

// Who owns what on a sparse handle. Records and arrays release themselves with the record that they hang on, so that no
// routine has to know what the others have added.
namespace nuq {

// Carries the function that releases the record: X may be incomplete wherever a record is only kept or dropped, and a record
// is released by the library that knows it.
template <class X>
struct record_release {
  void (*function)(X*) = nullptr;
  void operator()(X* record) const { function(record); }
};
template <class X>
using record_ptr = std::unique_ptr<X, record_release<X>>;

template <class X>
void release_record(X* record) {
  record->~X();
  nuq_serv_free(record);
}

// Null when memory is short.
template <class X, class... Arguments>
record_ptr<X> make_record(Arguments&&... arguments) {
  void* const memory = nuq_serv_malloc(sizeof(X), std::max<std::size_t>(alignof(X), 64));
  if (!memory) return {};
  return record_ptr<X>(new (memory) X{std::forward<Arguments>(arguments)...}, {&release_record<X>});
}

// What is made of a matrix when a reader first needs it. Several readers of one handle may need it at the same moment: each
// makes it, the first one leaves his here, and the others take that and drop their own. Whoever removes it is alone with the
// handle.
template <class X>
class made_once {
 public:
  X* get() const { return shown_.load(std::memory_order_acquire); }
  X* operator->() const { return get(); }
  X& operator*() const { return *get(); }
  explicit operator bool() const { return get() != nullptr; }

  // Answers what stands here from now on.
  X* offer(record_ptr<X> made) const {
    X* before = nullptr;
    if (!shown_.compare_exchange_strong(before, made.get(), std::memory_order_acq_rel)) return before;
    owner_ = std::move(made);
    return owner_.get();
  }
  void reset() {
    shown_.store(nullptr, std::memory_order_relaxed);
    owner_.reset();
  }

 private:
  mutable std::atomic<X*> shown_ = nullptr;
  mutable record_ptr<X> owner_;  // only touched by the one who left it, and by those who are alone with the handle
};

// An array that belongs to the record, or one of somebody else's that outlives it.
template <class T>
class held_array {
 public:
  held_array() = default;
  held_array(work_array<T> owned) : data_(owned.get()), owned_(std::move(owned)) {}
  static held_array borrowed(T* data) {
    held_array array;
    array.data_ = data;
    return array;
  }
  held_array(held_array&& other) noexcept : data_(std::exchange(other.data_, nullptr)), owned_(std::move(other.owned_)) {}
  held_array& operator=(held_array&& other) noexcept {
    data_ = std::exchange(other.data_, nullptr);
    owned_ = std::move(other.owned_);
    return *this;
  }

  T* get() const { return data_; }
  T& operator[](std::ptrdiff_t i) const { return data_[i]; }
  explicit operator bool() const { return data_ != nullptr; }
  bool is_owned() const { return owned_ != nullptr; }
  void reset() { *this = held_array(); }
  // To whom the answer belongs from now on, if it belonged to the record.
  T* release() {
    static_cast<void>(owned_.release());
    return std::exchange(data_, nullptr);
  }

 private:
  T* data_ = nullptr;
  work_array<T> owned_;
};

}  // namespace nuq
