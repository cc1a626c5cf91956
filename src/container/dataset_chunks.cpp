/*
 * Reads, checks and copies the chunks of a dataset without HDF5's own filter code. The constructor
 * works out the chunk grid and whether the filters can be undone. For each chunk, `load` fetches
 * the stored bytes and `unpack` undoes the filters, while `read` spreads the values over the
 * caller's block. `areSound` takes the same path without keeping the values, and `copyTo` stops
 * after `load` and passes the stored bytes on. A chunk that nobody wrote isn't an error for any of
 * them.
 */
#include "container/dataset_chunks.h"

#include "container/box_walk.h"
#include "container/file_driver.h"
#include "container/hdf5_turns.h"
#include "container/value_transfer.h"

namespace zel::container {

DatasetChunks::DatasetChunks(hid_t dataset, hid_t type, const std::vector<hsize_t>& extents,
                             size_t elementSize, bool areChunks)
    : dataset_(dataset), type_(type), extents_(extents), chunk_(extents), elementSize_(elementSize),
      count_(areChunks), chunkBytes_(elementSize)
{
    const Hdf5Handle creation(areChunks ? H5Dget_create_plist(dataset) : H5I_INVALID_HID);
    // HDF5 1.10 never finishes reading chunks of more dimensions than their array has.
    const int rank = static_cast<int>(chunk_.size());
    bool fits = !areChunks || (rank > 0 && H5Pget_chunk(creation, rank, chunk_.data()) == rank);
    // The last chunk of an axis may be partly filled: 10 values in chunks of 4 need (10 - 1) / 4 +
    // 1 = 3. Without chunks, `count_` starts at 0 and stays there, while `chunkBytes_` grows to
    // the size of the whole array.
    for (size_t i = 0; i < extents.size() && fits; ++i) {
        fits = chunk_[i] != 0 && !__builtin_mul_overflow(chunkBytes_, chunk_[i], &chunkBytes_);
        count_ *= fits ? (extents[i] - 1) / chunk_[i] + 1 : 1;
    }
    if (areChunks)
        filters_ = StoredFilters(creation, elementSize);
    // The other methods don't look at this, so callers have to ask for the obstacle before they
    // read.
    obstacle_ = fits ? filters_.obstacle() : "it isn't stored as in Zel files";
}

DatasetChunks::State DatasetChunks::load(const Position& position, ByteBuffer& bytes,
                                         StoredChunk& stored) const
{
    stored = findChunk(dataset_, position.data());
    if (!stored.file)
        return State::NeverWritten;
    // The size comes from the file and may be damaged. It is compared with the file's before any
    // room is reserved for it.
    const bool isRead = stored.size <= stored.file->size() &&
                        stored.file->read(stored.address, bytes.reserve(stored.size), stored.size);
    return isRead ? State::Sound : State::Damaged;
}

DatasetChunks::State DatasetChunks::unpack(const Position& position, UnpackedChunk& chunk) const
{
    // Cleared first and set again at the very end, so that after a failure the buffer doesn't pass
    // for a chunk that it no longer holds.
    chunk.position.clear();
    if (count_ == 0) {
        chunk.isShuffled = false;
        const QuietHdf5 quiet;
        return H5Dread(dataset_, type_, H5S_ALL, H5S_ALL, H5P_DEFAULT, chunk.values.reserve(chunkBytes_)) < 0
                   ? State::Damaged
                   : State::Sound;
    }
    StoredChunk stored;
    if (const State found = load(position, chunk.values, stored); found != State::Sound)
        return found;
    // Refuses a size from which no full chunk can come, before anything is unpacked: 11,000,000
    // bytes need at least 10,000 stored ones. For chunks below 1,100 bytes the quotient is 0, and
    // `undo` alone decides.
    if (stored.size < chunkBytes_ / kBestCompression ||
        !filters_.undo(chunk.values, chunk.spare, stored.size, chunkBytes_, stored.skippedFilters,
                       chunk.isShuffled))
        return State::Damaged;
    if (count_ == 1)
        chunk.spare = {}; // as large as the array, and of no use for another chunk
    chunk.position = position;
    return State::Sound;
}

bool DatasetChunks::readFillValue(const Position& position, char* value) const
{
    // Lets HDF5 read the chunk's first value, which stands for all the others, since a chunk that
    // isn't stored has the fill value everywhere.
    const QuietHdf5 quiet;
    const Hdf5Handle space(H5Dget_space(dataset_));
    H5Sselect_elements(space, H5S_SELECT_SET, 1, position.data());
    return H5Dread(dataset_, type_, Hdf5Handle(H5Screate(H5S_SCALAR)), space, H5P_DEFAULT, value) >= 0;
}

bool DatasetChunks::read(hid_t memoryType, const Position& start, const Position& counts,
                         std::span<const uint64_t> order, void* values, UnpackedChunk& chunk) const
{
    ValueTransfer transfer(type_, memoryType);
    const PauseFromHdf5 pause; // each chunk takes a turn of its own
    // Axes in stored order are copied in one go for each chunk. Turned ones go box by box.
    const Position boxes = order.empty() ? extents_ : Position(extents_.size(), kSmallBox);
    // The steps of `inOneValue` are all zero, so each place in a missing chunk leads to the same
    // single fill value.
    const std::vector<uint64_t> inBlock = findSteps(counts, order), inChunk = findSteps(chunk_, {}),
                                inOneValue(extents_.size());
    char* to = static_cast<char*>(values);
    std::vector<char> fillValue(elementSize_);
    return forEachPart(start, counts, chunk_, [&](const Part& inOneChunk) {
        const auto& [position, from, shared] = inOneChunk;
        const BoxWalk source(inChunk, position, from, shared), target(inBlock, start, from, shared);
        // Without filters or conversion, the bytes can go from the file straight to the caller,
        // past `chunk`. When no stored chunk is found, as in a dataset without chunks, the code
        // below takes over.
        if (filters_.empty() && transfer.isPlainCopy(source, target))
            if (const StoredChunk stored = findChunk(dataset_, position.data()); stored.file)
                return stored.size == chunkBytes_ &&
                       stored.file->read(stored.address + source.first() * elementSize_,
                                         to + target.first() * elementSize_, source.count() * elementSize_);

        // Blocks that are read one after the other often share a chunk, which is then unpacked
        // once. The chunk must come from this same dataset, as the position alone is compared.
        const State state = chunk.position == position ? State::Sound : unpack(position, chunk);
        const bool isMissing = state == State::NeverWritten;
        if (state == State::Damaged || (isMissing && !readFillValue(position, fillValue.data())))
            return false;
        const ChunkValues stored =
            isMissing ? ChunkValues{fillValue.data(), 1, false}
                      : ChunkValues{chunk.values.data(), chunkBytes_ / elementSize_, chunk.isShuffled};
        return forEachPart(from, shared, boxes, [&](const Part& box) {
            const BoxWalk source(isMissing ? inOneValue : inChunk, position, box.start, box.counts),
                target(inBlock, start, box.start, box.counts, order);
            return order.empty() ? transfer.copy(stored, source, target, to)
                                 : transfer.copyTurned(
                                       stored, source,
                                       {findSteps(box.counts, {}), box.start, box.start, box.counts, order},
                                       target, to);
        });
    });
}

bool DatasetChunks::areSound() const
{
    if (count_ == 0)
        return true;
    UnpackedChunk chunk;
    const PauseFromHdf5 pause;
    return forEachPart(Position(extents_.size()), extents_, chunk_,
                       [&](const Part& part) { return unpack(part.cell, chunk) != State::Damaged; });
}

bool DatasetChunks::copyTo(hid_t target) const
{
    ByteBuffer bytes;
    hsize_t numCopied = 0, numStored = 0;
    const bool isCopied = forEachPart(Position(extents_.size()), extents_, chunk_, [&](const Part& part) {
        StoredChunk stored;
        const State state = load(part.cell, bytes, stored);
        // Chunks that nobody wrote pass, too, but aren't counted. Otherwise the sum couldn't match
        // the number in the index.
        numCopied += state == State::Sound;
        return state == State::NeverWritten ||
               (state == State::Sound && H5Dwrite_chunk(target, H5P_DEFAULT, stored.skippedFilters,
                                                        part.cell.data(), stored.size, bytes.data()) >= 0);
    });
    // In a damaged index some can't be found.
    return isCopied && H5Dget_num_chunks(dataset_, Hdf5Handle(H5Dget_space(dataset_)), &numStored) >= 0 &&
           numCopied == numStored;
}

} // namespace zel::container
