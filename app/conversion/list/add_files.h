#pragma once

#include <string>
#include <vector>

/// Opens and scans files, and all that folders hold, on the background worker, and enters them into the list. What
/// can't be opened holds up nothing and is named at the end with the reason; of a folder, only what is a film.
void AddFilesInBackground(std::vector<std::string> paths);
bool AreFilesOpening();  ///< more may join the list; any thread may ask
