#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "brdf/vector3.h"

namespace zel::decode {

class Svbrdf;

/// What one texel feeds into an evaluation, in the order in which a prefetched texel holds it.
enum class TexelPart : uint8_t {
    Alpha,
    Normal,
    Rotation,
    SpecularAmount,
    CoatNormal,
    CoatIor,
    InternalReflection,
    Lobe,
    Fresnel,
    Diffuse,
    Specular,
    SheenLobe,
    SheenColor,
    Transmission,
    CoatColor,
    CoatRoughness,
};

template <class T>
struct PerTexelPart : std::array<T, 16>
{
    T& operator[](TexelPart part) { return this->data()[static_cast<size_t>(part)]; }
    const T& operator[](TexelPart part) const { return this->data()[static_cast<size_t>(part)]; }
};

/// A texel as a flat run of floats, of which hosts may keep a copy. What a model lacks has no floats.
struct TexelPrefetchLayout
{
    explicit TexelPrefetchLayout(const Svbrdf& svbrdf);

    bool has(TexelPart part) const { return count[part] > 0; }

    PerTexelPart<uint32_t> first, count;
    uint32_t size; ///< all floats
};

inline brdf::Vector3 vectorAt(const float* values)
{
    return {values[0], values[1], values[2]};
}

/// But for rounding. The zero vector has no direction that could get a length.
inline bool isUnitOrZero(const brdf::Vector3& v)
{
    const float length2 = dotVector3(v, v);
    return length2 == 0.0f || std::abs(length2 - 1.0f) <= 5e-7f;
}

/// The parts of one texel, read where they lie: in textures or among a plan's constants.
class TexelView
{
public:
    /// A part begins at the address `start + step * texel`, `texel` being the texel's number.
    struct Place
    {
        uintptr_t start, step;
    };
    using Places = PerTexelPart<Place>;

    TexelView(const Places& places, uintptr_t texel, bool hasUnitNormals)
        : places_(places), texel_(texel), hasUnitNormals_(hasUnitNormals)
    {
    }

    const float* operator[](TexelPart part) const
    {
        const Place& place = places_[part];
        return reinterpret_cast<const float*>(place.start + place.step * texel_);
    }

    float alpha() const { return std::clamp(*(*this)[TexelPart::Alpha], 0.0f, 1.0f); }
    // Of unit length, or zero.
    brdf::Vector3 normal() const { return unitVectorAt(TexelPart::Normal); }
    brdf::Vector3 coatNormal() const { return unitVectorAt(TexelPart::CoatNormal); }

private:
    brdf::Vector3 unitVectorAt(TexelPart part) const
    {
        const brdf::Vector3 stored = vectorAt((*this)[part]);
        return hasUnitNormals_ ? stored : normalizeVector3(stored);
    }

    const Places& places_;
    const uintptr_t texel_;
    const bool hasUnitNormals_;
};

/// The same of a prefetched texel, whose parts lie ready at fixed places.
class PrefetchedTexel
{
public:
    PrefetchedTexel(const TexelPrefetchLayout& layout, const float* values) : layout_(layout), values_(values)
    {
    }

    const float* operator[](TexelPart part) const { return values_ + layout_.first[part]; }

    float alpha() const { return *(*this)[TexelPart::Alpha]; }
    brdf::Vector3 normal() const { return vectorAt((*this)[TexelPart::Normal]); }
    brdf::Vector3 coatNormal() const { return vectorAt((*this)[TexelPart::CoatNormal]); }

private:
    const TexelPrefetchLayout& layout_;
    const float* const values_;
};

} // namespace zel::decode
