#pragma once

#include <functional>
#include <map>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>

namespace zel::base {

/// Makes objects that share an interface, each of the class that its name stands for.
template <class Interface>
class NamedCreators
{
public:
    using Creator = std::unique_ptr<Interface> (*)();

    NamedCreators(std::initializer_list<std::pair<std::string_view, Creator>> creators)
    {
        for (const auto& [name, creator] : creators)
            if (!add(name, creator))
                throw std::invalid_argument("name already registered");
    }

    /// False, and nothing changes, when the name is taken.
    bool add(std::string_view name, Creator creator) { return creators_.emplace(name, creator).second; }
    /// Null for a name that isn't there.
    Creator find(std::string_view name) const
    {
        const auto found = creators_.find(name);
        return found == creators_.end() ? nullptr : found->second;
    }

private:
    std::map<std::string, Creator, std::less<>> creators_;
};

} // namespace zel::base
