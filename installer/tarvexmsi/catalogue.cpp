#include "installer/tarvexmsi/catalogue.h"

#include <algorithm>

#include "platform/base/text.h"

namespace {

const ProductInfo Products[] = {
    {108, 0x2000000, "Tarvex\\5.0"},
    {105, 0x1, "Corrada\\5.0"},
    {340, 0x2, "Orstiva\\5.0"},
};

std::string FirstPart(const std::string& key) {
    const std::size_t begin = std::min(key.find_first_not_of('\\'), key.size());
    return key.substr(begin, key.find('\\', begin) - begin);
}

}  // namespace

ProductInfo QvMsiLib_GetProductInfo(LONG appId) {
    const auto found = std::find_if(std::begin(Products), std::end(Products),
                                    [&](const ProductInfo& product) { return product.appId == appId; });
    return found != std::end(Products) ? *found : ProductInfo{.appId = appId};
}

bool HoldsUserData(const std::string& subKey) {
    const std::string first = FirstPart(subKey);
    for (const char* templates : {"FileIO", "Streaming Templates"})
        if (EqualNoCase(first, templates)) return true;
    return std::any_of(std::begin(Products), std::end(Products),
                       [&](const ProductInfo& product) { return EqualNoCase(first, FirstPart(product.subKey)); });
}
