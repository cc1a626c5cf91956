#include "container/dataset_chunks.h"

#include <algorithm>
#include <cstring>

#include "container/box_walk.h"
#include "container/value_transfer.h"

namespace zel::container {

DatasetChunks::DatasetChunks(hid_t dataset, const std::vector<hsize_t>& extents, size_t elementSize)
    : dataset_(dataset), extents_(extents), chunk_(extents.size()), elementSize_(elementSize), count_(1),
      chunkBytes_(elementSize)
{
    const Hdf5Handle creation(H5Dget_create_plist(dataset));
    // HDF5 1.10 never finishes reading chunks of more dimensions than their array has.
    const int rank = static_cast<int>(chunk_.size());
    bool fits = H5Pget_chunk(creation, rank, chunk_.data()) == rank;
    for (size_t i = 0; i < extents.size() && fits; ++i) {
        fits = chunk_[i] != 0 && !__builtin_mul_overflow(chunkBytes_, chunk_[i], &chunkBytes_);
        count_ *= fits ? (extents[i] - 1) / chunk_[i] + 1 : 1;
    }
    filters_ = StoredFilters(creation, elementSize);
    obstacle_ = filters_.obstacle();
    if (!fits)
        obstacle_ = "it isn't stored as in Zel files";
}

DatasetChunks::State DatasetChunks::load(const Position& position, ByteBuffer& bytes,
                                         StoredChunk& stored) const
{
    stored = findChunk(dataset_, position.data());
    if (!stored.file)
        return State::NeverWritten;
    const bool isRead = stored.size <= stored.file->size() &&
                        stored.file->read(stored.address, bytes.reserve(stored.size), stored.size);
    return isRead ? State::Sound : State::Damaged;
}

DatasetChunks::State DatasetChunks::unpack(const Position& position, UnpackedChunk& chunk) const
{
    chunk.position.clear();
    StoredChunk stored;
    if (const State found = load(position, chunk.values, stored); found != State::Sound)
        return found;
    if (stored.size < chunkBytes_ / kBestCompression ||
        !filters_.undo(chunk.values, chunk.spare, stored.size, chunkBytes_, stored.skippedFilters,
                       chunk.isShuffled))
        return State::Damaged;
    chunk.position = position;
    return State::Sound;
}

template <class Use>
bool DatasetChunks::forEach(const Position& start, const Position& counts, Use use) const
{
    Position first(start.size());
    for (size_t i = 0; i < first.size(); ++i)
        first[i] = start[i] / chunk_[i] * chunk_[i];
    Position position = first;
    for (size_t axis = 0; axis != size_t(-1);) {
        if (!use(position))
            return false;
        for (axis = position.size() - 1; axis != size_t(-1); --axis) {
            position[axis] += chunk_[axis];
            if (position[axis] < start[axis] + counts[axis])
                break;
            position[axis] = first[axis];
        }
    }
    return true;
}

bool DatasetChunks::read(hid_t type, hid_t memoryType, const std::vector<hsize_t>& start,
                         const std::vector<hsize_t>& counts, void* values, UnpackedChunk& chunk) const
{
    ValueTransfer transfer(type, memoryType);
    return forEach(start, counts, [&](const Position& position) {
        if (chunk.position != position && unpack(position, chunk) != State::Sound)
            return false;
        const size_t rank = position.size();
        Position inChunk(rank), inBlock(rank), shared(rank);
        uint64_t numShared = 1;
        for (size_t i = 0; i < rank; ++i) {
            const hsize_t from = std::max(start[i], position[i]);
            shared[i] = std::min(start[i] + counts[i], position[i] + chunk_[i]) - from;
            inChunk[i] = from - position[i];
            inBlock[i] = from - start[i];
            numShared *= shared[i];
        }
        return transfer.copy({chunk.values.data(), chunkBytes_ / elementSize_, chunk.isShuffled},
                             BoxWalk(chunk_, inChunk, shared), BoxWalk(counts, inBlock, shared), numShared,
                             static_cast<char*>(values));
    });
}

bool DatasetChunks::areSound() const
{
    UnpackedChunk chunk;
    return count_ == 0 || forEach(Position(extents_.size()), extents_, [&](const Position& position) {
               return unpack(position, chunk) != State::Damaged;
           });
}

bool DatasetChunks::copyTo(hid_t target) const
{
    ByteBuffer bytes;
    hsize_t numCopied = 0, numStored = 0;
    const bool isCopied = forEach(Position(extents_.size()), extents_, [&](const Position& position) {
        StoredChunk stored;
        const State state = load(position, bytes, stored);
        numCopied += state == State::Sound;
        return state == State::NeverWritten ||
               (state == State::Sound && H5Dwrite_chunk(target, H5P_DEFAULT, stored.skippedFilters,
                                                        position.data(), stored.size, bytes.data()) >= 0);
    });
    // In a damaged index some can't be found.
    return isCopied && H5Dget_num_chunks(dataset_, Hdf5Handle(H5Dget_space(dataset_)), &numStored) >= 0 &&
           numCopied == numStored;
}

} // namespace zel::container
