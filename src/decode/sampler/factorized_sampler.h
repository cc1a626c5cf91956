#pragma once

#include "decode/sampler/factorized_density.h"
#include "decode/sampler/sampler.h"
#include "nodes/representation_nodes.h"

namespace zel::decode {

/// A sampler for any material: it draws by a table of the mean reflectance, whatever the position.
class FactorizedSamplerCPU final : public Sampler
{
public:
    explicit FactorizedSamplerCPU(const FactorizedTable& table) : density_(table) {}

    float sample(const std::array<float, 3>& random, const Vector3& view, const TexelPosition&,
                 Vector3& light) const override
    {
        return density_.sample(random, view, light);
    }
    float pdf(const Vector3& light, const Vector3& view, const TexelPosition&) const override
    {
        return density_.pdf(light, view);
    }

private:
    const FactorizedDensity density_;
};

/// The mean reflectance of a decoder's material. The listener may be null.
FactorizedTable makeFactorizedTable(const CPUDecoder& decoder, base::ProgressListener* listener);

/// The table of a stored sampler; nothing for one that can't be used. The listener may be null.
std::optional<FactorizedTable> readFactorizedTable(const container::ZelFactorizedSamplerNode& node,
                                                   base::ProgressListener* listener);
/// Keeps the table with the representation, so that the next sampler needs no decoder. It takes the place of
/// a stored sampler, unless only a later library knows that one. A failure leaves a warning and what was
/// there.
void storeFactorizedTable(const FactorizedTable& table, container::ZelRepresentationNode& representation);

} // namespace zel::decode
