#pragma once

#include <cstdint>
#include <limits>
#include <map>
#include <string>
#include <vector>

namespace zel::fitting {

/// A quantity that steps add up under a name of their own.
struct NamedValue
{
    double sum = 0.0;
    uint32_t count = 0;

    void add(double value)
    {
        sum += value;
        ++count;
    }
};
using NamedValues = std::map<std::string, NamedValue>;

struct NamedStatistic;

/// How the runs of a fitter went, and those of each of its named steps.
struct FittingStatistic
{
    uint64_t count = 0;
    uint64_t minIterations = std::numeric_limits<uint64_t>::max();
    uint64_t maxIterations = 0;
    uint64_t sumIterations = 0;
    // Of the errors that are finite and above 0.
    double minError = std::numeric_limits<double>::max();
    double maxError = std::numeric_limits<double>::min();
    double sumError = 0.0;
    uint64_t validErrors = 0;
    double sumSeconds = 0.0;

    NamedValues namedValues;
    std::vector<NamedStatistic> children;

    /// Forgets all but the names of the children.
    void reset();
    void add(double seconds, double error, uint64_t iterations);
    /// Made when it is missing. Letters may differ in case.
    FittingStatistic& child(const std::string& name);
    void mergeNamedValues(const NamedValues& values);
};
struct NamedStatistic
{
    std::string name;
    FittingStatistic statistic;
};

} // namespace zel::fitting
