#pragma once

#include "platform/com/object.h"

// The page of each effect, new and with one reference.

IUnknown* CreateDCOffsetPage();
IUnknown* CreateNormalizePage();
IUnknown* CreateResamplePage();
IUnknown* CreateBitDepthPage();
IUnknown* CreateChannelConverterPage();
IUnknown* CreateAutoTrimCropPage();
