#pragma once

#include "base/smart_enum.h"

namespace zel::base {

// The words by which files say what the channels of a colour stand for.

struct ColorSpecTypeWords
{
    enum Value { Spectral, NonSpectral };
    static constexpr const char* words[] = {"Spectral", "NonSpectral"};
};
using ColorSpecType = SmartEnum<ColorSpecTypeWords>;

struct CieObserverWords
{
    enum Value { Cie1931, Cie1964, Cie2006 };
    /// The year in the second word is wrong, but it is what files hold.
    static constexpr const char* words[] = {"CIE1931_2Degree", "CIE1960_10Degree", "CIE2006"};
};
using CieObserver = SmartEnum<CieObserverWords>;

struct CieIlluminantWords
{
    enum Value { A, D50, D55, D65, D75, E, FL1, FL2, FL4, FL7, FL8, FL11, FL12 };
    static constexpr const char* words[] = {"A",   "D50", "D55", "D65", "D75",  "E",   "FL1",
                                            "FL2", "FL4", "FL7", "FL8", "FL11", "FL12"};
};
using CieIlluminant = SmartEnum<CieIlluminantWords>;

struct TristimulusMethodWords
{
    enum Value { Default };
    static constexpr const char* words[] = {"Default"};
};
using TristimulusMethod = SmartEnum<TristimulusMethodWords>;

} // namespace zel::base
