/*
 * Reads texts of fixed and of variable length from datasets and attributes. The readers of a
 * single text go through readText and the list readers straight to readTexts, which picks the way
 * of reading by the stored type and settles the encoding; conversions to wide, Latin-1 or UTF-8
 * follow after that. Texts of variable length are checked before HDF5 reads them into memory of
 * limited size. listTexts gives up altogether as soon as something can't be read, and timestamps
 * are parsed from a tagged text.
 */
#include <algorithm>
#include <chrono>
#include <iomanip>
#include <iterator>
#include <locale>
#include <memory_resource>
#include <new>
#include <sstream>
#include <stdexcept>

#include "container/attribute_values.h"
#include "container/group_values.h"
#include "container/hdf5_turns.h"
#include "container/open_dataset.h"
#include "container/stored_text.h"
#include "container/text_heap.h"

namespace zel::container {
namespace {

// HDF5 gives every element memory of its own, and elements may all refer to one long text: what they take
// together is bounded by `limit`, which honest texts can't exceed, since they lie in the file one by one.
class TextMemory
{
public:
    TextMemory(uint64_t limit, const FileSettings& settings)
        : left_(limit), transfer_(H5Pcopy(settings.textTransfer))
    {
        // The callbacks get the address of this object, so it must stay in place while the list is
        // in use. Working on a copy of the list keeps the shared settings as they are.
        H5Pset_vlen_mem_manager(transfer_, allocate, this, release, nullptr);
    }
    hid_t transfer() const { return transfer_; }

private:
    static void* allocate(size_t size, void* self)
    {
        auto& memory = *static_cast<TextMemory*>(self);
        // Null makes the read fail as a whole. Comparing before subtracting keeps the unsigned
        // rest from wrapping around.
        if (size > memory.left_)
            return nullptr;
        memory.left_ -= size;
        try {
            return memory.texts_.allocate(size, 1);
        } catch (const std::bad_alloc&) {
            return nullptr; // an exception must not pass through HDF5
        }
    }
    // Single texts aren't given back; `texts_` frees them together when this object is destroyed.
    // Until then their pointers stay valid.
    static void release(void*, void*) {}

    uint64_t left_;
    std::pmr::monotonic_buffer_resource texts_;
    Hdf5Handle transfer_;
};

bool readVariableTexts(const OpenDataset& dataset, std::vector<std::string>& strings)
{
    const uint64_t fileSize = dataset.fileSize();
    // More elements than the file has bytes are refused before a pointer is allocated for each.
    // The stored structures are examined before H5Dread follows them.
    if (dataset.numElements() > fileSize || !dataset.areChunksSound() ||
        !areTextsSound(dataset.id(), dataset.numElements(), dataset.settings()))
        return false;
    const TextMemory memory(fileSize, dataset.settings());
    std::vector<const char*> texts(dataset.numElements());
    if (H5Dread(dataset.id(), dataset.type(), H5S_ALL, H5S_ALL, memory.transfer(), texts.data()) < 0)
        return false;
    // The pointers lead into `memory`, so the texts are copied while it exists. A null pointer
    // counts as an empty text.
    for (const char* text : texts)
        strings.emplace_back(text ? text : "");
    return true;
}

bool readFixedText(const OpenDataset& dataset, std::vector<std::string>& strings)
{
    std::string text(H5Tget_size(dataset.type()), '\0');
    // Only a single text of fixed length is taken; a list of them counts as unreadable.
    if (dataset.numElements() != 1 || !dataset.read(dataset.type(), text.data()))
        return false;
    // Without a zero byte, find gives the largest size_t, and the minimum keeps the full length: a
    // size of 4 can hold "ab" with two zeros or all of "abcd".
    text.resize(std::min(text.find('\0'), text.size()));
    strings.push_back(std::move(text));
    return true;
}

bool readTexts(const OpenDataset& dataset, GroupValues::StringList& list)
{
    // The count is tested first, since an absent dataset has no elements and no type to ask about.
    if (dataset.numElements() == 0 || H5Tget_class(dataset.type()) != H5T_STRING)
        return false;
    const bool isVariable = H5Tis_variable_str(dataset.type()) > 0;
    if (!(isVariable ? readVariableTexts : readFixedText)(dataset, list.strings))
        return false;
    // The flag stands for the whole list: one text that isn't UTF-8 clears it.
    list.isUtf8 = std::all_of(list.strings.begin(), list.strings.end(),
                              [&](const std::string& text) { return isStoredUtf8(dataset.type(), text); });
    return true;
}

bool readText(const OpenDataset& dataset, base::EncodedString& text)
{
    GroupValues::StringList list;
    // Testing the count first avoids reading a long list just to reject it.
    const bool found = dataset.numElements() == 1 && readTexts(dataset, list);
    text = found ? base::EncodedString{std::move(list.strings[0]), list.isUtf8} : base::EncodedString();
    return found;
}

/// Whether values of that type lead to no object, unless they are texts that do.
bool isWithoutReferences(hid_t type)
{
    // H5Tdetect_class also looks inside compounds and arrays. Texts nested there wouldn't be
    // collected, so only a type that is itself a string may contain any. A failed detection is
    // negative and counts as a possible reference.
    return H5Tdetect_class(type, H5T_REFERENCE) == 0 &&
           (H5Tget_class(type) == H5T_STRING || H5Tdetect_class(type, H5T_STRING) == 0);
}

/// Adds an attribute's texts, any number of them; false when they can't be read.
bool addTexts(hid_t attribute, hid_t type, const FileSettings& settings, std::vector<std::string>& texts)
{
    const Hdf5Handle space(H5Aget_space(attribute));
    const hssize_t count = H5Sget_simple_extent_npoints(space);
    // An attribute without elements has nothing to miss, but a negative count is a failure.
    if (count <= 0)
        return count == 0;
    if (H5Tis_variable_str(type) > 0) {
        std::vector<char*> values(count);
        if (!areTextsSound(attribute, count, settings) || H5Aread(attribute, type, values.data()) < 0)
            return false;
        for (const char* text : values)
            texts.emplace_back(text ? text : "");
        // HDF5 allocated these texts one by one, and they are released only after the copies are
        // made.
        return H5Dvlen_reclaim(type, space, H5P_DEFAULT, values.data()) >= 0;
    }
    const size_t size = H5Tget_size(type);
    std::string values(size * count, '\0');
    if (H5Aread(attribute, type, values.data()) < 0)
        return false;
    // Each slot is copied by itself and so gets a terminator, which keeps a text that fills its
    // slot from running into the next one.
    for (size_t start = 0; start < values.size(); start += size)
        texts.emplace_back(values.substr(start, size).c_str()); // up to what fills it up
    return true;
}

/// False when the attributes may refer to objects in another way than by the texts that could be read.
bool addAttributeTexts(hid_t object, const FileSettings& settings, std::vector<std::string>& texts)
{
    bool areAll = true;
    forEachAttribute(object, [&](hid_t attribute, hid_t type) {
        // One attribute that fails keeps the result false, whatever the later ones yield.
        areAll &= isWithoutReferences(type) &&
                  (H5Tget_class(type) != H5T_STRING || addTexts(attribute, type, settings, texts));
    });
    return areAll;
}

} // namespace

bool GroupValues::readStringDataset(const std::string& name, base::EncodedString& text) const
{
    return readText(OpenDataset(group_, name, settings_), text);
}

bool GroupValues::readWideStringDataset(const std::string& name, std::wstring& text) const
{
    base::EncodedString stored;
    const bool found = readStringDataset(name, stored);
    // A failed read leaves `stored` empty, so `text` doesn't keep its former value.
    text = stored.toWide();
    return found;
}

bool GroupValues::readLatin1StringDataset(const std::string& name, std::string& text) const
{
    base::EncodedString stored;
    const bool found = readStringDataset(name, stored);
    text = stored.toLatin1();
    return found;
}

bool GroupValues::readUtf8StringDataset(const std::string& name, std::string& text) const
{
    base::EncodedString stored;
    const bool found = readStringDataset(name, stored);
    // UTF-8 bytes are passed on as they are; others are converted by way of wide characters.
    text = stored.isUtf8 ? std::move(stored.bytes) : base::wideToUtf8(stored.toWide());
    return found;
}

std::wstring GroupValues::readWideStringDatasetOr(const std::string& name, std::wstring_view otherwise) const
{
    std::wstring text;
    // The fallback is for a failed read only: a stored text that is empty is returned as empty.
    return readWideStringDataset(name, text) ? text : std::wstring(otherwise);
}

bool GroupValues::readStringListDatasetEx(const std::string& name, StringList& list) const
{
    list = {};
    return readTexts(OpenDataset(group_, name, settings_), list);
}

bool GroupValues::readStringListDataset(const std::string& name, std::vector<std::string>& strings) const
{
    StringList list;
    const bool found = readStringListDatasetEx(name, list);
    strings = std::move(list.strings);
    return found;
}

std::optional<std::vector<std::string>> GroupValues::listTexts() const
{
    const QuietHdf5 quiet;
    try {
        std::vector<std::string> texts;
        if (!addAttributeTexts(group_, *settings_, texts))
            return std::nullopt;
        for (const std::string& name : listDatasetNames()) {
            const OpenDataset dataset(group_, name, settings_);
            // Datasets without elements have no texts to miss. They must not reach readTexts,
            // which answers false for them.
            const bool holdsTexts = dataset.numElements() > 0 && H5Tget_class(dataset.type()) == H5T_STRING;
            StringList list;
            // A dataset that is listed but can't be opened might hold anything, so it ends the
            // search, too.
            if (!dataset || !isWithoutReferences(dataset.type()) ||
                (holdsTexts && !readTexts(dataset, list)) ||
                !addAttributeTexts(dataset.id(), *settings_, texts))
                return std::nullopt;
            std::ranges::move(list.strings, std::back_inserter(texts));
        }
        return texts;
    } catch (const std::runtime_error&) { // something is damaged
        return std::nullopt;
    }
}

bool GroupValues::readTimestampDataset(const std::string& name, int64_t& ticks) const
{
    const OpenDataset dataset(group_, name, settings_);
    base::EncodedString text;
    // The tag is required: a text that merely looks like a time isn't accepted. `ticks` stays as
    // it was on failure.
    if (!dataset || dataset.dataType() != DatasetDataType::Timestamp || !readText(dataset, text))
        return false;
    // At the end of its text, std::get_time takes all that is missing as given. So there is a character more.
    std::istringstream stream(text.toLatin1() + '\n');
    // The classic locale keeps the program's global one from affecting the parsing.
    stream.imbue(std::locale::classic());
    std::tm time = {};
    if (!(stream >> std::get_time(&time, "%Y-%m-%dT%H:%M:%SZ")))
        return false;
    using namespace std::chrono;
    using Ticks = duration<int64_t, std::ratio<1, 10'000'000>>;
    // tm_year counts from 1900 and tm_mon from 0. The first of the month is the base, and the day
    // is added as a duration: 1970-01-02T00:00:01Z is 86401 seconds, or 864010000000 ticks.
    const sys_days month = year(time.tm_year + 1900) / (time.tm_mon + 1) / 1;
    ticks = Ticks(month.time_since_epoch() + days(time.tm_mday - 1) + hours(time.tm_hour) +
                  minutes(time.tm_min) + seconds(time.tm_sec))
                .count();
    return true;
}

} // namespace zel::container
