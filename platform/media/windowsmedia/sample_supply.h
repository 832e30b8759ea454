#pragma once

#include "platform/media/windowsmedia/film.h"

/// Internal to this folder: the samples of all outputs that are delivered, in the order of their times.
class SampleSupply {
public:
    virtual ~SampleSupply() = default;
    /// Waits for the next sample. NULL at the end.
    virtual const AsfSample* Peek(DWORD* output) = 0;
    virtual AsfSample Take() = 0;
};
