#pragma once

#include <librsvg/rsvg.h>

#include <memory>
#include <string>

#include "tools/resources/picture.h"

/// A vector source (SVG), drawn anew for each size. "sheet.svg#hand" is the part of a sheet that its element `hand`
/// covers, with all that is drawn there.
class VectorPicture {
public:
    /// Throws std::runtime_error.
    VectorPicture(const std::string& path, const std::string& part);

    double Width() const { return area_.width; }
    Picture Draw(double scale) const;

private:
    struct Release {
        void operator()(RsvgHandle* handle) const { g_object_unref(handle); }
    };
    std::unique_ptr<RsvgHandle, Release> handle_;
    RsvgRectangle sheet_{};
    RsvgRectangle area_{};
};
