/*
 * Pairs enumerators with the words that stand for them, one struct for each vocabulary, and hands
 * each struct to SmartEnum as its parameter. Within a struct, `Value` and `words` are tied by
 * order alone. A new entry therefore needs the same place in both lists, and one put in the middle
 * renumbers all that follow.
 */
#pragma once

#include "base/smart_enum.h"

namespace zel::base {

// The vocabularies that files and hosts exchange with more than one part of the library. Words are stored and
// compared exactly as written here; a word's number is its position.

struct TextureOriginWords
{
    // 0 and 1 are also the numbers by which hosts give the texture origin to
    // TextureDecoder::create.
    enum Value { TopLeft, BottomLeft };
    static constexpr const char* words[] = {"TOP_LEFT", "BOTTOM_LEFT"};
};
using TextureOrigin = SmartEnum<TextureOriginWords>;

/// The role of a texture's channels.
struct TextureChannelWords
{
    enum Value {
        Color,
        Normal,
        Lobe,
        Height,
        Alpha,
        AnisoRotation,
        Fresnel,
        ColorAlpha,
        Ior,
        SpecularAmount
    };
    // Runs row by row, not down the columns: "Alpha" is 4 and "IOR" 8, as in `Value`.
    static constexpr const char* words[] = {"Color", "Normal",        "Lobe",    "Height",
                                            "Alpha", "AnisoRotation", "Fresnel", "ColorAlpha",
                                            "IOR",   "SpecularAmount"};
};
using TextureChannel = SmartEnum<TextureChannelWords>;

struct RepresentationConversionWords
{
    // These numbers aren't the host's flags: GgxToEpGgx is 2 here, but 0x0010 in
    // conversion_flags.cpp, where a table links the two.
    enum Value {
        Cpa2ToGgx,
        SvToUniform,
        GgxToEpGgx,
        EpGgxToGgx,
        CoatingRefractToNoRefract,
        CoatingNoRefractToSimpleNoRefract
    };
    static constexpr const char* words[] = {"CPA2_to_GGX",
                                            "SV_to_Uniform",
                                            "GGX_to_EPGGX",
                                            "EPGGX_to_GGX",
                                            "Coating_Refract_to_NoRefract",
                                            "Coating_NoRefract_to_SimpleNoRefract"};
};
using RepresentationConversion = SmartEnum<RepresentationConversionWords>;

struct CompatibilityProfileWords
{
    enum Value {
        SvbrdfWard,
        SvbrdfGgx,
        EpSvbrdfGgx,
        CarPaint2,
        Btf,
        Volumetric,
        SvbsdfGgx,
        SvbsdfGgxDirac,
        SvbsdfGgxDiracNoRefract,
        SvbsdfGgxDiracSimpleNoRefract,
        Layering
    };
    // Spelling differs from the enumerators by more than the prefix: SvbrdfGgx, number 1, goes
    // with "ZelSvbrdfGGX".
    static constexpr const char* words[] = {"ZelSvbrdfWard",
                                            "ZelSvbrdfGGX",
                                            "ZelEPSvbrdfGGX",
                                            "ZelCarPaint2",
                                            "ZelBtf",
                                            "ZelVolumetric",
                                            "ZelSvbsdfGGX",
                                            "ZelSvbsdfGGXDirac",
                                            "ZelSvbsdfGGXDiracNoRefract",
                                            "ZelSvbsdfGGXDiracSimpleNoRefract",
                                            "ZelLayering"};
};
using CompatibilityProfile = SmartEnum<CompatibilityProfileWords>;

struct ClearCoatCompatibilityProfileWords
{
    // None is an entry like the others, with the number 0 and a word of its own, "CCNone", rather
    // than an empty text.
    enum Value { None, Refract, NoRefract, SimpleNoRefract };
    static constexpr const char* words[] = {"CCNone", "CCRefract", "CCNoRefract", "CCSimpleNoRefract"};
};
using ClearCoatCompatibilityProfile = SmartEnum<ClearCoatCompatibilityProfileWords>;

} // namespace zel::base
