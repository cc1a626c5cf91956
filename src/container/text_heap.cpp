#include "container/text_heap.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <vector>

#include "container/file_driver.h"
#include "container/hdf5_turns.h"
#include "container/stored_text.h"

namespace zel::container {
namespace {

constexpr char kReferenceTag[] = "reference to a text";

struct TextReference
{
    uint64_t heap;
    uint32_t length;
    uint32_t index;
};

/// Texts of variable length, whose characters a damaged file may declare to be gigabytes large.
bool isTextOfBytes(hid_t type)
{
    return H5Tis_variable_str(type) > 0 && H5Tget_size(Hdf5Handle(H5Tget_super(type))) == 1;
}

template <class T>
T load(const char* from, size_t size = sizeof(T))
{
    T value{};
    std::memcpy(&value, from, size);
    return value;
}

/// HDF5 hands the references over as they are stored: length, heap and index, one behind the other. Files
/// choose how many bytes their addresses have.
void unpackReferences(char* references, size_t count, size_t storedSize)
{
    for (size_t i = count; i-- > 0;) { // they grow in place
        const char* stored = references + i * storedSize;
        const TextReference reference = {load<uint64_t>(stored + 4, storedSize - 8), load<uint32_t>(stored),
                                         load<uint32_t>(stored + storedSize - 4)};
        std::memcpy(references + i * sizeof reference, &reference, sizeof reference);
    }
}

herr_t convertReferences(hid_t source, hid_t destination, H5T_cdata_t* data, size_t count, size_t, size_t,
                         void* references, void*, hid_t)
{
    if (data->command == H5T_CONV_CONV) {
        const size_t storedSize = H5Tget_size(source);
        if (storedSize < 8 || storedSize > sizeof(TextReference))
            return -1;
        unpackReferences(static_cast<char*>(references), count, storedSize);
        return 0;
    }
    if (data->command == H5T_CONV_FREE)
        return 0;
    data->need_bkg = H5T_BKG_NO;
    char* tag = H5Tget_tag(destination);
    const bool isOurs = tag && std::string_view(tag) == kReferenceTag;
    H5free_memory(tag);
    return isOurs && isTextOfBytes(source) ? 0 : -1;
}

/// The references of an attribute or a dataset; none when they can't be read.
std::vector<TextReference> readReferences(hid_t object, uint64_t count, const FileSettings& settings)
{
    std::vector<TextReference> references(count);
    const herr_t status = H5Iget_type(object) == H5I_ATTR
                              ? H5Aread(object, settings.textReference, references.data())
                              : H5Dread(object, settings.textReference, H5S_ALL, H5S_ALL,
                                        settings.textTransfer, references.data());
    if (status < 0)
        references.clear();
    return references;
}

/// The heaps of a file as they lie on disk or in memory.
class StoredHeaps
{
public:
    explicit StoredHeaps(hid_t object) : file_(H5Iget_file_id(object))
    {
        const Hdf5Handle creation(H5Fget_create_plist(file_));
        size_t addressSize = 0;
        H5Pget_userblock(creation, &origin_);
        H5Pget_sizes(creation, &addressSize, &numberSize_);
        H5Fget_filesize(file_, &fileSize_);
    }
    uint64_t fileSize() const { return fileSize_; }
    bool read(uint64_t address, char* to, uint64_t size) const
    {
        return findFileBytes(file_)->read(address + origin_, to, size);
    }
    /// The size of a heap or of a text, at byte 8 of its header. Files choose how many bytes it has.
    uint64_t sizeAt(const char* header) const
    {
        return load<uint64_t>(header + 8, std::min(numberSize_, sizeof(uint64_t)));
    }

private:
    Hdf5Handle file_;
    hsize_t origin_ = 0; ///< where addresses count from: what lies before belongs to others
    size_t numberSize_ = 0;
    hsize_t fileSize_ = 0;
};

/// The heap at that address; without texts when it isn't sound or has more than `left` bytes.
///
/// A heap has a header of 16 bytes: "GCOL", a version and, from byte 8 on, the size of the whole. Then come
/// its texts, each with a header of 16 bytes too: the index and, from byte 8 on, the size. Texts fill up to
/// multiples of 8 bytes. Index 0 is free space, whose size includes its header.
TextHeap readHeap(const StoredHeaps& file, uint64_t address, uint64_t& left)
{
    constexpr uint64_t kSmallestHeap = 4096, kHeaderSize = 16;
    TextHeap heap{address, std::vector<char>(kSmallestHeap), {}};
    if (left < kSmallestHeap || !file.read(address, heap.bytes.data(), kSmallestHeap))
        return {};
    const auto heapSize = file.sizeAt(heap.bytes.data());
    if (std::string_view(heap.bytes.data(), 4) != "GCOL" || heapSize < kSmallestHeap || heapSize > left)
        return {};
    left -= heapSize;
    heap.bytes.resize(heapSize);
    if (!file.read(address + kSmallestHeap, heap.bytes.data() + kSmallestHeap, heapSize - kSmallestHeap))
        return {};

    for (uint64_t position = kHeaderSize, step = 0; heapSize - position >= kHeaderSize; position += step) {
        const char* text = heap.bytes.data() + position;
        const auto index = load<uint16_t>(text);
        const auto size = file.sizeAt(text);
        const uint64_t room = heapSize - position;
        step = index == 0 ? size : kHeaderSize + (std::min(size, room) + 7) / 8 * 8;
        if (step < kHeaderSize || step > room)
            return {};
        if (index >= heap.texts.size())
            heap.texts.resize(index + 1);
        if (index != 0)
            heap.texts[index] = {text + kHeaderSize, size};
    }
    return heap;
}

bool isSound(const TextReference& text, const TextHeap& heap)
{
    return text.heap == 0 || // no text
           (text.heap == heap.address && text.index < heap.texts.size() && heap.texts[text.index].data() &&
            heap.texts[text.index].size() == text.length);
}

/// `references` are sorted by their heap.
bool areSound(const std::vector<TextReference>& references, const StoredHeaps& file, TextHeap& heap)
{
    uint64_t left = file.fileSize(); // heaps that don't overlap can't have more bytes
    heap = {};
    return std::ranges::all_of(references, [&](const TextReference& text) {
        if (text.heap != heap.address)
            heap = readHeap(file, text.heap, left);
        return isSound(text, heap);
    });
}

/// Leaves the heap of the last reference among the known texts.
bool areSound(std::vector<TextReference> references, hid_t object, const FileSettings& settings)
{
    TextHeap& known = settings.knownTexts;
    if (std::ranges::all_of(references, [&](const TextReference& text) { return isSound(text, known); }))
        return true;
    std::ranges::sort(references, {}, &TextReference::heap);
    // What HDF5 has in memory is sound when it came from sound bytes. New texts may not have reached the file
    // yet.
    return areSound(references, StoredHeaps(object), known) ||
           (!settings.readOnly && H5Fflush(object, H5F_SCOPE_LOCAL) >= 0 &&
            areSound(references, StoredHeaps(object), known));
}

} // namespace

Hdf5Handle makeTextReference()
{
    const QuietHdf5 quiet;
    Hdf5Handle reference(H5Tcreate(H5T_OPAQUE, sizeof(TextReference)));
    H5Tset_tag(reference, kReferenceTag);
    const Hdf5Handle text = textType(H5T_VARIABLE, false);
    H5T_cdata_t* data = nullptr;
    if (!H5Tfind(text, reference, &data)) // true from the second file on, unless the host called H5close
        H5Tregister(H5T_PERS_SOFT, kReferenceTag, text, reference, convertReferences);
    return reference;
}

bool areTextsSound(hid_t object, uint64_t count, const FileSettings& settings)
{
    const std::vector<TextReference> references = readReferences(object, count, settings);
    return references.size() == count && areSound(references, object, settings);
}

bool readText(hid_t attribute, hid_t type, const FileSettings& settings, std::string& text)
{
    const std::vector<TextReference> references = readReferences(attribute, 1, settings);
    if (references.empty() || !areSound(references, attribute, settings))
        return false;
    if (settings.readOnly) { // then HDF5 would find the same bytes, in twice the time
        const TextReference& reference = references.front();
        text = reference.heap == 0 ? std::string_view() : settings.knownTexts.texts[reference.index];
        text.resize(std::min(text.find('\0'), text.size()));
        return true;
    }
    char* bytes = nullptr;
    if (H5Aread(attribute, type, &bytes) < 0)
        return false;
    text = bytes ? bytes : "";
    H5free_memory(bytes);
    return true;
}

} // namespace zel::container
