#include "decode/directions/shared_tables.h"

#include "base/immortal.h"
#include "base/shared_values.h"

namespace zel::decode {
namespace {

using SharedTables = base::SharedValues<HemisphereLerpLUT>;

/// Whether the same would be built for both.
bool haveSameDirections(const HemisphereLerpLUT& a, const HemisphereLerpLUT& b)
{
    return a.samples == b.samples && a.resolution == b.resolution &&
           a.interpolationToZero == b.interpolationToZero;
}

} // namespace

HemisphereLUTPointer shareHemisphereLerpLUT(HemisphereLerpLUT table)
{
    static base::Immortal<SharedTables> tables;
    const auto shared = std::make_shared<const HemisphereLerpLUT>(std::move(table));
    return tables->find([&](const HemisphereLerpLUT& other) { return other == *shared; }, shared);
}

HemisphereLUTPointer buildSharedHemisphereLerpLUT(HemisphereLerpLUT table, base::ProgressListener* listener)
{
    // Apart from those that were read: files may have others for the same directions.
    static base::Immortal<SharedTables> builtTables;
    const auto findBuilt = [](const HemisphereLerpLUT& wanted, const HemisphereLUTPointer& otherwise) {
        return builtTables->find(
            [&](const HemisphereLerpLUT& built) { return haveSameDirections(built, wanted); }, otherwise);
    };
    if (HemisphereLUTPointer built = findBuilt(table, nullptr))
        return built;
    // Threads that get here at once all build it. To wait for the first one would take as long.
    buildHemisphereLerpLUT(table, listener);
    const HemisphereLUTPointer shared = shareHemisphereLerpLUT(std::move(table));
    return findBuilt(*shared, shared);
}

} // namespace zel::decode
