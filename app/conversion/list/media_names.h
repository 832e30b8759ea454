#pragma once

#include <string>

// What the name of a file or folder tells of it.

/// Whether a plug-in reads files that are called so.
bool IsNamedForReader(const std::string& path);
/// Whether people call such a file a film or a song, though no plug-in may read it. Playlists and the like beside them
/// aren't meant.
bool IsNamedLikeMedia(const std::string& path);
/// An address such as "mtp:/Phone/film.mp4", which KDE's file manager gives and only KDE's programs read.
bool IsAddress(const std::string& path);
/// Where disks of Windows, network storage and Linux keep files that are deleted or were lost, and small copies of
/// films (@eaDir). Nobody means these who adds a whole disk.
bool IsKeptByDisk(const std::string& name);
