#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

#include "kernel/audio/peak_file.h"
#include "kernel/audio/peak_kernels.h"
#include "kernel/runtime/results.h"
#include "tests/support/test_folder.h"

namespace {

struct Peak16 {
    SHORT lowest, highest;
    bool operator==(const Peak16&) const = default;
};
void PrintTo(const Peak16& peak, std::ostream* out) { *out << '(' << peak.lowest << ", " << peak.highest << ')'; }

tQVAUDIOPEAK_SAMPLESMINMAX* Peaks(void* buffer) { return static_cast<tQVAUDIOPEAK_SAMPLESMINMAX*>(buffer); }

/// Every sample has a value of its own, so that a frame too many or too few shows.
std::vector<SHORT> Ramp(int frames) {
    std::vector<SHORT> samples(frames);
    for (int i = 0; i < frames; ++i) samples[i] = static_cast<SHORT>(i % 2 ? i : -i);
    return samples;
}

Peak16 PeakOf(const std::vector<SHORT>& samples, int start, int end) {
    end = std::min<int>(end, static_cast<int>(samples.size()));
    const auto [lowest, highest] = std::minmax_element(samples.begin() + start, samples.begin() + end);
    return {*lowest, *highest};
}

std::string Long(DWORD value) { return {reinterpret_cast<const char*>(&value), 4}; }

std::string Wave(const std::vector<SHORT>& samples) {
    const DWORD bytes = static_cast<DWORD>(samples.size() * 2);
    const WAVEFORMATEX format = FormatOfSampleType(QVSAMPLE_PCM16, 1, 8000);
    return "RIFF" + Long(bytes + 36) + "WAVEfmt " + Long(16) + std::string(reinterpret_cast<const char*>(&format), 16) +
           "data" + Long(bytes) + std::string(reinterpret_cast<const char*>(samples.data()), bytes);
}

/// A sound file with its peaks beside it.
struct PeakedFile {
    TestFolder folder;
    std::vector<SHORT> samples;
    ComPtr<IQvAudioPeak> peak;

    explicit PeakedFile(int frames) : samples(Ramp(frames)) { folder.Write("take.WAV", Wave(samples)); }
    HRESULT Open(DWORD flags = 0, LONG framesPerBlock = 256, LONG overviewFramesPerBlock = -1) {
        peak.Reset();
        return QvAudioPeak_CreateInstance(peak.Out(), nullptr, folder.Path("take.WAV").c_str(), folder.Path().c_str(),
                                          framesPerBlock, overviewFramesPerBlock, flags);
    }
};

struct Cancelling : IQvAudioPeakProgress {
    LONG Reserved() override { return 0; }
    LONG Begin(LPCSTR, LONGLONG, LONG) override { return 0; }
    LONG Step(LONGLONG) override { return 0; }
    LONG End(HRESULT result) override { return ended = result; }
    HRESULT ended = S_OK;
};

}  // namespace

TEST(PeakKernels, BlocksOverlapByOneFrame) {
    const SHORT samples[] = {1, 2, 3, 9, 0, -1, -2, -3, 5, 6, 4, 4};
    Peak16 running{}, peaks[3]{};
    QvAudioPeak_InitMinMaxArray(QVSAMPLE_PCM16, 1, Peaks(&running));
    const void* cursor = samples;
    LONG available = 10;
    DWORD position = 0;
    const auto next = [&](LONG index) {
        return QvAudioPeak_CalcMinMax(QVSAMPLE_PCM16, QVSAMPLE_PCM16, Peaks(peaks), index, 4 * QVAUDIOPEAK_FRAMEUNIT,
                                      &cursor, &available, &position, 1, Peaks(&running));
    };
    EXPECT_EQ(next(0), 1);
    EXPECT_EQ(next(1), 1);
    EXPECT_EQ(next(2), 0);
    EXPECT_EQ(available, 0);
    available = 2;
    EXPECT_EQ(next(2), 1);
    EXPECT_EQ(peaks[0], (Peak16{1, 9}));
    EXPECT_EQ(peaks[1], (Peak16{-3, 9}));
    EXPECT_EQ(peaks[2], (Peak16{-3, 6}));
    EXPECT_EQ(QvAudioPeak_GetMinMaxFunction(QVSAMPLE_PCM8, QVSAMPLE_PCM16), nullptr);
    EXPECT_EQ(QvAudioPeak_GetMinMaxFunction(QVSAMPLE_PCM16, QVSAMPLE_BIGENDIAN16), nullptr);
}

TEST(PeakKernels, CoarserPeaksCoverFinerOnes) {
    const Peak16 peaks[] = {{-5, 3}, {-2, 9}};
    Peak16 result[2]{};
    EXPECT_EQ(QvAudioPeak_Resample(QVSAMPLE_PCM16, result, 1, 1, 1, peaks, 2, 1), S_OK);
    EXPECT_EQ(result[0], peaks[0]);
    EXPECT_EQ(result[1], peaks[1]);
    EXPECT_EQ(QvAudioPeak_Resample(QVSAMPLE_PCM16, result, 1, 1, 0, peaks, 2, 1), S_OK);
    EXPECT_EQ(result[0], (Peak16{-5, 9}));
    EXPECT_EQ(QvAudioPeak_Resample(QVSAMPLE_PCM16, result, 1, 2, 0, peaks, 2, 1), E_UNEXPECTED);
}

TEST(PeakFile, IsBuiltOnceAndMatchesItsSource) {
    PeakedFile file(1000);
    EXPECT_EQ(file.Open(), S_FALSE);
    EXPECT_EQ(file.peak->BuildPeaks(QVPEAK_BUILD16BIT, nullptr), S_OK);
    EXPECT_EQ(file.peak->BuildPeaks(QVPEAK_BUILD16BIT, nullptr), QV_S_PEAKSKEPT);
    void* unknown = nullptr;
    EXPECT_EQ(file.peak->QueryInterface(IID_IUnknown, &unknown), E_NOINTERFACE);
    file.peak.Reset();

    const std::string contents = file.folder.Read("take.qvk");
    ASSERT_EQ(contents.size(), 64u + 4 * 4);
    for (int block = 0; block < 4; ++block) {  // spread evenly, each with the last frame of the one before
        const auto* peak = reinterpret_cast<const Peak16*>(contents.data() + 64) + block;
        EXPECT_EQ(*peak, PeakOf(file.samples, std::max(block * 250 - 1, 0), block * 250 + 250)) << "block " << block;
    }

    EXPECT_EQ(file.Open(), S_OK);
    file.peak.Reset();
    std::string newer = contents;
    newer[4] = 2;  // a version of the future
    file.folder.Write("take.qvk", newer);
    EXPECT_EQ(file.Open(), S_FALSE);
    file.peak.Reset();
    file.folder.Write("take.qvk", contents);
    std::filesystem::last_write_time(file.folder.Native("take.WAV"),
                                     std::filesystem::file_time_type::clock::now() - std::chrono::hours(5));
    EXPECT_EQ(file.Open(), S_FALSE);
}

// Who only reads peaks can have them made all the same.
TEST(PeakFile, MissingPeaksAreBuiltForReadersToo) {
    PeakedFile file(1000);
    EXPECT_EQ(file.Open(QVPEAK_READONLY), S_FALSE);
    EXPECT_EQ(file.peak->BuildPeaks(0, nullptr), S_OK);
    EXPECT_EQ(file.Open(QVPEAK_READONLY), S_OK);
    EXPECT_EQ(file.peak->SetLength(500), E_FAIL);
}

TEST(PeakFile, TheOverviewIsMadeOfIt) {
    PeakedFile file(20000);
    ASSERT_EQ(file.Open(0, 4096), S_FALSE);
    ASSERT_EQ(file.peak->BuildPeaks(0, nullptr), S_OK);
    ASSERT_EQ(file.Open(0, 256, 2048), S_OK);
    EXPECT_EQ(file.peak->BuildPeaks(0, nullptr), QV_S_PEAKSKEPT);
    LONG framesPerBlock = 0;
    file.peak->GetPeakInfo(nullptr, nullptr, nullptr, &framesPerBlock, nullptr);
    EXPECT_EQ(framesPerBlock, 4096);
}

TEST(PeakFile, TemporaryFilesGoWithTheirObject) {
    PeakedFile file(1000);
    file.folder.Write("QVKT000.TMP", "another program's");
    EXPECT_EQ(file.Open(QVPEAK_TEMPORARY), S_FALSE);
    EXPECT_EQ(file.peak->BuildPeaks(0, nullptr), S_OK);
    EXPECT_TRUE(file.folder.Has("QVKT001.TMP"));
    file.peak.Reset();
    EXPECT_FALSE(file.folder.Has("QVKT001.TMP"));
    EXPECT_FALSE(file.folder.Has("take.qvk"));
    EXPECT_EQ(file.folder.Read("QVKT000.TMP"), "another program's");
}

TEST(PeakFile, CancelledBuildsLeaveTheSoundToAnswer) {
    PeakedFile file(1000);
    file.Open();
    Cancelling progress;
    EXPECT_EQ(file.peak->BuildPeaks(QVPEAK_BUILDSERVECANCELLED, &progress), QV_E_CANCELLED);
    EXPECT_EQ(progress.ended, QV_E_CANCELLED);
    EXPECT_FALSE(file.folder.Has("take.qvk"));
    Peak16 whole{};
    LONG produced = 0;
    EXPECT_EQ(file.peak->GetPeaks16(0, 1000, &whole, 1, &produced), S_OK);
    EXPECT_EQ(whole, PeakOf(file.samples, 0, 1000));
}

// Lengths that are no whole number of blocks, from the file, the sound and the overview: the last frame always counts.
TEST(PeakQueries, ReachTheEndOfTheSound) {
    for (int frames : {1000, 1001, 1023, 1279, 4099}) {
        PeakedFile file(frames);
        file.Open();
        ASSERT_EQ(file.peak->BuildPeaks(QVPEAK_BUILD16BIT, nullptr), S_OK);
        for (int count : {1, 3, 7, 90}) {
            std::vector<Peak16> points(count + 1, {77, 77});
            LONG produced = 0;
            ASSERT_EQ(file.peak->GetPeaks16(0, frames, points.data(), count, &produced), S_OK);
            ASSERT_EQ(produced, count) << frames << " frames";
            EXPECT_EQ(points[count], (Peak16{77, 77}));
            Peak16 all = points[0];
            for (int i = 0; i < count; ++i)
                all = {std::min(all.lowest, points[i].lowest), std::max(all.highest, points[i].highest)};
            EXPECT_EQ(all, PeakOf(file.samples, 0, frames)) << frames << " frames in " << count;
        }
    }
}

TEST(PeakQueries, PointsOfWholeUnitsStayInTheirBuffer) {
    PeakedFile file(8000);
    file.Open();
    ASSERT_EQ(file.peak->BuildPeaks(QVPEAK_BUILD16BIT, nullptr), S_OK);
    for (int unit : {1, 100, 1000}) {
        std::vector<Peak16> points(5, {77, 77});
        LONG produced = 0;
        ASSERT_EQ(file.peak->GetPeaksAtUnit(2500, unit, QVSAMPLE_PCM16, points.data(), 4, &produced), S_OK);
        ASSERT_EQ(produced, 4);
        EXPECT_EQ(points[4], (Peak16{77, 77}));
        const int start = 2500 / unit * unit;
        for (int i = 0; i < 4; ++i) {
            const Peak16 exact = PeakOf(file.samples, start + i * unit, start + (i + 1) * unit);
            EXPECT_LE(points[i].lowest, exact.lowest);
            EXPECT_GE(points[i].highest, exact.highest);
            EXPECT_LE(points[i].highest, exact.highest + (unit < 256 ? 1 : 256)) << "no more than the blocks around";
        }
    }
    float samples[3]{};
    LONG read = 0;
    EXPECT_EQ(file.peak->ReadAudio(7998, QVSAMPLE_FLOAT32, samples, 3, &read), S_OK);
    EXPECT_EQ(read, 2);
    EXPECT_EQ(samples[1], 7999 / 32768.0f);
}

TEST(PeakQueries, MemoryIsASourceToo) {
    const std::vector<SHORT> samples = Ramp(5000);
    const WAVEFORMATEX format = FormatOfSampleType(QVSAMPLE_PCM16, 2, 8000);
    ComPtr<IQvAudioPeak> peak;
    ASSERT_EQ(QvAudioPeak_CreateMemoryInstance(peak.Out(), nullptr, &format, samples.data(), 2500, 0, 0), S_FALSE);
    EXPECT_EQ(peak->BuildPeaks(0, nullptr), S_OK);
    EXPECT_TRUE(peak->IsUpToDate());
    Peak16 frame[2]{};
    LONG produced = 0;
    EXPECT_EQ(peak->GetPeaks16(0, 2500, frame, 1, &produced), S_OK);  // from 8-bit peaks
    EXPECT_EQ(frame[0].lowest, -4998 / 256 * 256 - 256);
    EXPECT_EQ(frame[1].highest, 4999 / 256 * 256);
    EXPECT_EQ(peak->GetPeaks(0, 100, QVSAMPLE_FLOAT32, frame, 1, &produced), E_UNEXPECTED);
}

TEST(PeakQueries, TheOrderOfBytesChangesNoPeak) {
    const std::vector<SHORT> samples = Ramp(1000);
    std::vector<SHORT> turned(samples);
    for (SHORT& sample : turned) sample = static_cast<SHORT>(__builtin_bswap16(sample));
    const auto peaksOf = [](QVSAMPLETYPE type, const std::vector<SHORT>& data, LONG count) {
        const WAVEFORMATEX format = FormatOfSampleType(type, 1, 8000);
        ComPtr<IQvAudioPeak> peak;
        QvAudioPeak_CreateMemoryInstance(peak.Out(), nullptr, &format, data.data(), 1000, 0, 0);
        std::vector<signed char> peaks(count * 2);
        LONG produced = 0;
        EXPECT_EQ(peak->GetPeaks(0, 1000, QVSAMPLE_SIGNED8, peaks.data(), count, &produced), S_OK);
        EXPECT_EQ(produced, count);
        return peaks;
    };
    for (const LONG count : {10, 1000})
        EXPECT_EQ(peaksOf(QVSAMPLE_PCM16, samples, count), peaksOf(QVSAMPLE_BIGENDIAN16, turned, count)) << count;
}

TEST(PeakUpdates, GoOnFromOneAnother) {
    std::string results[2];
    for (int pieces : {1, 2}) {
        PeakedFile file(2000);
        file.Open();
        ASSERT_EQ(file.peak->BuildPeaks(QVPEAK_BUILD16BIT, nullptr), S_OK);
        std::vector<SHORT> louder(600);
        for (int i = 0; i < 600; ++i) louder[i] = static_cast<SHORT>(20000 + i);
        for (int i = 0; i < pieces; ++i)
            EXPECT_EQ(file.peak->UpdateRange(louder.data() + i * 600 / pieces, 100 + i * 600 / pieces, 600 / pieces,
                                             QVSAMPLE_NONE),
                      S_OK);
        file.peak.Reset();
        results[pieces - 1] = file.folder.Read("take.qvk").substr(64);
    }
    EXPECT_EQ(results[0], results[1]);
    const auto* peaks = reinterpret_cast<const Peak16*>(results[0].data());
    EXPECT_EQ(peaks[0], (Peak16{-98, 20155}));  // frames 0 to 99 as they were, 100 to 255 new
    EXPECT_EQ(peaks[2].highest, 20599);         // up to frame 699
    EXPECT_EQ(peaks[2].lowest, -766);           // and the rest of its block as it was
    EXPECT_LT(peaks[3].highest, 2000);
}

TEST(PeakUpdates, KeepWhatLiesBetweenThem) {
    PeakedFile file(2000);
    file.Open();
    ASSERT_EQ(file.peak->BuildPeaks(QVPEAK_BUILD16BIT, nullptr), S_OK);
    const std::vector<SHORT> silence(256);
    EXPECT_EQ(file.peak->UpdateRange(silence.data(), 0, 10, QVSAMPLE_NONE), S_OK);
    EXPECT_EQ(file.peak->UpdateRange(silence.data(), 60, 196, QVSAMPLE_NONE), S_OK);
    file.peak.Reset();
    const std::string peaks = file.folder.Read("take.qvk").substr(64);
    EXPECT_EQ(*reinterpret_cast<const Peak16*>(peaks.data()), (Peak16{-58, 59}));
}
