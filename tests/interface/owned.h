#pragma once

#include <memory>

#include "interface/handles.h"
#include "support/opened_file.h"

namespace zel::interface {

struct Destroy
{
    template <class Exported>
    void operator()(Exported* object) const
    {
        object->destroy();
    }
};
/// What hosts get from the library and have to give back.
template <class Exported>
using Owned = std::unique_ptr<Exported, Destroy>;

inline ZelRepresentationHandle* firstRepresentation(test::OpenedFile& file)
{
    return handleOn<ZelRepresentationHandle>(&file.representation());
}

} // namespace zel::interface
