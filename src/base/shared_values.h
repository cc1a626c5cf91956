#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

namespace zel::base {

/// Large values that several owners need alike. Each is in memory once, for as long as anybody owns it. Any
/// number of threads may use the same object; none of them waits while another one compares values.
template <class T>
class SharedValues
{
public:
    using Pointer = std::shared_ptr<const T>;

    /// The first value that `isWanted`. Where there is none, `otherwise` is added and answered. It may be
    /// null.
    template <class Predicate>
    Pointer find(const Predicate& isWanted, const Pointer& otherwise = nullptr)
    {
        uint64_t number = 0;
        Pointer value = getNext(number, otherwise);
        while (value != otherwise && !isWanted(*value))
            value = getNext(number, otherwise);
        return value;
    }

private:
    /// The value after the one with that number, which becomes its own. After the last one, the new one is
    /// added: it was then compared with all others, whoever has added them meanwhile.
    Pointer getNext(uint64_t& number, const Pointer& added)
    {
        const std::lock_guard lock(mutex_);
        auto next = values_.upper_bound(number);
        while (next != values_.end()) {
            number = next->first;
            if (Pointer value = next->second.lock())
                return value;
            next = values_.erase(next);
        }
        if (added)
            values_.emplace(++lastNumber_, added);
        return added;
    }

    std::mutex mutex_;
    uint64_t lastNumber_ = 0;
    std::map<uint64_t, std::weak_ptr<const T>> values_; ///< by numbers that are never used again
};

} // namespace zel::base
