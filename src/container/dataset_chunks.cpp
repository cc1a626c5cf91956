#include "container/dataset_chunks.h"

#include <algorithm>
#include <cstring>

#include "container/box_walk.h"
#include "container/value_transfer.h"

namespace zel::container {

DatasetChunks::DatasetChunks(hid_t dataset, const std::vector<hsize_t>& extents, size_t elementSize,
                             uint64_t fileSize)
    : dataset_(dataset), extents_(extents), chunk_(extents.size()), elementSize_(elementSize),
      fileSize_(fileSize), count_(1), chunkBytes_(elementSize)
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
    // Looking for one that isn't packed takes HDF5 the longer the more there are.
    if (!fits || (filters_.empty() && count_ > 10'000))
        obstacle_ = "it isn't stored as in Zel files";
}

DatasetChunks::State DatasetChunks::findStoredSize(const Position& position, hsize_t& size) const
{
    if (!filters_.empty()) {
        if (H5Dget_chunk_storage_size(dataset_, position.data(), &size) < 0)
            return State::NeverWritten;
        if (size != 0)
            return State::Sound;
    }
    // That call is the faster one, but gives 0 while the dataset has no chunk at all, and for chunks that
    // aren't packed the size that they should have.
    uint32_t skippedFilters = 0;
    haddr_t address = HADDR_UNDEF;
    if (H5Dget_chunk_info_by_coord(dataset_, position.data(), &skippedFilters, &address, &size) < 0)
        return State::Damaged;
    return address == HADDR_UNDEF ? State::NeverWritten : State::Sound;
}

DatasetChunks::State DatasetChunks::unpack(const Position& position, UnpackedChunk& chunk) const
{
    chunk.position.clear();
    hsize_t size = 0;
    if (const State found = findStoredSize(position, size); found != State::Sound)
        return found;
    uint32_t skippedFilters = 0;
    if (size > fileSize_ || size < chunkBytes_ / kBestCompression ||
        H5Dread_chunk(dataset_, H5P_DEFAULT, position.data(), &skippedFilters, chunk.values.reserve(size)) <
            0 ||
        !filters_.undo(chunk.values, chunk.spare, size, chunkBytes_, skippedFilters, chunk.isShuffled))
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
    return count_ == 0 || forEach(Position(extents_.size()), extents_, [&](const Position& position) {
               hsize_t size = 0;
               const State found = findStoredSize(position, size);
               uint32_t skippedFilters = 0;
               return found == State::NeverWritten ||
                      (found == State::Sound && size <= fileSize_ &&
                       H5Dread_chunk(dataset_, H5P_DEFAULT, position.data(), &skippedFilters,
                                     bytes.reserve(size)) >= 0 &&
                       H5Dwrite_chunk(target, H5P_DEFAULT, skippedFilters, position.data(), size,
                                      bytes.data()) >= 0);
           });
}

} // namespace zel::container
