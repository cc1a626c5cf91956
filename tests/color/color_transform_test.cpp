/*
 * Exercises the color transforms: converting strided pixels, inverting, concatenating, and
 * choosing a kind for a given matrix. Pixels are row vectors multiplied by a matrix on their
 * right, so a matrix has a row for each input channel and a column for each output channel, and a
 * chain is the product of its matrices in order of application. Tables of cases run through a loop
 * in most tests. Operations that do not fit yield a null pointer or false, while apply itself
 * throws.
 */
#include "color/color_transform.h"

#include <cmath>
#include <stdexcept>

#include <gtest/gtest.h>

#include "color/spectral_resampling.h"

namespace zel::color {
namespace {

using base::Matrix3;
using Floats = std::vector<float>;

// The determinant is -3, so the matrix has an inverse; a 9 in the last place would make it
// singular. It differs from its transpose, so mixing up rows and columns shows in the results.
constexpr Matrix3 kAsymmetric = {1, 2, 3, 4, 5, 6, 7, 8, 10};

std::shared_ptr<const GenericMatrixColorTransform> generic(const FloatMatrix& matrix)
{
    return std::make_shared<GenericMatrixColorTransform>(matrix);
}

std::shared_ptr<const TrichromaticColorTransform> trichromatic(const Matrix3& matrix = kAsymmetric)
{
    return std::make_shared<TrichromaticColorTransform>(matrix);
}

std::shared_ptr<const IdentityColorTransform> identity(uint64_t numChannels)
{
    return std::make_shared<IdentityColorTransform>(numChannels);
}

ColorTransformPointer resampling(const Floats& source, const Floats& target)
{
    return makeSpectralResampleTransform(source, target);
}

/// Every float between the pixels is `kGap`, which no transform may read or write.
constexpr float kGap = 1e30f;

// Lays the rows out at the given stride, with kGap behind the channels of each pixel. The stride
// must be at least the number of columns, or the last row would be copied past the end of the
// memory.
Floats spread(const FloatMatrix& pixels, uint64_t stride)
{
    Floats memory(pixels.rows() * stride, kGap);
    for (int k = 0; k < pixels.rows(); ++k)
        std::copy(pixels.row(k).begin(), pixels.row(k).end(), memory.begin() + k * stride);
    return memory;
}

TEST(ColorTransform, ConvertsPixelsApartAndInPlace)
{
    const struct
    {
        const char* name;
        ColorTransformPointer transform;
        // Row i is the result for a pixel with 1 in channel i and 0 elsewhere. For the resampling,
        // a 1 at 400 gives 0.5 at 450, halfway to 500, then 1 at 400 itself and 0 at 600, which
        // lies outside the source.
        FloatMatrix expected; ///< what becomes of a unit value in each channel
    } cases[] = {
        {"identity", identity(3), FloatMatrix::Identity(3, 3)},
        {"scaling", makeMatrixColorTransform(FloatMatrix{{2, 0, 0}, {0, 3, 0}, {0, 0, 4}}),
         FloatMatrix{{2, 0, 0}, {0, 3, 0}, {0, 0, 4}}},
        {"trichromatic", trichromatic(), FloatMatrix{{1, 2, 3}, {4, 5, 6}, {7, 8, 10}}},
        {"generic to fewer", generic(FloatMatrix{{1, 2}, {3, 4}, {5, 6}}),
         FloatMatrix{{1, 2}, {3, 4}, {5, 6}}},
        {"generic to more", generic(FloatMatrix{{1, 2, 3, 4}}), FloatMatrix{{1, 2, 3, 4}}},
        {"resampling", resampling({400, 500}, {450, 400, 600}), FloatMatrix{{0.5f, 1, 0}, {0.5f, 0, 0}}},
    };
    constexpr int kNumPixels = 700; // more than a block, and no multiple of one
    for (const auto& c : cases) {
        const uint64_t in = c.transform->getNumInputChannels(), out = c.transform->getNumOutputChannels();
        // Values are whole numbers from 0 to 10, such as (1 * 7 + 2 * 3) % 11 = 2 for pixel 1,
        // channel 2. Their products with the matrices above are exact in float, which allows
        // comparison without a tolerance.
        const FloatMatrix pixels = FloatMatrix::NullaryExpr(
            kNumPixels, in, [](Eigen::Index k, Eigen::Index i) { return (k * 7 + i * 3) % 11; });
        const FloatMatrix expected = pixels * c.expected;
        for (const auto& [sourceStride, destinationStride] :
             {std::pair(in, out), {in + 1, out}, {in, out + 2}}) {
            const Floats source = spread(pixels, sourceStride);
            Floats destination(kNumPixels * destinationStride, kGap);
            c.transform->apply({source.data(), source.data() + source.size(), sourceStride},
                               {destination.data(), destinationStride});
            // Compares the gaps as well: a write into one replaces kGap, and a gap taken for a
            // channel would throw the sums far off.
            EXPECT_EQ(destination, spread(expected, destinationStride))
                << c.name << ", strides " << sourceStride;
        }

        c.transform->apply({nullptr, nullptr, in}, {nullptr, out}); // nothing to convert, and no memory

        // Leaves room for the wider of the two pixels, so a result with more channels than its
        // source does not run over the next pixel before that is read. For 1 to 4 channels the
        // stride is 5.
        const uint64_t stride = std::max(in, out) + 1;
        Floats memory = spread(pixels, stride);
        c.transform->apply({memory.data(), memory.data() + memory.size(), stride}, {memory.data(), stride});
        for (int k = 0; k < kNumPixels; ++k)
            for (uint64_t j = 0; j < out; ++j)
                ASSERT_EQ(memory[k * stride + j], expected(k, j)) << c.name << " in place, pixel " << k;
    }
}

TEST(ColorTransform, RefusesImagesThatDoNotFit)
{
    const struct
    {
        const char* name;
        ColorTransformPointer transform;
        // Sizes and strides count floats, not pixels. At stride 4, four pixels need 3 * 4 + 3 = 15
        // floats, so 15 pass and 14 do not; at stride 3 the same 15 hold five pixels against the
        // source's four.
        uint64_t sourceSize, sourceStride, destinationSize, destinationStride;
        bool expected;
    } cases[] = {
        {"four pixels", trichromatic(), 12, 3, 16, 4, true},
        {"last pixel without its gap", trichromatic(), 12, 3, 15, 4, true},
        {"last pixel incomplete", trichromatic(), 12, 3, 14, 4, false},
        {"five pixels", trichromatic(), 12, 3, 15, 3, false},
        {"no stride", trichromatic(), 12, 0, 12, 0, false},
        {"stride too small", trichromatic(), 12, 2, 12, 2, false},
        {"no transform", nullptr, 12, 3, 12, 3, false},
        {"nothing to convert", trichromatic(), 0, 3, 0, 3, true},
    };
    for (const auto& c : cases) {
        const Floats source(c.sourceSize);
        Floats destination(c.destinationSize);
        EXPECT_EQ(applyColorTransformToImage(
                      c.transform, {source.data(), source.data() + c.sourceSize, c.sourceStride},
                      {destination.data(), destination.data() + c.destinationSize, c.destinationStride}),
                  c.expected)
            << c.name;
    }

    // Called directly, apply reports a stride that is too small with an exception: 5 output
    // channels do not fit into a stride of 3.
    Floats pixel(5);
    EXPECT_THROW(
        resampling({1, 2}, {1, 2, 3, 4, 5})->apply({pixel.data(), pixel.data() + 2, 2}, {pixel.data(), 3}),
        std::runtime_error);
}

TEST(ColorTransform, InvertsWhatHasAnInverse)
{
    // The diagonal is zero, so elimination without exchanging rows would divide by zero at the
    // first step.
    const FloatMatrix swap{{0, 2, 0, 0}, {1, 0, 0, 0}, {0, 0, 0, 4}, {0, 0, 1, 0}};
    for (const MatrixColorTransformPointer& transform :
         {MatrixColorTransformPointer(trichromatic()), MatrixColorTransformPointer(generic(swap)),
          makeMatrixColorTransform(FloatMatrix{{2, 0}, {0, -4}})}) {
        const auto inverse = transform->matrixInverse();
        ASSERT_TRUE(inverse);
        const FloatMatrix product = transform->getMatrix() * inverse->getMatrix();
        EXPECT_TRUE(product.isIdentity(1e-5f)) << product;
    }
    // The inverse resamples from the two targets back to the three source wavelengths, hence three
    // outputs.
    const auto resample = resampling({400, 500, 600}, {400, 450})->inverse();
    ASSERT_TRUE(resample);
    EXPECT_EQ(resample->getNumOutputChannels(), 3u);

    // A missing inverse is a null pointer. Repeated targets have none because they would become
    // the source wavelengths of the way back, where two samples at 450 leave no curve to follow.
    const struct
    {
        const char* name;
        ColorTransformPointer transform;
    } cases[] = {
        {"determinant 1e-8", trichromatic({1e-8f, 0, 0, 0, 1, 0, 0, 0, 1})},
        {"not a number", trichromatic({std::nanf(""), 0, 0, 0, 1, 0, 0, 0, 1})},
        {"not square", generic(FloatMatrix::Identity(3, 4))},
        {"rank 1", generic(FloatMatrix::Ones(4, 4))},
        {"scaling to nothing", makeMatrixColorTransform(FloatMatrix{{2, 0}, {0, 0}})},
        {"repeated targets", resampling({400, 500, 600}, {450, 450})},
        {"resampling and matrix", resampling({400, 500}, {400, 450, 500})->concatenate(trichromatic())},
    };
    for (const auto& c : cases)
        EXPECT_FALSE(c.transform->inverse()) << c.name;
}

TEST(ColorTransform, ConcatenatesWhatMeets)
{
    const auto three = trichromatic();
    const auto wide = generic(FloatMatrix{{1, 2, 3, 4, 5}, {0, 1, 0, 1, 0}, {2, 0, 0, 0, 1}});
    // Compares pointers: joining with a fitting identity hands back the very same object, not a
    // copy.
    EXPECT_EQ(three->concatenate(identity(3)), three);
    EXPECT_EQ(identity(3)->concatenate(three), three);
    EXPECT_EQ(wide->concatenate(identity(5)), wide);

    // The outputs number 3, 5, 3 and 3, so four inputs meet none of them, and even an identity
    // refuses one of another size.
    for (const ColorTransformPointer& first :
         {ColorTransformPointer(three), ColorTransformPointer(wide), resampling({400, 500}, {400, 450, 500}),
          ColorTransformPointer(identity(3))})
        EXPECT_FALSE(first->concatenate(identity(4))) << first->getNumOutputChannels();

    const auto both = three->matrixConcatenate(wide);
    ASSERT_TRUE(both);
    EXPECT_EQ(both->getMatrix(), three->getMatrix() * wide->getMatrix());
    EXPECT_TRUE(three->concatenate(generic(three->getMatrix()))->getTrichromaticMatrix());
}

TEST(ColorTransform, ConvertsSpectraInOneGoAsInSteps)
{
    // The second source has more wavelengths than are folded into a matrix.
    for (const Floats& source : {makeWavelengthGrid(380, 730, 10), makeWavelengthGrid(380, 780, 0.25f)}) {
        const Floats target = makeWavelengthGrid(400, 800, 20);
        const FloatMatrix toColor = FloatMatrix::NullaryExpr(
            target.size(), 3, [](Eigen::Index i, Eigen::Index j) { return 0.1f * ((i + 5 * j) % 4); });
        const FloatMatrix spectra =
            FloatMatrix::NullaryExpr(40, source.size(), [](Eigen::Index k, Eigen::Index i) {
                return 0.5f + 0.5f * std::sin(0.1f * k * i);
            });

        const auto transform =
            resampling(source, target)->concatenate(generic(toColor))->concatenate(trichromatic());
        ASSERT_TRUE(transform);
        EXPECT_EQ(transform->getNumInputChannels(), source.size());
        FloatMatrix colors(spectra.rows(), 3);
        // Passing the matrices as pixel memory relies on FloatMatrix storing its rows one after
        // another, a spectrum being one row.
        transform->apply({spectra.data(), spectra.data() + spectra.size(), source.size()},
                         {colors.data(), 3});

        const FloatMatrix expected =
            makeSpectrumArrayOnGrid({source, spectra}, target).values * toColor * trichromatic()->getMatrix();
        EXPECT_TRUE(colors.isApprox(expected, 1e-5f)) << source.size() << " wavelengths";
    }
}

TEST(ColorTransform, TakesTheCheapestKindForAMatrix)
{
    const auto diagonal = [](int n, float value) -> FloatMatrix {
        return value * FloatMatrix::Identity(n, n);
    };
    // The tolerance for an identity lies between these two: 5e-6 off passes, 1e-4 off does not.
    EXPECT_TRUE(isIdentityColorTransform(makeMatrixColorTransform(diagonal(4, 1.000005f))));
    EXPECT_FALSE(isIdentityColorTransform(makeMatrixColorTransform(diagonal(4, 1.0001f))));
    EXPECT_TRUE(dynamic_cast<const ScalingColorTransform*>(makeMatrixColorTransform(diagonal(4, 2)).get()));
    EXPECT_TRUE(dynamic_cast<const TrichromaticColorTransform*>(
        makeMatrixColorTransform(trichromatic()->getMatrix()).get()));

    // The halves undo the doubling, and the product of the chain is the identity.
    const auto doubled = generic(diagonal(4, 2));
    EXPECT_TRUE(isIdentityColorTransform(
        chainMatrixTransforms(doubled, diagonal(4, 0.5f), diagonal(4, 0.5f), doubled)));
    // Each of these has one junction where 3 meets 4: before the first matrix, between the
    // matrices, and behind the second.
    EXPECT_FALSE(chainMatrixTransforms(trichromatic(), diagonal(4, 1), diagonal(4, 1), nullptr));
    EXPECT_FALSE(chainMatrixTransforms(nullptr, diagonal(4, 1), diagonal(3, 1), nullptr));
    EXPECT_FALSE(chainMatrixTransforms(nullptr, diagonal(4, 1), diagonal(4, 1), trichromatic()));
    EXPECT_FALSE(isIdentityColorTransform(makeMatrixThenTransform(diagonal(3, 1), nullptr)));
}

TEST(ColorTransform, LeavesSpectraAtTheSameWavelengthsAlone)
{
    const Floats wavelengths = makeWavelengthGrid(400, 700, 10);
    EXPECT_TRUE(isIdentityColorTransform(resampling(wavelengths, wavelengths)));
    EXPECT_FALSE(isIdentityColorTransform(resampling(wavelengths, {400, 410})));
    // Equal lists count as an identity even when they repeat a wavelength, which otherwise rules
    // out resampling, as the next line shows. Not-a-number differs from itself, so those two lists
    // are not equal; empty lists are refused although they are.
    EXPECT_TRUE(isIdentityColorTransform(resampling({400, 400}, {400, 400})));
    EXPECT_FALSE(resampling({400, 400}, {400, 410}));
    EXPECT_FALSE(resampling({400, std::nanf("")}, {400, std::nanf("")}));
    EXPECT_FALSE(resampling({}, {}));
}

} // namespace
} // namespace zel::color
