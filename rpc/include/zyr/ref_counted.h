#pragma once

#include <atomic>
#include <boost/intrusive_ptr.hpp>
#include <cstdint>

namespace zyr {

// An object that is shared by counted references. Hold them in a boost::intrusive_ptr.
class IRefCountable {
 public:
  virtual ~IRefCountable() = default;
  virtual void AddRef() const = 0;
  virtual void Release() const = 0;
};

inline void intrusive_ptr_add_ref(IRefCountable const* object) { object->AddRef(); }
inline void intrusive_ptr_release(IRefCountable const* object) { object->Release(); }

// Implements the counting of `Interface` for the class `Derived`. The count starts at 0: whoever
// makes an object puts it into a boost::intrusive_ptr at once, before another thread can see it.
// The last reference deletes it.
template <typename Derived, typename Interface>
class RefCounted : public Interface {
 public:
  void AddRef() const override { intrusive_ptr_add_ref(this); }
  void Release() const override { intrusive_ptr_release(this); }

  // A boost::intrusive_ptr to the class itself finds these two, and saves the virtual call.
  //
  // The first and the last holder do without the atomic addition, which saves a quarter of a short
  // call. They are alone with the object: a further reference can only be a copy of theirs. And
  // whoever finds the count at 1 sees all that earlier holders wrote: each of them left with
  // release order, and since then the count has only changed by atomic additions.
  friend void intrusive_ptr_add_ref(RefCounted const* object) {
    if (object->count_.load(std::memory_order_relaxed) == 0) {
      object->count_.store(1, std::memory_order_relaxed);
    } else {
      object->count_.fetch_add(1, std::memory_order_relaxed);
    }
  }
  friend void intrusive_ptr_release(RefCounted const* object) {
    if (object->count_.load(std::memory_order_acquire) == 1 ||
        object->count_.fetch_sub(1, std::memory_order_acq_rel) == 1) {
      delete static_cast<Derived const*>(object);
    }
  }

 private:
  mutable std::atomic<std::int32_t> count_{0};
};

}  // namespace zyr
