#pragma once

#include <string>
#include <vector>

#include "platform/base/types.h"

// What the actions of an installation see of it: properties, the states of features, and the tables of its package.

using MSIHANDLE = DWORD;  ///< 0 is none

enum INSTALLSTATE : int {
    INSTALLSTATE_UNKNOWN = -1,
    INSTALLSTATE_ADVERTISED = 1,
    INSTALLSTATE_ABSENT = 2,
    INSTALLSTATE_LOCAL = 3,
    INSTALLSTATE_SOURCE = 4,
    INSTALLSTATE_DEFAULT = 5,
};

constexpr UINT ERROR_INVALID_DATA = 13;
constexpr UINT ERROR_INSTALL_FAILURE = 1603;
constexpr UINT ERROR_UNKNOWN_FEATURE = 1606;
constexpr UINT ERROR_BAD_QUERY_SYNTAX = 1615;

/// One installation, for whoever runs its actions.
class InstallerSession {
public:
    InstallerSession();
    ~InstallerSession();
    InstallerSession(const InstallerSession&) = delete;
    InstallerSession& operator=(const InstallerSession&) = delete;

    MSIHANDLE Handle() const { return handle_; }
    void SetFeature(const std::string& feature, INSTALLSTATE installed, INSTALLSTATE requested);
    /// Tables: File (File, Component_, FileName), Feature (Feature, Directory_), Component (Component, ComponentId,
    /// Directory_), FeatureComponents (Feature_, Component_), SelfReg (File_). False when the row doesn't fit.
    bool AddRow(const std::string& table, const std::vector<std::string>& values);

private:
    MSIHANDLE handle_;
};

// Texts come with their length without the end. ERROR_MORE_DATA when they don't fit.

/// A property that nobody has set is empty.
UINT MsiGetPropertyA(MSIHANDLE session, LPCSTR name, LPSTR value, DWORD* size);
UINT MsiSetPropertyA(MSIHANDLE session, LPCSTR name, LPCSTR value);
UINT MsiGetFeatureStateA(MSIHANDLE session, LPCSTR feature, INSTALLSTATE* installed, INSTALLSTATE* requested);
MSIHANDLE MsiGetActiveDatabase(MSIHANDLE session);

UINT MsiDatabaseOpenViewA(MSIHANDLE database, LPCSTR query, MSIHANDLE* view);
/// The record's fields take the places of the query's markers.
UINT MsiViewExecute(MSIHANDLE view, MSIHANDLE record);
/// ERROR_NO_MORE_ITEMS behind the last row.
UINT MsiViewFetch(MSIHANDLE view, MSIHANDLE* record);
UINT MsiViewClose(MSIHANDLE view);
MSIHANDLE MsiCreateRecord(UINT fields);
/// Fields count from 1.
UINT MsiRecordSetStringA(MSIHANDLE record, UINT field, LPCSTR value);
UINT MsiRecordGetStringA(MSIHANDLE record, UINT field, LPSTR value, DWORD* size);
UINT MsiCloseHandle(MSIHANDLE handle);

/// Below it each component has a key, with the path of its key file under each product that has installed it.
inline constexpr char ComponentsKey[] = "SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Installer\\Components";
INSTALLSTATE MsiLocateComponentA(LPCSTR component, LPSTR path, DWORD* size);
