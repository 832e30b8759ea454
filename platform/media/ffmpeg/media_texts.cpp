#include "platform/media/media_texts.h"

#include "platform/base/text.h"
#include "platform/media/ffmpeg/media_file.h"

std::vector<MediaText> ReadMediaTexts(LPCSTR path, const char* readers) try {
    std::vector<MediaText> texts;
    const MediaContainer container(path, readers);
    const AVDictionaryEntry* entry = nullptr;
    while ((entry = av_dict_get(container->metadata, "", entry, AV_DICT_IGNORE_SUFFIX)))
        texts.push_back({entry->key, TextFromOutside(entry->value)});
    return texts;
} catch (const MediaFailure&) {
    return {};
}
