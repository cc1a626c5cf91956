#pragma once

#include <cstdint>
#include <vector>

/// Pixels of red, green and blue, the top row first.
struct Picture
{
    uint32_t width, height;
    std::vector<uint8_t> pixels;
};

bool writePng(const char* path, const Picture& picture);
