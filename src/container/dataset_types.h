#pragma once

#include <map>
#include <stdexcept>
#include <string>
#include <variant>
#include <vector>

#include "base/smart_enum.h"

namespace zel::container {

/// The logical type that a dataset's "zel.datatype" attribute names.
struct DatasetDataTypeWords
{
    enum Value { Boolean, Half, Link, Timestamp };
    static constexpr const char* words[] = {"boolean", "half", "link", "timestamp"};
};
using DatasetDataType = base::SmartEnum<DatasetDataTypeWords>;

enum class DatasetScalarType { None, String, Integer, Float, Compound, Boolean, Half };

/// One column of a table, in the native type of its values.
using TableColumn =
    std::variant<std::vector<float>, std::vector<double>, std::vector<signed char>, std::vector<short>,
                 std::vector<int>, std::vector<long>, std::vector<long long>, std::vector<unsigned char>,
                 std::vector<unsigned short>, std::vector<unsigned int>, std::vector<unsigned long>,
                 std::vector<unsigned long long>>;
using TableColumns = std::map<std::string, TableColumn>;

/// Throws when the table has no column of that name with values of that type.
template <class T>
const std::vector<T>& getColumn(const TableColumns& columns, const std::string& name)
{
    const auto column = columns.find(name);
    const auto* values = column == columns.end() ? nullptr : std::get_if<std::vector<T>>(&column->second);
    if (!values)
        throw std::runtime_error("The table has no column \"" + name + "\" of the expected type");
    return *values;
}

} // namespace zel::container
