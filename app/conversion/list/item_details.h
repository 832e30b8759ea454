#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "app/conversion/list/media_file.h"

// What the list "Files to Convert" tells of a file.

enum PoolColumn : int {
    COLUMN_NAME,
    COLUMN_ORDER,
    COLUMN_STATUS,
    COLUMN_SIZE,
    COLUMN_LENGTH,
    COLUMN_MODIFIED,
    COLUMN_PATH,
    COLUMN_TYPE,
    COLUMN_TOTALRATE,
    COLUMN_SAMPLERATE,
    COLUMN_BITDEPTH,
    COLUMN_CHANNELS,
    COLUMN_AUDIORATE,
    COLUMN_AUDIOFORMAT,
    COLUMN_FRAMERATE,
    COLUMN_FIELDORDER,
    COLUMN_ALPHA,
    COLUMN_PIXELASPECT,
    COLUMN_FRAMESIZE,
    COLUMN_COLOURDEPTH,
    COLUMN_VIDEORATE,
    COLUMN_VIDEOFORMAT,
    POOLCOLUMN_COUNT,
    POOLCOLUMN_NONE = POOLCOLUMN_COUNT,
};

/// What a row shows of its file. Made together with the record, on the thread that scans.
struct ItemDetails {
    LONGLONG size = 0;
    ULONGLONG modified = 0;  ///< a file time
    LONGLONG length = 0;     ///< of the longest stream, in 100-ns units
    LONGLONG totalRate = 0;  ///< rates in bytes a second
    LONGLONG audioRate = 0;
    LONGLONG videoRate = 0;
    bool hasAudio = false;
    bool hasVideo = false;
    DWORD sampleRate = 0;
    DWORD bits = 0;
    DWORD channels = 0;
    double frameRate = 0;
    double pixelAspect = 0;
    LONG width = 0;
    LONG height = 0;
    DWORD colourBits = 0;
    int icon = -1;  ///< in the system's list of small images
    std::array<std::string, POOLCOLUMN_COUNT> texts;
    std::vector<std::string> lines;  ///< up to two streams, described in the strip below the list
};
/// Opens the file when need be, and closes it.
std::shared_ptr<const ItemDetails> Item_Describe(MediaFileRecord& record);
