#pragma once

#include <optional>
#include <string>

#include "base/text.h"
#include "container/file_settings.h"

namespace zel::container {

// Attributes of any open object, a group or a dataset. Whatever has another shape than these functions write
// counts as unreadable.

bool hasAttribute(hid_t object, const std::string& name);
void removeAttribute(hid_t object, const std::string& name);

bool readStringAttribute(hid_t object, const std::string& name, base::EncodedString& text,
                         const FileSettings& settings);
/// Doesn't replace an attribute of that name; whether it could be created.
bool writeStringAttribute(hid_t object, const std::string& name, const base::EncodedString& text);

std::optional<int32_t> readInt32Attribute(hid_t object, const std::string& name);
/// Replaces an attribute of that name.
bool writeInt32Attribute(hid_t object, const std::string& name, int32_t value);

} // namespace zel::container
