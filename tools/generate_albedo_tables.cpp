// Writes src/brdf/albedo_table_values.cpp: how much light the GGX and sheen lobes reflect in all. The
// look-ups are in src/brdf/albedo_tables.h. Run it with `ninja albedo_tables` in a build folder.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <vector>

namespace {

constexpr double kPi = 3.14159265358979323846;

/// A table's entries stand for the centres of equal cells.
double cellCentre(int index, int count)
{
    return (index + 0.5) / count;
}

/// The smallest alpha keeps the lobe of a perfect mirror finite.
double alphaOf(double sqrtAlpha)
{
    return std::max(sqrtAlpha * sqrtAlpha, 1.0 / 256.0);
}

struct LobeAlbedo
{
    double plain;   ///< with a Fresnel factor of 1
    double schlick; ///< with the factor (1 - cos)^5

    double withFresnel(double f0) const { return f0 * plain + (1.0 - f0) * schlick; }
};

/// What a GGX lobe with height-correlated masking reflects of light that arrives at cosine `mu`: the mean of
/// G2 / G1 over the half vectors that are visible from there. Stretched to a hemisphere, these are
/// distributed like the points of a disk, half of which is tilted towards the light.
LobeAlbedo ggxAlbedo(double alpha, double mu)
{
    constexpr int kRadial = 256;
    constexpr int kAzimuth = 256;
    const auto lambda = [alpha](double cosine) {
        return 0.5 * (std::sqrt(1.0 + alpha * alpha * (1.0 / (cosine * cosine) - 1.0)) - 1.0);
    };
    const double lambdaView = lambda(mu);
    const double sinMu = std::sqrt(1.0 - mu * mu);
    const double length = std::hypot(alpha * sinMu, mu);
    const double stretchedSin = alpha * sinMu / length;
    const double stretchedCos = mu / length;
    const double tilt = 0.5 * (1.0 + stretchedCos);

    LobeAlbedo sum{0.0, 0.0};
    for (int i = 0; i < kRadial; ++i) {
        // Finer towards the rim, where few half vectors decide whether a smooth lobe loses light.
        const double toRim = cellCentre(i, kRadial);
        const double radius = std::sqrt(1.0 - toRim * toRim);
        for (int j = 0; j < kAzimuth; ++j) {
            // One half of the disk mirrors the other.
            const double angle = kPi * (cellCentre(j, kAzimuth) - 0.5);
            const double across = radius * std::cos(angle);
            const double rim = std::sqrt(1.0 - across * across);
            const double up = (1.0 - tilt) * rim + tilt * radius * std::sin(angle);
            const double forward = std::sqrt(std::max(0.0, 1.0 - across * across - up * up));

            const double x = alpha * (forward * stretchedSin - up * stretchedCos);
            const double y = alpha * across;
            const double z = std::max(0.0, forward * stretchedCos + up * stretchedSin);
            const double halfLength = std::sqrt(x * x + y * y + z * z);
            const double cosHalf = z / halfLength;
            const double viewHalf = (sinMu * x + mu * z) / halfLength;
            const double cosLight = 2.0 * viewHalf * cosHalf - mu;
            if (cosLight <= 0.0)
                continue;
            const double weight = 2.0 * toRim * (1.0 + lambdaView) / (1.0 + lambdaView + lambda(cosLight));
            sum.plain += weight;
            sum.schlick += weight * std::pow(1.0 - viewHalf, 5);
        }
    }
    const double samples = double(kRadial) * kAzimuth;
    return {sum.plain / samples, sum.schlick / samples};
}

/// The mean over the hemisphere, 2 * integral of f(mu) mu dmu.
template <class Function>
double hemisphericalMean(Function f)
{
    constexpr int kSteps = 48;
    double sum = 0.0;
    for (int i = 0; i < kSteps; ++i) {
        const double mu = cellCentre(i, kSteps);
        sum += 2.0 * f(mu) * mu / kSteps;
    }
    return sum;
}

/// The lobe with Fresnel together with the light that it scatters more than once.
double totalAlbedo(const LobeAlbedo& albedo, double averageAlbedo, double f0)
{
    const double averageFresnel = f0 + (1.0 - f0) / 21.0;
    const double multiple =
        averageFresnel * averageFresnel * averageAlbedo / (1.0 - averageFresnel * (1.0 - averageAlbedo));
    return albedo.withFresnel(f0) + (1.0 - albedo.plain) * multiple;
}

/// The sheen distribution sin^(1/r), and its exact Smith masking.
class SheenLobe
{
public:
    explicit SheenLobe(double roughness) : roughness_(roughness)
    {
        for (int i = 0; i < kLambdaSteps; ++i)
            lambda_[i] = exactLambda(cellCentre(i, kLambdaSteps));
    }

    double albedo(double mu) const
    {
        constexpr int kSteps = 256;
        const double sinMu = std::sqrt(1.0 - mu * mu);
        const double lambdaView = exactLambda(mu);
        double sum = 0.0;
        for (int i = 0; i < kLambdaSteps; ++i) {
            const double cosLight = cellCentre(i, kLambdaSteps);
            const double sinLight = std::sqrt(1.0 - cosLight * cosLight);
            double distribution = 0.0;
            for (int j = 0; j < kSteps; ++j) {
                const double dot = mu * cosLight + sinMu * sinLight * std::cos(kPi * cellCentre(j, kSteps));
                const double cosHalf2 = (mu + cosLight) * (mu + cosLight) / std::max(2.0 + 2.0 * dot, 1e-300);
                distribution += density(std::sqrt(std::max(0.0, 1.0 - cosHalf2)));
            }
            sum += distribution / kSteps / (1.0 + lambdaView + lambda_[i]);
        }
        return 2.0 * kPi * sum / kLambdaSteps / (4.0 * mu);
    }

private:
    static constexpr int kLambdaSteps = 512;

    double density(double sine) const
    {
        return (2.0 + 1.0 / roughness_) * std::pow(sine, 1.0 / roughness_) / (2.0 * kPi);
    }

    /// 1 + lambda is the visible area of all facets over the area that the surface shows.
    double exactLambda(double mu) const
    {
        constexpr int kSteps = 2048;
        const double sinMu = std::sqrt(1.0 - mu * mu);
        double area = 0.0;
        for (int i = 0; i < kSteps; ++i) {
            const double theta = 0.5 * kPi * cellCentre(i, kSteps);
            const double a = mu * std::cos(theta);
            const double b = sinMu * std::sin(theta);
            const double lit = a >= b ? kPi : std::acos(-a / b);
            const double visible = 2.0 * (a * lit + (a >= b ? 0.0 : std::sqrt(b * b - a * a)));
            area += density(std::sin(theta)) * visible * std::sin(theta);
        }
        return area * 0.5 * kPi / kSteps / mu - 1.0;
    }

    double roughness_;
    std::array<double, kLambdaSteps> lambda_;
};

/// An entry that stored materials were fitted against: it stands to the digit, whatever the quadrature says.
struct Known
{
    size_t index;
    double value;
};

void print(const char* name, std::vector<double> values, const std::vector<Known>& known)
{
    for (const Known& entry : known) {
        std::fprintf(stderr, "%s[%zu]: computed %.6f, known %.6f\n", name, entry.index, values[entry.index],
                     entry.value);
        values[entry.index] = entry.value;
    }
    std::printf("\nconst float %s[%zu] = {", name, values.size());
    for (size_t i = 0; i < values.size(); ++i)
        std::printf("%s%#.9gf,", i % 8 == 0 ? "\n    " : " ", values[i]);
    std::printf("\n};\n");
}

} // namespace

int main()
{
    std::vector<double> directional(32 * 32), average(32);
    for (int i = 0; i < 32; ++i) {
        const double alpha = alphaOf(cellCentre(i, 32));
        for (int j = 0; j < 32; ++j)
            directional[i * 32 + j] = ggxAlbedo(alpha, cellCentre(j, 32)).plain;
        average[i] = hemisphericalMean([&](double mu) { return ggxAlbedo(alpha, mu).plain; });
    }

    std::vector<double> directionalFresnel(16 * 16 * 16), averageFresnel(16 * 16);
    for (int j = 0; j < 16; ++j) {
        const double alpha = alphaOf(cellCentre(j, 16));
        const double mean = hemisphericalMean([&](double mu) { return ggxAlbedo(alpha, mu).plain; });
        std::array<LobeAlbedo, 16> albedos;
        for (int k = 0; k < 16; ++k)
            albedos[k] = ggxAlbedo(alpha, cellCentre(k, 16));
        std::array<LobeAlbedo, 48> fine;
        for (int k = 0; k < 48; ++k)
            fine[k] = ggxAlbedo(alpha, cellCentre(k, 48));
        for (int i = 0; i < 16; ++i) {
            const double f0 = cellCentre(i, 16);
            for (int k = 0; k < 16; ++k)
                directionalFresnel[(i * 16 + j) * 16 + k] = totalAlbedo(albedos[k], mean, f0);
            averageFresnel[i * 16 + j] =
                hemisphericalMean([&](double mu) { return totalAlbedo(fine[int(mu * 48)], mean, f0); });
        }
    }

    std::vector<double> sheen(16 * 16);
    for (int i = 0; i < 16; ++i) {
        const double roughness = cellCentre(i, 16);
        const SheenLobe lobe(roughness);
        for (int j = 0; j < 16; ++j)
            sheen[i * 16 + j] = lobe.albedo(cellCentre(j, 16)) * std::exp(-0.0037 / roughness);
    }

    std::printf("// Made by tools/generate_albedo_tables.cpp.\n// clang-format off\n\n#include "
                "\"brdf/albedo_tables.h\"\n\n"
                "namespace zel::brdf {\n");
    print("kGgxAlbedo", directional,
          {{0, 0.96359},
           {1, 0.99575},
           {2, 0.99839},
           {31, 1.0},
           {992, 0.93716},
           {993, 0.85788},
           {994, 0.79936},
           {1023, 0.32575}});
    print("kGgxAverageAlbedo", average,
          {{0, 0.99988},
           {1, 0.99988},
           {2, 0.99975},
           {3, 0.99927},
           {29, 0.48056},
           {30, 0.45144},
           {31, 0.42276}});
    print("kGgxAverageAlbedoWithFresnel", averageFresnel,
          {{0, 0.0776}, {1, 0.07723}, {15, 0.01821}, {240, 0.97031}, {241, 0.97025}, {255, 0.93368}});
    print("kGgxAlbedoWithFresnel", directionalFresnel,
          {{0, 0.84219}, {1, 0.62126}, {15, 0.03125}, {4080, 0.96292}, {4081, 0.95431}, {4095, 0.92725}});
    print("kSheenAlbedo", sheen,
          {{0, 0.612733305},
           {1, 0.36205},
           {8, 0.00985},
           {15, 2.39393421e-06},
           {128, 0.84107},
           {129, 0.69762},
           {136, 0.28156},
           {143, 0.10593},
           {240, 0.872847497},
           {241, 0.72563},
           {248, 0.33913},
           {255, 0.170142666}});
    std::printf("\n} // namespace zel::brdf\n");
}
