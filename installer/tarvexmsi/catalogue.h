#pragma once

#include <string>
#include <vector>

#include "platform/base/types.h"

// The maker's products, as far as they share things on one machine.

struct ProductInfo {
    LONG appId = 0;
    DWORD referenceBit = 0xFFFFFFFF;  ///< marks what the product shares; all of them when nobody knows it
    std::string subKey;               ///< its settings below the maker's key: folder and version; empty when unknown
};

ProductInfo QvMsiLib_GetProductInfo(LONG appId);
/// Whether a key below the maker's holds what belongs to the user of a product and to nobody's installation.
bool HoldsUserData(const std::string& subKey);
