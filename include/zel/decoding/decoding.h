#pragma once

// The whole interface of the library.
#include <zel/decoding/compatibility.h>
#include <zel/decoding/concurrency.h>
#include <zel/decoding/cpu_decoder.h>
#include <zel/decoding/file.h>
#include <zel/decoding/handles.h>
#include <zel/decoding/logging.h>
#include <zel/decoding/measurements.h>
#include <zel/decoding/metadata.h>
#include <zel/decoding/preview_images.h>
#include <zel/decoding/progress.h>
#include <zel/decoding/representations.h>
#include <zel/decoding/resources.h>
#include <zel/decoding/texture_decoder.h>
