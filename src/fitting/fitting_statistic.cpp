/*
 * Sums up the runs of a fitter and its named steps in a tree, where each child is a statistic of
 * its own.
 */
#include "fitting/fitting_statistic.h"

#include <algorithm>
#include <cmath>
#include <locale>

namespace zel::fitting {

void FittingStatistic::reset()
{
    // The assignment below would drop the children, so they are set aside, put back and then reset
    // in turn, down the tree.
    auto kept = std::move(children);
    *this = {};
    children = std::move(kept);
    for (auto& [name, statistic] : children)
        statistic.reset();
}

void FittingStatistic::add(double seconds, double error, uint64_t iterations)
{
    ++count;
    minIterations = std::min(minIterations, iterations);
    maxIterations = std::max(maxIterations, iterations);
    sumIterations += iterations;
    sumSeconds += seconds;
    // NaN fails these comparisons too. Errors of 0, 0.2 and 0.4 give a count of 3 but 2 valid
    // errors, so a mean error is sumError / validErrors.
    if (error > 0.0 && error < std::numeric_limits<double>::max() / 2) {
        minError = std::min(minError, error);
        maxError = std::max(maxError, error);
        sumError += error;
        ++validErrors;
    }
}

FittingStatistic& FittingStatistic::child(const std::string& name)
{
    const auto isSameLetter = [](char a, char b) {
        const std::locale locale;
        return std::toupper(a, locale) == std::toupper(b, locale);
    };
    const auto found = std::ranges::find_if(
        children, [&](const auto& child) { return std::ranges::equal(child.name, name, isSameLetter); });
    // Adding a child may move the others, so references from earlier calls may no longer hold.
    return found != children.end() ? found->statistic
                                   : children.emplace_back(NamedStatistic{name, {}}).statistic;
}

void FittingStatistic::mergeNamedValues(const NamedValues& values)
{
    for (const auto& [name, value] : values) {
        // A name that is new here starts from 0.
        NamedValue& merged = namedValues[name];
        merged.sum += value.sum;
        merged.count += value.count;
    }
}

} // namespace zel::fitting
