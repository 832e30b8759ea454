#pragma once

#include <string>
#include <vector>

#include "app/conversion/job/finished_films.h"

/// Where a film goes, and what it is called there.
///
/// It replaces nothing but a film that this run of the program made from the same source, neither of them changed
/// since, and that isn't in the list. Where anything else has the name, it takes the next free number. The side file of
/// a film that is gone keeps no name.
struct Destination {
    FilmSource source;
    std::string folder;      ///< with a backslash
    std::string wantedStem;  ///< without a number
    std::string stem;
    std::string extension;
    std::vector<FileStamp> before;  ///< files of the name that lay there when the job began
    bool isSettled = false;         ///< by the run that made the film, which knew whose files it replaces

    std::string Path(const std::string& ending) const { return folder + stem + ending; }

    /// The stem of a film that is still to be made.
    void ChooseStem();
    /// That of a finished one. What belongs to it gets the same: `endings` are the extension and others that begin so.
    void ChooseStemFor(const std::vector<std::string>& endings);
    void TakeFreeNumber(const std::vector<std::string>& endings);
    /// Whether a file of the job may have this name, by replacing what has it now.
    bool MayTake(const std::string& name) const;
    /// A film that has come without texts doesn't get those of the one before.
    void RemoveOldTexts(const std::vector<std::string>& endings) const;

private:
    void TakeStem(const std::string& taken);
    std::string NumberedBefore() const;
    bool IsLeftBehind(const std::string& name) const;
};
