#include "png.h"

#include <fstream>
#include <string>

#include <zlib.h>

static std::string bigEndian(uint32_t number)
{
    std::string bytes;
    for (int shift = 24; shift >= 0; shift -= 8)
        bytes += static_cast<char>(number >> shift);
    return bytes;
}

/// A chunk is its length, its name and data, and a checksum of these two.
static std::string chunk(const char* name, const std::string& data)
{
    const std::string content = name + data;
    const auto checksum = crc32(0, reinterpret_cast<const Bytef*>(content.data()), content.size());
    return bigEndian(data.size()) + content + bigEndian(checksum);
}

bool writePng(const char* path, const Picture& picture)
{
    // Each row begins with the way in which it is stored. "Up" keeps the differences to the row above.
    constexpr char kUp = 2;
    const size_t stride = size_t{3} * picture.width;
    std::string rows;
    for (size_t i = 0; i < picture.pixels.size(); ++i) {
        if (i % stride == 0)
            rows += kUp;
        rows += static_cast<char>(picture.pixels[i] - (i < stride ? 0 : picture.pixels[i - stride]));
    }
    uLongf size = compressBound(rows.size());
    std::string compressed(size, 0);
    compress2(reinterpret_cast<Bytef*>(compressed.data()), &size, reinterpret_cast<const Bytef*>(rows.data()),
              rows.size(), Z_BEST_COMPRESSION);
    compressed.resize(size);

    const std::string format("\x08\x02\0\0\0", 5); // 8 bits each for red, green and blue
    std::ofstream file(path, std::ios::binary);
    file << "\x89PNG\r\n\x1A\n"
         << chunk("IHDR", bigEndian(picture.width) + bigEndian(picture.height) + format)
         << chunk("IDAT", compressed) << chunk("IEND", "");
    return static_cast<bool>(file.flush());
}
