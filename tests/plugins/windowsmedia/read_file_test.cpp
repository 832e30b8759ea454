#include "plugins/windowsmedia/read_file.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bitset>
#include <cmath>
#include <cstring>
#include <random>

#include "kernel/runtime/results.h"
#include "platform/base/clock.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "platform/media/ffmpeg/picture_feed.h"
#include "platform/media/windowsmedia/encoders.h"
#include "plugins/windowsmedia/reader_class.h"
#include "plugins/windowsmedia/stream_records.h"
#include "tests/support/await.h"
#include "tests/support/clips.h"
#include "tests/support/gray_film.h"

namespace {

ComPtr<IQvReadFile> OpenFile(const std::string& path) {
    static const auto reader = ComPtr<CWMReadClass>::Adopt(new CWMReadClass(WMFormat::Video));
    ComPtr<IQvReadFile> file;
    EXPECT_EQ(reader->CreateInstance(file.Out(), INVALID_HANDLE_VALUE, ToWide(path).c_str(), 1), S_OK);
    return file;
}

template <typename Stream>
ComPtr<Stream> StreamOf(IQvReadFile& file, DWORD kind) {
    ComPtr<IQvFileStream> stream;
    EXPECT_EQ(file.GetStream(stream.Out(), static_cast<LONG>(kind), 0, 0, 0, 0), S_OK);
    return stream.As<Stream>();
}

int NumberAt(IQvVideoStream& stream, LONGLONG frame) {
    void* bits = nullptr;
    LONGLONG delivered = -1;
    const HRESULT hr = stream.ReadFrame(frame, &bits, nullptr, nullptr, nullptr, &delivered, 0, nullptr);
    if (hr != S_OK) return -1;
    EXPECT_EQ(delivered, frame);
    const int number = GrayNumber(static_cast<const BYTE*>(bits));
    stream.UnlockFrame(TRUE);
    return number;
}

std::vector<SHORT> Samples(IQvAudioStream& stream, LONGLONG position, DWORD count) {
    std::vector<SHORT> samples(count);
    DWORD read = 0;
    EXPECT_GE(stream.ReadSamples(position, samples.data(), count, &read), S_OK);
    samples.resize(read);
    return samples;
}

/// The first white picture and the beginning of a tone.
void ExpectWhiteWithTone(const std::string& film, int second) {
    const ComPtr<IQvReadFile> file = OpenFile(film);
    const auto pictures = StreamOf<IQvVideoStream>(*file.Get(), QVSTREAM_VIDEO);
    const auto sound = StreamOf<IQvAudioStream>(*file.Get(), QVSTREAM_AUDIO);
    LONGLONG frame = 0;
    while (frame < (second + 1) * 25 && NumberAt(*pictures.Get(), frame) < 20) ++frame;
    EXPECT_EQ(frame, second * 25);
    WAVEFORMATEX format{};
    sound->GetFormat(&format, sizeof format, nullptr, nullptr, 0, nullptr);
    const std::vector<SHORT> samples = Samples(*sound.Get(), 0, format.nSamplesPerSec * (second + 1));
    const auto loud = std::ranges::find_if(samples, [](SHORT sample) { return std::abs(sample) > 8000; });
    EXPECT_NEAR(static_cast<double>(loud - samples.begin()) / format.nSamplesPerSec, second, 0.01);
}

TEST(WMReadFile, PicturesKeepTheirNumbersFromAnywhere) {
    const TestFolder folder;
    struct {
        const char* rate;
        const char* codec;
        int count;
        double seconds = 6;
    } const films[] = {{"15", "wmv1", 90},
                       {"25", "wmv2", 150},
                       {"30000/1001", "msmpeg4", 180},
                       {"30", "wmv2", 40, 1.333},  // the end isn't a whole millisecond
                       {"100", "wmv2", 600}};
    for (const auto& film : films) {
        SCOPED_TRACE(film.rate);
        MakeGrayFilm(folder.Native("film.wmv"), film.rate, film.seconds,
                     std::string("-g 40 -c:a wmav2 -c:v ") + film.codec);
        const ComPtr<IQvReadFile> file = OpenFile(folder.Path("film.wmv"));
        const auto stream = StreamOf<IQvVideoStream>(*file.Get(), QVSTREAM_VIDEO);
        LONGLONG count = 0;
        stream->GetFrameCount(&count);
        ASSERT_EQ(count, film.count);
        std::vector<int> numbers;
        for (LONGLONG i = 0; i < count; ++i) numbers.push_back(NumberAt(*stream.Get(), i));
        EXPECT_EQ(numbers, GrayNumbers(0, film.count));
        std::mt19937 random(1);
        for (int i = 0; i < 40; ++i) {
            const auto frame = static_cast<int>(random() % static_cast<unsigned>(film.count));
            EXPECT_EQ(NumberAt(*stream.Get(), frame), frame % GrayShades) << frame;
        }
        void* bits = nullptr;
        EXPECT_EQ(stream->ReadFrame(count, &bits, nullptr, nullptr, nullptr, nullptr, 0, nullptr), S_FALSE);
    }
}

/// Such films don't say how their colours are coded. Players go by the size.
TEST(WMReadFile, LargeFilmsHaveTheColoursThatPlayersShow) {
    const TestFolder folder;
    for (const auto& [height, matrix] : {std::pair{128, "bt601"}, {720, "bt709"}}) {
        SCOPED_TRACE(height);
        MakeClip(folder.Native("film.wmv"), "-f lavfi -i color=0x00BF00:r=25:d=0.2:s=160x" + std::to_string(height) +
                                                ",format=rgb24,scale=out_color_matrix=" + matrix +
                                                ",format=yuv420p -c:v wmv2 -q:v 2");
        const ComPtr<IQvReadFile> file = OpenFile(folder.Path("film.wmv"));
        const auto stream = StreamOf<IQvVideoStream>(*file.Get(), QVSTREAM_VIDEO);
        void* bits = nullptr;
        ASSERT_EQ(stream->ReadFrame(0, &bits, nullptr, nullptr, nullptr, nullptr, 0, nullptr), S_OK);
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(static_cast<const BYTE*>(bits)[i], i == 1 ? 0xBF : 0, 4) << i;
        stream->UnlockFrame(TRUE);

        WM_STREAM_CONFIG written;
        written.compression = FourCC("WMV2");
        written.bitrate = 1'000'000;
        written.width = 160;
        written.height = height;
        const PictureForm form = FormFor(OpenPictureEncoder(written, {25, 1}, 1)->Codec());
        EXPECT_EQ(form.colours.matrix == ColourMatrix::Bt709, height == 720);
    }
}

TEST(WMReadFile, ACutOffFilmIsAsLongAsWhatIsThere) {
    const TestFolder folder;
    MakeGrayFilm(folder.Native("film.wmv"), "25", 6, "-c:v wmv2 -c:a wmav2");
    const std::string whole = folder.Read("film.wmv");
    folder.Write("film.wmv", whole.substr(0, whole.size() / 2));
    const ComPtr<IQvReadFile> file = OpenFile(folder.Path("film.wmv"));
    const auto stream = StreamOf<IQvVideoStream>(*file.Get(), QVSTREAM_VIDEO);
    LONGLONG count = 0;
    stream->GetFrameCount(&count);
    EXPECT_NEAR(static_cast<double>(count), 75, 15);
    const LONGLONG nearEnd = count - 5;
    EXPECT_EQ(NumberAt(*stream.Get(), nearEnd), nearEnd % GrayShades) << "no picture stands still";
}

/// What goes through a pipe has no length in its header. A still is shorter than a picture at its rate, and there all
/// the same.
TEST(WMReadFile, RecordingsThatWereNeverFinishedHaveALength) {
    const TestFolder folder;
    for (const auto& [seconds, coding] : {std::pair{3.0, "-c:v wmv2 -c:a wmav2 -f asf - >"}, {0.04, "-c:v wmv2 -an"}}) {
        MakeGrayFilm(folder.Native("film.wmv"), "25", seconds, coding);
        const ComPtr<IQvReadFile> file = OpenFile(folder.Path("film.wmv"));
        const auto stream = StreamOf<IQvVideoStream>(*file.Get(), QVSTREAM_VIDEO);
        LONGLONG count = 0;
        stream->GetFrameCount(&count);
        EXPECT_NEAR(static_cast<double>(count), seconds * 25, seconds);
        EXPECT_EQ(NumberAt(*stream.Get(), count - 1), (count - 1) % GrayShades);
    }
}

/// Until then, the picture before would stand in silence, and the film be as long. In the first seconds, all other
/// pictures would come at another rate.
TEST(WMReadFile, ADamagedTimeStopsNothing) {
    const TestFolder folder;
    MakeGrayFilm(folder.Native("film.wmv"), "25", 6, "-c:v wmv2 -c:a wmav2 -ac 1 -f asf - >");
    const std::string whole = folder.Read("film.wmv");
    for (const DWORD place : {0, 400, 2000}) {
        SCOPED_TRACE(place);
        std::string film = whole;
        int damaged = 0;
        for (std::size_t i = 0; i + 9 < film.size(); ++i) {
            // In milliseconds behind a preroll, after the length of these 8 bytes and the packet's size.
            DWORD time = 0;
            std::memcpy(&time, &film[i + 5], sizeof time);
            if (film[i] != 8 || time < 3100 + place || time >= 3100 + place + 40) continue;
            film[i + 8] = 1;
            ++damaged;
        }
        EXPECT_GE(damaged, place == 0 ? 1 : 2) << "a picture and sound, which comes first";
        folder.Write("film.wmv", film);
        const ComPtr<IQvReadFile> file = OpenFile(folder.Path("film.wmv"));
        const auto pictures = StreamOf<IQvVideoStream>(*file.Get(), QVSTREAM_VIDEO);
        LONGLONG count = 0;
        pictures->GetFrameCount(&count);
        EXPECT_EQ(count, 150);
        std::vector<int> numbers;
        for (LONGLONG i = 0; i < 150; ++i) numbers.push_back(NumberAt(*pictures.Get(), i));
        EXPECT_EQ(numbers, GrayNumbers(0, 150));
        const auto sound = StreamOf<IQvAudioStream>(*file.Get(), QVSTREAM_AUDIO);
        const std::vector<SHORT> samples = Samples(*sound.Get(), 0, 48000 * 5);
        EXPECT_GT(*std::max_element(samples.end() - 48000, samples.end()), 1000);
    }
}

/// Who keeps the format of such films would spoil them with the rate of their sound, or with one that nobody kept to.
TEST(WMReadFile, FilmsHaveTheRateThatTheyTake) {
    const TestFolder folder;
    const auto rateOf = [&](const std::string& name, const std::string& arguments) {
        LONGLONG bytes = 0;
        EXPECT_EQ(MakeFilm(arguments + " '" + folder.Native(name) + "'"), "");
        EXPECT_EQ(OpenFile(folder.Path(name))->GetStreamInfo(&bytes, sizeof bytes, 0, QVINFO_BYTERATE), S_OK);
        return static_cast<double>(bytes) * 8;
    };
    const std::string film =
        "-f lavfi -i testsrc2=s=320x240:r=25:d=4 -f lavfi -i sine=d=4 -c:v wmv2 -g 75 -b:a 64k -c:a wmav2 ";
    EXPECT_EQ(rateOf("film.wmv", film + "-b:v 2M -maxrate 2M -bufsize 1M"), 2'000'000);
    EXPECT_NEAR(rateOf("packed.wmv", "-i '" + folder.Native("film.wmv") + "' -c copy"), 2'000'000, 200'000);
    EXPECT_GT(rateOf("fine.wmv", film + "-q:v 2"), 1'000'000) << "and not the 200,000 of its header";

    const ComPtr<IQvReadFile> file = OpenFile(folder.Path("film.wmv"));
    const QVVIDEO_COMPRESSED_FORMAT* record = nullptr;
    DWORD size = 0;
    const auto pictures = StreamOf<IQvVideoStream>(*file.Get(), QVSTREAM_VIDEO);
    ASSERT_EQ(pictures->GetCompressedFormat(&record, &size), S_OK);
    QVWMF_COMPRESSED_FORMAT format;
    ASSERT_EQ(size, sizeof format);
    std::memcpy(&format, record, sizeof format);
    EXPECT_EQ(format.secondsPerKeyFrame, 3u) << "more of these leave no room for the pictures between them";
}

TEST(WMReadFile, SoundIsTheSameFromAnywhere) {
    const TestFolder folder;
    ASSERT_EQ(MakeFilm("-f lavfi -i \"sine=300:r=44100:d=12,asetrate=44100,tremolo=f=3\" -f lavfi -i "
                       "\"sine=1100:r=44100:d=12\" -filter_complex amix -ac 1 -c:a wmav2 -b:a 64k '" +
                       folder.Native("sound.wma") + "'"),
              "");
    const ComPtr<IQvReadFile> file = OpenFile(folder.Path("sound.wma"));
    const auto stream = StreamOf<IQvAudioStream>(*file.Get(), QVSTREAM_AUDIO);
    const std::vector<SHORT> whole = Samples(*stream.Get(), 0, 44100 * 11);
    ASSERT_EQ(whole.size(), 44100U * 11);
    std::mt19937 random(1);
    for (int i = 0; i < 60; ++i) {
        const std::size_t position = random() % (whole.size() - 1000);
        const std::vector<SHORT> part = Samples(*stream.Get(), static_cast<LONGLONG>(position), 1000);
        EXPECT_TRUE(std::equal(part.begin(), part.end(), whole.begin() + static_cast<std::ptrdiff_t>(position)))
            << position;
    }
}

TEST(WMReadFile, AClickIsHeard) {
    const TestFolder folder;
    ASSERT_EQ(MakeFilm("-f lavfi -i sine=r=44100:d=0.05 -c:a wmav2 '" + folder.Native("click.wma") + "'"), "");
    const ComPtr<IQvReadFile> file = OpenFile(folder.Path("click.wma"));
    const auto stream = StreamOf<IQvAudioStream>(*file.Get(), QVSTREAM_AUDIO);
    EXPECT_EQ(Samples(*stream.Get(), 0, 2048).size(), 2048U) << "its only frame has no time";
}

/// Its packets hold as many frames as fit: here forty, then four each. All samples are the lowest, of one bit.
TEST(WMReadFile, LosslessSoundIsWhole) {
    const TestFolder folder;
    constexpr char Header[] =
        "RIFF\0\0\0\0WAVEfmt \x24\0\0\0\x63\x01\x01\0\x40\x1F\0\0\x40\x1F\0\0\0\x10\x10\0"
        "\x12\0\x10\0\x04\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0data\0\xA0\0\0";
    std::string wave(Header, sizeof Header - 1);
    for (int packet = 0; packet < 10; ++packet) {
        std::string bits = std::bitset<4>(static_cast<unsigned>(packet)).to_string() + std::string(18, '0');
        const int frames = packet == 0 ? 40 : 4;
        for (int left = frames - 1; left >= 0; --left)
            bits += "1001101111" + std::string(512, '1') + (left > 0 ? '1' : '0');
        bits.resize(std::size_t{4096} * 8, '0');
        for (std::size_t at = 0; at < bits.size(); at += 8)
            wave += static_cast<char>(std::bitset<8>(bits, at, 8).to_ulong());
    }
    folder.Write("sound.wav", wave);
    ASSERT_EQ(MakeFilm("-i '" + folder.Native("sound.wav") +
                       "' -c copy -bsf:a \"setts=time_base=1/1000:ts=(4*N+36*(1-0^N))*64\" '" +
                       folder.Native("sound.wma") + "'"),
              "");
    const ComPtr<IQvReadFile> file = OpenFile(folder.Path("sound.wma"));
    const auto stream = StreamOf<IQvAudioStream>(*file.Get(), QVSTREAM_AUDIO);
    // By its header, the film ends where the last packet begins.
    EXPECT_EQ(std::ranges::count(Samples(*stream.Get(), 0, 50000), SHORT{-32768}), 72 * 512);
}

TEST(WMReadFile, SoundStaysWithThePictures) {
    const TestFolder folder;
    // White pictures and a tone begin together, at 3 seconds.
    ASSERT_EQ(
        MakeFilm("-f lavfi -i \"color=black:s=160x128:r=25:d=6,drawbox=c=white:t=fill:enable='gte(t,3)'\" -f lavfi "
                 "-i \"aevalsrc='gte(t,3)*sin(2764*t)/2':s=44100:d=6\" -c:v wmv2 -c:a wmav2 -b:a 128k '" +
                 folder.Native("film.wmv") + "'"),
        "");
    ExpectWhiteWithTone(folder.Path("film.wmv"), 3);
}

/// Sound as the original encoders write it: its frames, of 40 ms, go on in the next packet. What lies in the packets
/// that are named can't be decoded.
void MakeSoundAcrossPackets(const TestFolder& folder, const std::string& source, const std::string& more,
                            std::initializer_list<std::size_t> spoilt = {}) {
    const std::string sound = folder.Native("sound.wav");
    ASSERT_EQ(MakeFilm("-f lavfi -i \"" + source + ":s=12800\" -c:a wmav2 -b:a 24k '" + sound + "'"), "");
    constexpr std::size_t frameBytes = 120, unitBytes = frameBytes + 3, packetUnits = 33;
    constexpr std::size_t lengthPlace = 0x20, flagsPlace = 0x2A;
    std::string wave = folder.Read("sound.wav"), units;
    ASSERT_EQ(wave[lengthPlace], char{frameBytes});
    wave[lengthPlace] = unitBytes;
    wave[flagsPlace] |= 2;
    const std::size_t data = wave.find("data") + 8;
    const auto isSpoilt = [&](std::size_t unit) { return std::ranges::count(spoilt, unit / packetUnits) > 0; };
    for (std::size_t i = 0; data + (i + 1) * frameBytes <= wave.size(); ++i) {
        // Its number, that of the frames that begin in it, and how many bits of the one before are left.
        std::string bits = std::bitset<4>(i).to_string();
        if (isSpoilt(i))
            bits += "0010" + std::string(11, '1');
        else
            bits += "0001" + std::string(i == 0 || isSpoilt(i - 1) ? 0 : 11, '0');
        for (std::size_t k = 0; k < frameBytes; ++k)
            bits += std::bitset<8>(static_cast<BYTE>(wave[data + i * frameBytes + k])).to_string();
        bits.resize(unitBytes * 8, '0');
        for (std::size_t at = 0; at < bits.size(); at += 8)
            units += static_cast<char>(std::bitset<8>(bits, at, 8).to_ulong());
    }
    const auto bytes = static_cast<DWORD>(units.size());
    std::memcpy(&wave[data - sizeof bytes], &bytes, sizeof bytes);
    folder.Write("sound.wav", wave.substr(0, data) + units);
    // The first frame comes before the sound.
    ASSERT_EQ(MakeFilm("-max_size " + std::to_string(packetUnits * unitBytes) + " -i '" + sound + "' " + more +
                       " -c:v wmv2 -c:a copy -bsf:a 'setts=time_base=1/1000:ts=max(0\\,33*N-1)*40' '" +
                       folder.Native("film.wmv") + "'"),
              "");
}

TEST(WMReadFile, SoundWhoseFramesCrossPacketsStaysWithThePictures) {
    const TestFolder folder;
    MakeSoundAcrossPackets(folder, "aevalsrc='gte(t,2)*sin(2764*t)/2':d=4",
                           "-f lavfi -i \"color=black:s=160x128:r=25:d=4,drawbox=c=white:t=fill:enable='gte(t,2)'\"");
    ExpectWhiteWithTone(folder.Path("film.wmv"), 2);
}

/// Recordings of speech can have music in between, in a codec that nobody else knows.
TEST(WMReadFile, WhatCantBeDecodedIsSilentAndTheRestAtItsTime) {
    const TestFolder folder;
    MakeSoundAcrossPackets(folder, "aevalsrc='gte(t,2)*sin(2764*t)/2':d=5", "", {0, 3});
    const ComPtr<IQvReadFile> file = OpenFile(folder.Path("film.wmv"));
    const std::vector<SHORT> samples = Samples(*StreamOf<IQvAudioStream>(*file.Get(), QVSTREAM_AUDIO).Get(), 0, 64000);
    const auto loud = std::ranges::find_if(samples, [](SHORT sample) { return std::abs(sample) > 8000; });
    EXPECT_NEAR(static_cast<double>(loud - samples.begin()) / 12800, 2, 0.01);
    EXPECT_GT(samples.size(), 12800U * 39 / 10) << "up to the last packet";
}

TEST(WMReadFile, SoundInFrontOfThePicturesIsHeardUnderTheFirstOne) {
    const TestFolder folder;
    // Black pictures come after 0.8 seconds, and white ones after a whole one, together with a tone.
    ASSERT_EQ(
        MakeFilm("-itsoffset 0.8 -f lavfi -i "
                 "\"color=black:s=160x128:r=25:d=1.2,drawbox=c=white:t=fill:enable='gte(t,0.2)'\" -f lavfi -i "
                 "\"aevalsrc='gte(t,1)*sin(2764*t)/2':s=44100:d=2\" -fps_mode vfr -c:v wmv2 -c:a wmav2 -b:a 128k '" +
                 folder.Native("film.wmv") + "'"),
        "");
    ExpectWhiteWithTone(folder.Path("film.wmv"), 1);
}

TEST(WMReadFile, TrackAndYearAreFoundUnderEachOfTheirNames) {
    const TestFolder folder;
    ASSERT_EQ(MakeFilm("-f lavfi -i sine=d=1 -metadata track=5/12 -metadata WM/Track=4 -metadata date=1999 '" +
                       folder.Native("music.wma") + "'"),
              "");
    ComPtr<IQvSummaryInfo> summary;
    ASSERT_EQ(OpenFile(folder.Path("music.wma"))->GetSummary(summary.Out()), S_OK);
    WCHAR text[20];
    summary->GetText(FourCC("TRCK"), text, 20);
    EXPECT_EQ(FromWide(text), "5/12");
    summary->GetText(FourCC("ICRD"), text, 20);
    EXPECT_EQ(FromWide(text), "1999");
}

TEST(WMReadFile, ClosesWhileOthersRead) {
    const TestFolder folder;
    MakeGrayFilm(folder.Native("film.wmv"), "25", 4, "-g 20 -c:v wmv2 -c:a wmav2");
    const ComPtr<IQvReadFile> file = OpenFile(folder.Path("film.wmv"));
    const auto pictures = StreamOf<IQvVideoStream>(*file.Get(), QVSTREAM_VIDEO);
    const auto sound = StreamOf<IQvAudioStream>(*file.Get(), QVSTREAM_AUDIO);
    const auto start = [](THREAD_START_ROUTINE run, void* stream) {
        return UniqueHandle(CreateThread(nullptr, 0, run, stream, 0, nullptr));
    };
    for (int round = 0; round < 20; ++round) {
        const UniqueHandle threads[] = {
            start(
                [](void* stream) -> DWORD {
                    std::mt19937 random(2);
                    while (NumberAt(*static_cast<IQvVideoStream*>(stream), random() % 100) >= 0) continue;
                    return 0;
                },
                pictures.Get()),
            start(
                [](void* stream) -> DWORD {
                    std::mt19937 random(3);
                    SHORT samples[2000];
                    DWORD read = 0;
                    while (static_cast<IQvAudioStream*>(stream)->ReadSamples(random() % 100000, samples, 1000, &read) >=
                           S_OK)
                        continue;
                    return 0;
                },
                sound.Get())};
        Sleep(static_cast<DWORD>(round));
        EXPECT_EQ(file->Close(), S_OK);
        for (const UniqueHandle& thread : threads)
            EXPECT_EQ(WaitForSingleObject(thread.get(), LongTime), WAIT_OBJECT_0);
        ASSERT_EQ(file->Open(0, 32), S_OK);
    }
}

}  // namespace
