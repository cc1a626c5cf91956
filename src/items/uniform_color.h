#pragma once

#include "items/resource.h"

namespace zel::items {

/// One colour: a value for each channel of its specification.
class UniformColor
{
public:
    /// Throws std::runtime_error when there is another number of values.
    UniformColor(std::vector<float> values, color::ColorSpecPointer colorSpec);
    /// The same value in every channel.
    UniformColor(const color::ColorSpecPointer& colorSpec, float value);
    /// Throws std::runtime_error unless the resource is a single colour with a specification that fits it.
    explicit UniformColor(const Resource& resource);

    const std::vector<float>& values() const { return values_; }
    const color::ColorSpecPointer& colorSpec() const { return colorSpec_; }

private:
    std::vector<float> values_;
    color::ColorSpecPointer colorSpec_;
};

} // namespace zel::items
