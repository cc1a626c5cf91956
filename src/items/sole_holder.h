#pragma once

#include <atomic>
#include <memory>

namespace zel::items {

/// The object for its only holder, who may change it; null while others share it. The holder may have several
/// pointers, and says how many. Whatever is shared here was made without const.
template <class T>
T* asSoleHolder(const std::shared_ptr<const T>& object, long numPointers = 1)
{
    if (object.use_count() != numPointers)
        return nullptr;
    // Another thread may have just let go of it.
    std::atomic_thread_fence(std::memory_order_acquire);
    return const_cast<T*>(object.get());
}

} // namespace zel::items
