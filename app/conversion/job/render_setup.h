#pragma once

#include "app/conversion/job/audio_render_source.h"
#include "app/conversion/job/engine.h"
#include "app/conversion/job/working_folder.h"

// From an opened source and a script to a writer that is ready to render.

struct RenderJob {
    ComPtr<IQvRenderFile> writer;
    ComPtr<AudioRenderSource> audio;  ///< NULL when the source has no sound
};

/// Into the format that the script names.
HRESULT Render_ConvertFormat(IQvFileIOManager* manager, IQvReadFile* file, const ConvertJobRequest& job,
                             WorkingFolder& folder, RenderJob* render);
/// Into the source's own format, with settings that the writer derives from it.
HRESULT Render_SameFormat(IQvFileIOManager* manager, IQvReadFile* file, const ConvertJobRequest& job,
                          WorkingFolder& folder, RenderJob* render);

/// Where a script puts the result for a source. `extension` comes with its dot.
std::string Render_MakeDestPath(const OutputSettings& output, const std::string& source, const std::string& extension);
/// The path itself when it has the writer's extension, else with that behind it.
std::string Render_AppendWriterExtension(const std::string& path, const std::string& extension);
