#include "kernel/audio/wave_file.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <string>

#include "tests/support/test_folder.h"

namespace {

std::string Word(unsigned value) { return {static_cast<char>(value), static_cast<char>(value >> 8)}; }
std::string Long(unsigned value) { return Word(value) + Word(value >> 16); }
std::string Chunk(const std::string& id, const std::string& body) {
    return id + Long(static_cast<unsigned>(body.size())) + body + std::string(body.size() % 2, '\0');
}

std::string Format(unsigned tag, unsigned channels, unsigned align, unsigned bits) {
    return Word(tag) + Word(channels) + Long(44100) + Long(44100 * align) + Word(align) + Word(bits);
}

std::string Wave(const std::string& format, const std::string& data) {
    const std::string chunks = "WAVE" + Chunk("fmt ", format) + Chunk("junk", "odd") + Chunk("data", data);
    return "RIFF" + Long(static_cast<unsigned>(chunks.size())) + chunks;
}

std::string Reversed(const std::string& text) { return {text.rbegin(), text.rend()}; }

std::string Aiff(unsigned channels) {
    const auto bigChunk = [](const std::string& id, const std::string& body) {
        return id + Reversed(Long(static_cast<unsigned>(body.size()))) + body;
    };
    const std::string rate("\x40\x0E\xAC\x44\0\0\0\0\0\0", 10);  // 44100 in 80 bits
    const std::string common = Reversed(Word(channels)) + Reversed(Long(5)) + Reversed(Word(16)) + rate;
    return bigChunk("FORM", "AIFF" + bigChunk("COMM", common) + bigChunk("SSND", std::string(8 + 10, '\0')));
}

struct Sound {
    std::unique_ptr<WAVEFORMATEX, decltype(&std::free)> format{nullptr, &std::free};
    LONGLONG frames = -1, offset = -1;
};

Sound Inspect(const std::string& contents) {
    const TestFolder folder;
    folder.Write("sound", contents);
    Sound sound;
    sound.format.reset(QvGetFileWfx(folder.Path("sound").c_str(), &sound.frames, &sound.offset));
    return sound;
}

}  // namespace

TEST(WaveFile, TellsFormatLengthAndPlaceOfTheSound) {
    const std::string file = Wave(Format(1, 2, 4, 16), std::string(40, 'x'));
    const Sound sound = Inspect(file);
    ASSERT_TRUE(sound.format);
    EXPECT_EQ(sound.format->nChannels, 2);
    EXPECT_EQ(sound.format->nSamplesPerSec, 44100u);
    EXPECT_EQ(sound.format->cbSize, 0);
    EXPECT_EQ(sound.frames, 10);
    EXPECT_EQ(sound.offset, static_cast<LONGLONG>(file.size()) - 40);
}

TEST(WaveFile, ReadsAiffToo) {
    const Sound sound = Inspect(Aiff(1));
    ASSERT_TRUE(sound.format);
    EXPECT_EQ(sound.format->wFormatTag, 0xFE02);
    EXPECT_EQ(sound.format->nSamplesPerSec, 44100u);
    EXPECT_EQ(sound.frames, 5);
}

TEST(WaveFile, RefusesWhatIsCodedCrookedOrBroken) {
    const std::string data(40, 'x');
    const std::string good = Wave(Format(1, 2, 4, 16), data);
    std::string hugeFormat = good;
    hugeFormat.replace(16, 4, Long(0xFFFFFFF0));
    for (const std::string& file : {Wave(Format(0x55, 2, 1, 0), data), Wave(Format(3, 2, 4, 32), data),
                                    Wave(Format(3, 0, 0, 32), data), Wave(Format(1, 2, 0, 4), data), Aiff(0),
                                    hugeFormat, good.substr(0, 30), std::string(), std::string("text")}) {
        const Sound sound = Inspect(file);
        EXPECT_FALSE(sound.format);
        EXPECT_EQ(sound.frames, 0);
    }
}
