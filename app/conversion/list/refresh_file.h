#pragma once

#include "app/conversion/list/media_file.h"

/// Looks in the background whether a file of the list has changed or is gone, and tells its row.
void MediaPool_RefreshFile(const std::string& path);
void MediaPool_RefreshRecord(const MediaFileRecord& record);
