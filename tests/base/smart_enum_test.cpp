/*
 * Pins down how word-based enumeration values behave, and how sets of conversions turn into bit
 * flags and back. A value carries a number and a text: unlisted words share one number, so
 * comparison has to look at the text as well. The set tests build on this, since only listed
 * values get into a set. The flag tests then use such sets as the expected result of decoding and
 * as the input of encoding.
 */
#include <latch>
#include <thread>

#include <gtest/gtest.h>

#include "base/conversion_flags.h"
#include "base/model_enumerations.h"

namespace zel::base {
namespace {

using Conversion = RepresentationConversion;

TEST(SmartEnum, UnlistedWordsShareTheNumberOfTheEmptyValueButKeepTheirText)
{
    const TextureOrigin listed(L"BOTTOM_LEFT");
    const TextureOrigin unlisted(L"bottom_left");
    EXPECT_TRUE(listed == TextureOrigin::BottomLeft);
    // An unlisted word has number 2, just as the empty value does. value() alone can't tell them
    // apart, but comparison does, and it heeds upper and lower case.
    EXPECT_EQ(unlisted.value(), 2);
    EXPECT_EQ(unlisted.narrowName(), "bottom_left");
    EXPECT_TRUE(unlisted == TextureOrigin(L"bottom_left"));
    EXPECT_FALSE(unlisted == TextureOrigin(L"Bottom_Left"));
    EXPECT_FALSE(unlisted == TextureOrigin());
}

TEST(SmartEnum, WhatIsNoWordIsEmpty)
{
    // Two lies just past the listed numbers, so fromValue(2) gives the empty value and not one of
    // the unlisted words that share this number.
    for (TextureOrigin empty : {TextureOrigin(), TextureOrigin::fromValue(-1), TextureOrigin::fromValue(2),
                                TextureOrigin(L""), TextureOrigin::valueFromName(L"")}) {
        EXPECT_TRUE(empty.empty());
        EXPECT_TRUE(empty.equals(2));
        EXPECT_FALSE(empty.isDefaultValue());
        EXPECT_EQ(empty.narrowName(), "");
        // Addresses are compared, not texts: all empty values refer to one string, which outlives
        // the temporary here.
        EXPECT_EQ(&empty.orEmptyWideString(), &TextureOrigin().orEmptyWideString());
    }
}

TEST(SmartEnum, EqualWordsOfTwoVocabulariesHaveTheirOwnNumbers)
{
    EXPECT_EQ(SpecularModelType(L"GGX").value(), 6);
    EXPECT_EQ(TransmissionModelType(L"GGX").value(), 2);
    EXPECT_EQ(CompatibilityProfile(L"ZelLayering").value(), 10);
}

TEST(SmartEnum, ThreadsThatMeetAWordTogetherGetOneEntry)
{
    constexpr int numThreads = 8;
    constexpr int numWords = 200;
    // The outer vector has its full size before a thread starts, so the references stay valid, and
    // each thread fills only its own element without a lock.
    std::vector<std::vector<SheenModelType>> met(numThreads);
    // Holds every thread until all 8 have arrived, so that they meet the new words at nearly the
    // same time.
    std::latch start(numThreads);
    std::vector<std::thread> threads;
    for (auto& words : met)
        threads.emplace_back([&words, &start] {
            start.arrive_and_wait();
            for (int i = 0; i < numWords; ++i)
                words.emplace_back(L"word " + std::to_wstring(i));
        });
    for (std::thread& thread : threads)
        thread.join();

    for (const auto& words : met)
        EXPECT_TRUE(words == met.front());
    EXPECT_EQ(met.front()[7].orEmptyWideString(), L"word 7");
    // Meeting 200 unlisted words has not turned number 1 into a listed value.
    EXPECT_TRUE(SheenModelType::fromValue(1).empty());
}

TEST(SmartEnumSet, HoldsListedValuesInTheirOrder)
{
    // The values are given against their order, and the empty and the unlisted one leave no trace
    // in the set.
    ConversionSet set{Conversion::EpGgxToGgx, Conversion::Cpa2ToGgx, Conversion(), Conversion(L"unlisted")};
    std::string words;
    for (Conversion conversion : set)
        words += conversion.narrowName() + " ";
    EXPECT_EQ(words, "CPA2_to_GGX EPGGX_to_GGX ");
    set.remove(Conversion::Cpa2ToGgx);
    set.remove(Conversion::EpGgxToGgx);
    EXPECT_TRUE(set.empty());
}

TEST(ConversionFlags, NameConversionsBothWays)
{
    const struct
    {
        uint32_t flags;
        ConversionSet set;
    } cases[] = {
        {0, {}},
        {0x3001,
         {Conversion::Cpa2ToGgx, Conversion::CoatingRefractToNoRefract,
          Conversion::CoatingNoRefractToSimpleNoRefract}},
        {0x0010, {Conversion::GgxToEpGgx}},
        {0x0020, {Conversion::EpGgxToGgx}},
    };
    for (const auto& [flags, set] : cases) {
        EXPECT_TRUE(conversionFlagsToSet(flags) == set) << flags;
        EXPECT_EQ(conversionSetToFlags(set), flags);
    }
    // SvToUniform has no flag, so it adds nothing to the result and would be lost on the way back.
    EXPECT_EQ(conversionSetToFlags({Conversion::SvToUniform, Conversion::GgxToEpGgx}), 0x0010u);
}

TEST(ConversionFlags, FlagsThatMakeNoSenseAreRefused)
{
    // 0x0030 joins 0x0010 and 0x0020, which ask for GGX to EP-GGX and the reverse at once. 0x4030
    // holds this pair too but gets the other message, so unknown bits are looked for first.
    const struct
    {
        uint32_t flags;
        const char* message;
    } cases[] = {
        {0x0002, "Invalid value for iConversionFlags"},
        {0x80000000, "Invalid value for iConversionFlags"},
        {0x4030, "Invalid value for iConversionFlags"},
        {0x0030, "Invalid combination of conversion flags"},
    };
    for (const auto& [flags, message] : cases) {
        try {
            conversionFlagsToSet(flags);
            ADD_FAILURE() << flags << " was accepted";
        } catch (const std::runtime_error& refusal) {
            EXPECT_STREQ(refusal.what(), message) << flags;
        }
    }
}

} // namespace
} // namespace zel::base
