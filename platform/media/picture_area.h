#pragma once

/// A size in pixels, and how much wider than high each of them is shown: square ones where nobody says.
struct PictureShape {
    int width;
    int height;
    double pixelAspect;
};

struct PictureArea {
    int left;
    int top;
    int width;
    int height;
    bool operator==(const PictureArea&) const = default;
};

/// Where a film keeps its shape in pictures of another one; black is to fill the rest. All of the picture where no more
/// than rounding tells them apart. Left edges are multiples of `columns`, upper ones of `lines`.
PictureArea AreaForFilm(const PictureShape& film, const PictureShape& picture, int columns, int lines);
