/*
 * Opens and closes Zel files, from a path or from memory, and finds the materials and measurements
 * in them. A file handle is the ZelFile itself, while material and measurement handles are the
 * addresses of nodes reached from its root. Lookups pass through findMaterials, nodeOf and
 * handleOn, which answer null for null input, so one function's result can go straight into the
 * next and a failed step ends as null or 0. Exceptions thrown inside guarded bodies become log
 * records.
 */
#include <zel/decoding/file.h>

#include <memory>
#include <stdexcept>

#include "base/names.h"
#include "base/text.h"
#include "container/material_node.h"
#include "container/zel_file.h"
#include "interface/handles.h"
#include "interface/text_output.h"

namespace zel::decoding::v1_9 {
namespace {

using namespace interface;
using container::ZelFile;

// A ZelFile can be constructed and still be unusable. A usable one is released to the host, which
// must return it through zelCloseFile; any other is deleted when the unique_ptr goes out of scope,
// and the log keeps the reason given.
ZelFileHandle* handOut(std::unique_ptr<ZelFile> file, const char* failure)
{
    if (file->isUsable())
        return reinterpret_cast<ZelFileHandle*>(file.release());
    ZEL_LOG(base::zelLogger, Error, failure);
    return nullptr;
}

ZelFileHandle* openFile(const std::filesystem::path& path, bool isReadOnly, bool isOnDemand)
{
    return handOut(std::make_unique<ZelFile>(path, isReadOnly, isOnDemand), "Opening Zel file failed");
}

// A null handle and a file without this node give the same null, so callers have a single case to
// test.
auto* findMaterials(ZelFileHandle* file)
{
    return file ? fileOf(file)->root()->find(container::kMaterials) : nullptr;
}

} // namespace

ZelFileHandle* zelOpenFile(const char* sPath, bool bReadOnly, bool bOnDemand)
{
    return guarded<ZelFileHandle*>("zelOpenFile", nullptr, [&] {
        // Building a filesystem path from a null pointer is undefined, so null has to be caught
        // before the call below.
        if (!sPath)
            throw std::runtime_error("Invalid value for sPath");
        return openFile(sPath, bReadOnly, bOnDemand);
    });
}

ZelFileHandle* zelOpenFileW(const wchar_t* sPath, bool bReadOnly, bool bOnDemand)
{
    return guarded<ZelFileHandle*>("zelOpenFileW", nullptr, [&] {
        if (!sPath)
            throw std::runtime_error("Invalid value for sPath");
        return openFile(base::pathFromWide(sPath), bReadOnly, bOnDemand);
    });
}

ZelFileHandle* zelOpenInMemory(const void* pData, uint64_t iSize, bool bOnDemand)
{
    return guarded<ZelFileHandle*>("zelOpenInMemory", nullptr, [&] {
        if (!pData)
            throw std::runtime_error("Invalid value for pData");
        ZEL_LOG(base::zelLogger, Info, "Opening Zel file from memory");
        return handOut(std::make_unique<ZelFile>(pData, iSize, bOnDemand),
                       "Opening Zel file from memory failed");
    });
}

void zelCloseFile(ZelFileHandle** phZelFile)
{
    // The host's variable is nulled before the file is deleted, so closing twice through the same
    // variable does nothing the second time.
    if (phZelFile)
        std::unique_ptr<ZelFile>(fileOf(std::exchange(*phZelFile, nullptr))).reset();
}

int zelGetNumberOfMaterials(ZelFileHandle* hZelFile)
{
    return guarded("zelGetNumberOfMaterials", 0, [&] {
        const auto* materials = findMaterials(hZelFile);
        return materials ? checkedCount(materials->getNumChildren()) : 0;
    });
}

ZelMaterialHandle* zelGetMaterial(ZelFileHandle* hZelFile, int iMaterialIndex)
{
    return guarded<ZelMaterialHandle*>("zelGetMaterial", nullptr, [&] {
        const auto* materials = findMaterials(hZelFile);
        // A negative index is refused here; the upper end is left to getChildByIndex. A child that
        // isn't a material node becomes null in handleOn.
        return materials && iMaterialIndex >= 0
                   ? handleOn<ZelMaterialHandle>(materials->getChildByIndex(iMaterialIndex))
                   : nullptr;
    });
}

ZelMaterialHandle* zelGetDefaultMaterial(ZelFileHandle* hZelFile)
{
    return guarded<ZelMaterialHandle*>("zelGetDefaultMaterial", nullptr, [&] {
        const auto* materials = findMaterials(hZelFile);
        // The cast gives this return the same type as the others, as the deduced return type of
        // the lambda requires.
        if (!materials)
            return static_cast<ZelMaterialHandle*>(nullptr);
        // A single material is the default whatever name the file stores. With several, the name
        // in DefaultItemName decides.
        if (materials->getNumChildren() == 1)
            return handleOn<ZelMaterialHandle>(materials->getChildByIndex(0));
        std::string name;
        materials->readLatin1StringDataset("DefaultItemName", name);
        return handleOn<ZelMaterialHandle>(materials->getChild(name));
    });
}

ZelMaterialHandle* zelFindMaterialByIDString(ZelFileHandle* hZelFile, const char* sMaterialID)
{
    return guarded<ZelMaterialHandle*>("zelFindMaterialByIDString", nullptr, [&] {
        // A null ID skips the search and takes the same way out as a file without materials.
        const auto* materials = sMaterialID ? findMaterials(hZelFile) : nullptr;
        return materials ? handleOn<ZelMaterialHandle>(materials->getChild(sMaterialID)) : nullptr;
    });
}

int zelGetMaterialIDString(ZelMaterialHandle* hZelMaterial, char* sBuffer, int iBufferSize)
{
    return guarded("zelGetMaterialIDString", 0, [&] {
        const auto* material = nodeOf(hZelMaterial);
        // Writes the node's name as it is stored, the form that zelFindMaterialByIDString looks
        // up.
        return material ? writeNarrowStringToBuffer(sBuffer, iBufferSize, material->name()) : 0;
    });
}

int zelGetMaterialDisplayName(ZelMaterialHandle* hZelMaterial, wchar_t* sBuffer, int iBufferSize)
{
    return guarded("zelGetMaterialDisplayName", 0, [&] {
        const auto* material = nodeOf(hZelMaterial);
        // The stored name is decoded into readable text first, so the result may differ from the
        // ID string and is not meant for lookups.
        return material ? writeWideStringToBuffer(sBuffer, iBufferSize,
                                                  base::decodePrintableName(material->name()))
                        : 0;
    });
}

int zelGetMaterialName(ZelFileHandle* hZelFile, int iMaterialIndex, char* sBuffer, int iBufferSize)
{
    // Both calls have their own guard. If the first answers null, the second answers 0.
    return zelGetMaterialIDString(zelGetMaterial(hZelFile, iMaterialIndex), sBuffer, iBufferSize);
}

int zelGetDefaultMaterialName(ZelFileHandle* hZelFile, char* sBuffer, int iBufferSize)
{
    return zelGetMaterialIDString(zelGetDefaultMaterial(hZelFile), sBuffer, iBufferSize);
}

int zelGetNumberOfMeasurements(ZelMaterialHandle* hZelMaterial)
{
    return guarded("zelGetNumberOfMeasurements", 0, [&] {
        const auto* material = nodeOf(hZelMaterial);
        // A material may have no measurements node at all, which counts as 0 measurements.
        const auto* measurements = material ? material->getMeasurements() : nullptr;
        return measurements ? checkedCount(measurements->getNumChildren()) : 0;
    });
}

ZelMeasurementHandle* zelGetMeasurement(ZelMaterialHandle* hZelMaterial, int iMeasurementIndex)
{
    return guarded<ZelMeasurementHandle*>("zelGetMeasurement", nullptr, [&] {
        const auto* material = nodeOf(hZelMaterial);
        const auto* measurements = material ? material->getMeasurements() : nullptr;
        // As with materials, only the negative side of the range is tested here, and an element of
        // another node class is answered with null.
        return measurements && iMeasurementIndex >= 0
                   ? handleOn<ZelMeasurementHandle>(measurements->getElement(iMeasurementIndex))
                   : nullptr;
    });
}

} // namespace zel::decoding::v1_9
