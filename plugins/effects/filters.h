#pragma once

#include "platform/com/object.h"

// The six effects, each as a new filter with one reference.

IUnknown* CreateDCOffset();
IUnknown* CreateNormalize();
IUnknown* CreateResample();
IUnknown* CreateBitDepth();
IUnknown* CreateChannelConverter();
IUnknown* CreateAutoTrimCrop();
