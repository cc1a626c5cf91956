#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "items/resource.h"

namespace zel::items {

/// A model parameter of an item. Words of named enumerations are held as texts.
using ItemParameterValue = std::variant<bool, int32_t, float, std::wstring, std::vector<int32_t>,
                                        std::vector<float>, std::vector<std::wstring>>;

/// Whether a copied item tree shares the resources of the original or gets copies that it may change. Items
/// that shared one resource share its one copy.
enum class ResourceCopies { Shared, Own };

/// The base of the editable copy of a material in memory: material, representations, resources. Each item
/// owns its children; none keeps a node, so that items outlive the file that they were read from.
class ZelItem
{
public:
    virtual ~ZelItem() = default;
    ZelItem& operator=(const ZelItem&) = delete;

    ZelItem* parent() const { return parent_; }

    std::map<std::string, ItemParameterValue, std::less<>> parameters;
    std::string name; ///< the TypeKey of a representation whose class isn't known; empty otherwise

    // Of every resource below the item; sizes are the largest or smallest for each axis.
    virtual void setWidthMM(double width);
    virtual void setHeightMM(double height);
    virtual PixelSize getPixelSize() const;
    virtual SizeMM getSizeMM() const;
    /// The largest number for an item without resources.
    virtual SizeMM getMinSizeMM() const;
    virtual void collectResources(std::set<std::string>& locations) const;

    virtual size_t getNumChildren() const = 0;
    /// Null past the end.
    virtual ZelItem* getChild(size_t index) const = 0;

protected:
    ZelItem() = default;
    /// A copy has no parent until an item takes it.
    ZelItem(const ZelItem& other) : parameters(other.parameters), name(other.name) {}

    template <class Child>
    std::unique_ptr<Child> adopt(std::unique_ptr<Child> child)
    {
        static_cast<ZelItem&>(*child).parent_ = this;
        return child;
    }

private:
    ZelItem* parent_ = nullptr;
};

// Parameters by key. A value of another type throws std::bad_variant_access.

std::wstring getStringParameterOr(const ZelItem& item, std::string_view key,
                                  const std::wstring& otherwise = {});
/// The word of an enumeration that the parameter names; empty when there is none.
template <class Word>
Word readWord(const ZelItem& item, std::string_view key)
{
    return Word(getStringParameterOr(item, key));
}
template <class Word>
void setWord(ZelItem& item, std::string_view key, Word word)
{
    item.parameters.insert_or_assign(std::string(key), word.orEmptyWideString());
}
/// False when there is none.
bool getBoolParameter(const ZelItem& item, std::string_view key);
int32_t getIntParameterOr(const ZelItem& item, std::string_view key, int32_t otherwise);
float getFloatParameterOr(const ZelItem& item, std::string_view key, float otherwise);
std::vector<int32_t> getIntListParameterOr(const ZelItem& item, std::string_view key,
                                           const std::vector<int32_t>& otherwise = {});
std::vector<float> getFloatListParameterOr(const ZelItem& item, std::string_view key,
                                           const std::vector<float>& otherwise = {});
/// In Windows-1252; empty when there is none or a character doesn't fit.
std::string getNarrowStringParameter(const ZelItem& item, std::string_view key);
void setStringParameter(ZelItem& item, std::string_view key, std::string_view text);

/// Gives the resources below the item to it alone.
void detachItemTreeResources(ZelItem& root);

/// Whether `a` is `b` or an item above it.
bool isAncestorItem(const ZelItem* a, const ZelItem* b);
/// The next item of a walk that visits each item before its children; null at the end.
ZelItem* nextItemInPreOrder(const ZelItem* item, bool skipChildren = false);

} // namespace zel::items
