#pragma once

#include <bit>
#include <cstdint>
#include <memory>
#include <shared_mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/immortal.h"

namespace zel::base {

/// One word of a named enumeration. Entries live for ever, so values refer to them without a lock.
struct EnumEntry
{
    std::wstring name;
    int32_t value;
};

/// The words of one named enumeration: those of its vocabulary, numbered by position, and those met later in
/// files or arguments, which all carry the number N, the vocabulary's size.
class EnumTable
{
public:
    explicit EnumTable(std::span<const char* const> words);

    /// The entry numbered `value`, or null outside 0 to N - 1.
    const EnumEntry* fromValue(int64_t value) const
    {
        return value >= 0 && static_cast<uint64_t>(value) < listed_.size() ? listed_[value] : nullptr;
    }
    /// The entry of exactly that name. A word that isn't listed is remembered, so that it can be written
    /// back.
    const EnumEntry* fromName(std::wstring_view name);

private:
    std::vector<const EnumEntry*> listed_;
    std::unordered_map<std::wstring_view, std::unique_ptr<EnumEntry>> byName_;
    std::shared_mutex mutex_;
};

const std::wstring& emptyWideString();
std::string narrowEnumName(const EnumEntry* entry);

/// A value of the vocabulary `Words`, or empty. The vocabulary is a struct with an enum `Value` that names
/// the numbers for the code, and an array `words` that holds the texts of files and interface in the same
/// order:
///
///     struct TextureOriginWords {
///         enum Value { TopLeft, BottomLeft };
///         static constexpr const char* words[] = {"TOP_LEFT", "BOTTOM_LEFT"};
///     };
///     using TextureOrigin = SmartEnum<TextureOriginWords>;
///
/// The empty value and every unlisted word have the integer `count`; two unlisted words still differ.
template <class Words>
class SmartEnum : public Words
{
public:
    using Value = typename Words::Value;
    static constexpr int32_t count = static_cast<int32_t>(std::size(Words::words));

    constexpr SmartEnum() = default;
    SmartEnum(Value value) : entry_(table().fromValue(value)) {}
    explicit SmartEnum(std::wstring_view name) : entry_(name.empty() ? nullptr : table().fromName(name)) {}

    static SmartEnum fromValue(int64_t value) { return SmartEnum(table().fromValue(value)); }
    static SmartEnum valueFromName(std::wstring_view name) { return SmartEnum(name); }

    int32_t value() const { return entry_ ? entry_->value : count; }
    bool empty() const { return entry_ == nullptr; }
    /// Whether the value is one of the vocabulary's own words.
    bool isListed() const { return value() != count; }
    bool isDefaultValue() const { return entry_ && entry_->value == 0; }
    bool equals(int32_t value) const { return this->value() == value; }

    const std::wstring& orEmptyWideString() const { return entry_ ? entry_->name : emptyWideString(); }
    std::string narrowName() const { return narrowEnumName(entry_); }

    /// The entry itself, for hashing. Never dereference an empty value's.
    const EnumEntry* entry() const { return entry_; }

    friend bool operator==(SmartEnum a, SmartEnum b) { return a.entry_ == b.entry_; }
    friend bool operator==(SmartEnum a, Value b) { return a.equals(b); }

private:
    explicit SmartEnum(const EnumEntry* entry) : entry_(entry) {}

    static EnumTable& table()
    {
        static Immortal<EnumTable> table{std::span<const char* const>(Words::words)};
        static_cast<void>(&builtAtLoad_);
        return *table;
    }
    /// Every vocabulary that the program uses is complete before main: no call pays for building it.
    inline static const EnumTable& builtAtLoad_ = table();

    const EnumEntry* entry_ = nullptr;
};

/// A set of listed values of one named enumeration, iterated in their order. Other values leave it unchanged.
template <class Enum>
class SmartEnumSet
{
public:
    static_assert(Enum::count <= 64);

    SmartEnumSet() = default;
    SmartEnumSet(std::initializer_list<Enum> values)
    {
        for (Enum value : values)
            add(value);
    }

    void add(Enum value) { bits_ |= bit(value); }
    void remove(Enum value) { bits_ &= ~bit(value); }
    bool contains(Enum value) const { return (bits_ & bit(value)) != 0; }
    bool empty() const { return bits_ == 0; }
    int32_t size() const { return std::popcount(bits_); }

    class Iterator
    {
    public:
        explicit Iterator(uint64_t bits) : bits_(bits) {}
        Enum operator*() const { return Enum::fromValue(__builtin_ctzll(bits_)); }
        Iterator& operator++()
        {
            bits_ &= bits_ - 1;
            return *this;
        }
        bool operator==(const Iterator&) const = default;

    private:
        uint64_t bits_;
    };
    Iterator begin() const { return Iterator(bits_); }
    Iterator end() const { return Iterator(0); }

    bool operator==(const SmartEnumSet&) const = default;

private:
    static uint64_t bit(Enum value) { return value.isListed() ? uint64_t{1} << value.value() : 0; }

    uint64_t bits_ = 0;
};

} // namespace zel::base

template <class Words>
struct std::hash<zel::base::SmartEnum<Words>>
{
    size_t operator()(zel::base::SmartEnum<Words> value) const noexcept
    {
        return std::hash<const void*>()(value.entry());
    }
};
