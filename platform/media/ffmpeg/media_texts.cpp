#include "platform/base/text.h"
#include "platform/media/ffmpeg/media_file.h"
#include "platform/media/ffmpeg/old_text.h"

std::vector<MediaText> MediaContainer::Texts() const {
    const bool isSong = format_->iformat->name == std::string_view("mp3");
    std::vector<MediaText> texts;
    const AVDictionaryEntry* entry = nullptr;
    while ((entry = av_dict_get(format_->metadata, "", entry, AV_DICT_IGNORE_SUFFIX)))
        texts.push_back({entry->key, isSong ? TextOfOldSong(entry->value) : TextFromOutside(entry->value)});
    return texts;
}
