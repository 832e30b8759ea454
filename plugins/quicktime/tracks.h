#pragma once

#include <deque>

#include "kernel/fileio/contract/render_instances.h"
#include "platform/media/quicktime/movie_writer.h"
#include "plugins/framework/film_sources.h"
#include "plugins/quicktime/params.h"

/// Where a film stands, for somebody who may listen and may cancel it.
class TrackProgress {
public:
    TrackProgress(IQvRenderSink* sink, LONGLONG total);
    HRESULT Result() const { return result_; }
    /// False when it was cancelled.
    bool GoesOn(LONGLONG position) const;

private:
    IQvRenderSink* const sink_;
    HRESULT result_ = S_OK;
};

/// The sources of a movie on their way into its tracks: all sound first, then the pictures.
class MovieTracks {
public:
    MovieTracks(const SettingsAtoms& atoms, const QVRENDER_SETTINGS& settings);

    /// Leaves out what the settings don't want.
    HRESULT AddSource(IQvFileStream* source);
    bool IsEmpty() const { return sounds_.empty() && pictures_.empty(); }
    bool HaveCompressors() const;
    bool CanHaveHints() const;
    /// By which readers count the places of markers in the finished movie: that of its first sound.
    DWORD SampleRate() const;

    /// A film without anything in it is a failure. From 0 up to `end`, of which sound has its share when there are
    /// pictures.
    HRESULT Write(HANDLE movie, bool hasHints, const TrackProgress& progress, LONGLONG end, LONGLONG soundShare);

private:
    /// The part of the progress that a track has.
    struct Stretch {
        LONGLONG begin;
        LONGLONG length;
        double seconds;  ///< that the track lasts
        LONGLONG At(double second) const;
    };
    HRESULT WriteSound(MovieWriter& writer, std::size_t track, SoundSource& source);
    HRESULT WritePictures(MovieWriter& writer, std::size_t track, PictureSource& source);
    SoundCompression CompressionOf(const SoundSource& source) const;
    PictureCompression CompressionOf(const PictureSource& source) const;
    /// Finds out what each picture takes, and lets the user say what it is to take. `movie` is empty again afterwards.
    HRESULT MakeFirstPass(HANDLE movie, PictureSource& source, const TrackProgress& progress, const Stretch& stretch,
                          PictureCompression* compression);

    const QTVideoParams video_;
    const QTSoundParams sound_;
    const bool wantsVideo_;
    const bool wantsSound_;
    const double frameRate_;
    const double pixelAspect_;
    const LONG fieldOrder_;
    bool isEmpty_ = true;  ///< of the film
    DWORD soundRate_ = 0;  ///< of the first sound that has anything in it
    std::deque<SoundSource> sounds_;
    std::deque<PictureSource> pictures_;
};
