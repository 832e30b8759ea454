#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <sstream>
#include <string>
#include <vector>

#include "tests/desktop/desktop.h"

// Films judged by tools that aren't ours.

struct Film {
    std::string container, videoCodec, audioCodec;
    int width = 0, height = 0, frames = 0;
    double rate = 0;
    double Seconds() const { return frames / rate; }
};

inline std::string Quoted(const std::string& path) { return "'" + path + "'"; }

inline Film Probe(const std::string& path) {
    Film film;
    const std::string probe = "ffprobe -v error -of default=nw=1:nk=1 ";
    film.container = Output(probe + "-show_entries format=format_name " + Quoted(path));
    film.audioCodec = Output(probe + "-select_streams a:0 -show_entries stream=codec_name " + Quoted(path));
    int numerator = 0, denominator = 1;
    char slash = 0;
    std::istringstream(Output(probe +
                              "-count_packets -select_streams v:0 -show_entries "
                              "stream=codec_name,width,height,avg_frame_rate,nb_read_packets " +
                              Quoted(path))) >>
        film.videoCodec >> film.width >> film.height >> numerator >> slash >> denominator >> film.frames;
    film.rate = static_cast<double>(numerator) / denominator;
    for (std::string* text : {&film.container, &film.audioCodec})
        while (!text->empty() && text->back() == '\n') text->pop_back();
    return film;
}

/// When the top left corner turns white.
inline std::vector<double> Flashes(const std::string& path, double rate) {
    const std::string grey =
        Output("ffmpeg -v error -nostdin -i " + Quoted(path) +
               " -vf 'crop=iw/8:ih/8:0:0,scale=1:1:flags=area' -fps_mode cfr -f rawvideo -pix_fmt gray -");
    std::vector<double> times;
    for (std::size_t frame = 0; frame < grey.size(); ++frame) {
        const bool isWhite = static_cast<std::uint8_t>(grey[frame]) > 128;
        const bool wasWhite = frame > 0 && static_cast<std::uint8_t>(grey[frame - 1]) > 128;
        if (isWhite && !wasWhite) times.push_back(static_cast<double>(frame) / rate);
    }
    return times;
}

inline std::vector<std::int16_t> Sound(const std::string& path) {
    const std::string bytes = Output("ffmpeg -v error -nostdin -i " + Quoted(path) +
                                     " -af aresample=48000:async=1:first_pts=0 -ac 1 -f s16le -");
    std::vector<std::int16_t> samples(bytes.size() / 2);
    std::copy_n(bytes.data(), samples.size() * 2, reinterpret_cast<char*>(samples.data()));
    return samples;
}

/// When it becomes loud.
inline std::vector<double> Beeps(const std::string& path) {
    const std::vector<std::int16_t> samples = Sound(path);
    std::vector<double> times;
    std::size_t lastLoud = 0;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        if (std::abs(samples[i]) < 8000) continue;
        if (times.empty() || i - lastLoud > 4800) times.push_back(static_cast<double>(i) / 48000);
        lastLoud = i;
    }
    return times;
}

/// How like the source the pictures are, in dB, at the size of the film.
inline double PictureLikeness(const std::string& film, const std::string& source) {
    const std::string report = Output("ffmpeg -nostdin -i " + Quoted(film) + " -i " + Quoted(source) +
                                      " -lavfi '[0:v]setpts=N[a];[1:v]setpts=N[b];[b][a]scale2ref[c][d];[d][c]psnr'"
                                      " -f null - 2>&1 | grep -o 'average:[0-9.inf]*'");
    return report.size() > 8 ? std::strtod(report.c_str() + 8, nullptr) : 0;
}
