#pragma once

#include <string>
#include <vector>

#include "platform/installer/installer.h"

// What the session of an installation tells: properties, and the tables of its package.

/// The error when it can't be read; a property that nobody has set is empty.
UINT ReadProperty(MSIHANDLE session, const std::string& name, std::string* text);
/// Empty as well when it can't be read.
std::string Property(MSIHANDLE session, const std::string& name);
/// What the package says of an item of a list: "Qv_ITEM_what".
std::string ItemProperty(MSIHANDLE session, const std::string& item, const std::string& what);
/// The number that a text begins with, 0 without one.
LONGLONG LeadingNumber(const std::string& text);
std::vector<std::string> Split(const std::string& list, char separator);

// Empty, or the error, when the package doesn't know.

std::string FileNameOfComponent(MSIHANDLE session, const std::string& component);
/// The name of the property that holds the folder.
std::string DirectoryOfFeature(MSIHANDLE session, const std::string& feature);
std::string IdOfComponent(MSIHANDLE session, const std::string& component);
std::string FilePathOfComponent(MSIHANDLE session, const std::string& component);
bool RegistersItself(MSIHANDLE session, const std::string& component);
UINT ComponentsOfFeature(MSIHANDLE session, const std::string& feature, std::vector<std::string>* components);
