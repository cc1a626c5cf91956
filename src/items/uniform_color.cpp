/*
 * Pairs channel values with a colour specification whose channel count they match, which each
 * constructor either checks or brings about.
 */
#include "items/uniform_color.h"

#include <stdexcept>

namespace zel::items {

UniformColor::UniformColor(std::vector<float> values, color::ColorSpecPointer colorSpec)
    : values_(std::move(values)), colorSpec_(std::move(colorSpec))
{
    // The member is checked, not the parameter, which is empty after the move.
    if (!colorSpec_ || colorSpec_->getNumChannels() != values_.size())
        throw std::runtime_error("Color spec and channel count do not match");
}

// The specification must not be null, as its channel count is read at once.
UniformColor::UniformColor(const color::ColorSpecPointer& colorSpec, float value)
    : values_(colorSpec->getNumChannels(), value), colorSpec_(colorSpec)
{
}

UniformColor::UniformColor(const Resource& resource) : colorSpec_(resource.colorSpec())
{
    if (!colorSpec_)
        throw std::runtime_error("Resource without color spec cannot be loaded into UniformColor object");
    if (resource.getNumChannels() != colorSpec_->getNumChannels())
        throw std::runtime_error("Color spec and channel count do not match in resource");
    if (resource.isTexture)
        throw std::runtime_error("Non uniform resource cannot be loaded into UniformColor object");
    values_.resize(colorSpec_->getNumChannels());
    // Without a texture the colour is the same everywhere, so the default position does.
    resource.sampleAt(values_, {}, {}, false);
}

} // namespace zel::items
