#pragma once

#include <atomic>
#include <memory>

namespace zel::items {

/// The object for its only holder, who may change it; null while others share it. Whatever is shared here was
/// made without const.
template <class T>
T* asSoleHolder(const std::shared_ptr<const T>& object)
{
    if (object.use_count() != 1)
        return nullptr;
    // Another thread may have just let go of it.
    std::atomic_thread_fence(std::memory_order_acquire);
    return const_cast<T*>(object.get());
}

} // namespace zel::items
