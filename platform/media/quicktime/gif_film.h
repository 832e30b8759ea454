#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/media/quicktime/film_timing.h"
#include "platform/media/quicktime/movie_reader.h"

// Moving pictures in GIF files, as browsers show them.

/// It is drawn over what those before have left.
struct GifPicture {
    enum After : BYTE { Stays = 1, IsCleared, BringsBack };  ///< what the next one finds in its place

    std::int64_t begin = 0;  ///< in hundredths of a second
    std::size_t entry = 0;   ///< from that picture on, nothing from before shows
    std::uint16_t left = 0, top = 0, width = 0, height = 0;
    After after = Stays;
    bool isInterlaced = false;
    bool isTransparent = false;
    BYTE transparent = 0;      ///< the colour, if there is one
    BYTE colourBits = 0;       ///< of its palette, which may be missing
    std::int64_t palette = 0;  ///< its place in the file
    std::int64_t data = 0;     ///< also a place, and the number of bytes
    std::int64_t bytes = 0;

    /// The number of the first frame of a steady rate that shows it.
    std::int64_t FrameAt(AVRational rate) const;
};

struct GifFilm {
    int width = 0;
    int height = 0;
    std::int64_t length = 0;  ///< in hundredths of a second
    std::vector<GifPicture> pictures;
    std::string comment;
};

/// NULL for files that aren't GIF, or hold no picture. Throws a MediaFailure when the file can't be read.
std::shared_ptr<const GifFilm> ReadGifFilm(const std::string& path);

/// A steady rate at which no picture is lost and each stands about as long as it should.
PictureTiming TimingOf(const GifFilm& film);

std::unique_ptr<MoviePictures> OpenGifPictures(const Movie& movie);
