#pragma once

#include <string>

#include "platform/base/types.h"

// What can go wrong in a conversion alone, beside the results of the kernel.

constexpr HRESULT CONVERT_E_SOURCECHANGED = MakeHresult(0x8004E1F0);  ///< since its job began
constexpr HRESULT CONVERT_E_PATHTOOLONG = MakeHresult(0x8004E1F1);    ///< for plug-ins
constexpr HRESULT CONVERT_E_EFFECTFORMAT = MakeHresult(0x8004E1F2);   ///< an effect takes no format near the sound's
constexpr HRESULT CONVERT_E_PROTECTED = MakeHresult(0x8004E1F3);      ///< only who has a licence may read the source
constexpr HRESULT CONVERT_E_SEVERALFILES = MakeHresult(0x8004E1F4);   ///< failed, each for a reason of its own
constexpr HRESULT CONVERT_E_FOLDERGONE = MakeHresult(0x8004E1F5);     ///< that of the results, with its disk perhaps
constexpr HRESULT CONVERT_E_NOTHINGWANTED = MakeHresult(0x8004E1F6);  ///< by a template: neither sound nor pictures
constexpr HRESULT CONVERT_E_FATFULL = MakeHresult(0x8004E1F7);        ///< or the film longer than its files can be
constexpr HRESULT CONVERT_E_NOFORMAT = MakeHresult(0x8004E1F8);       ///< a script's plug-in isn't there any more
constexpr HRESULT CONVERT_E_READFORWARD = MakeHresult(0x8004E1F9);    ///< only, or not at all, at the source's place
constexpr HRESULT CONVERT_E_UNFINISHED = MakeHresult(0x8004E1FA);     ///< somebody is still writing the source
constexpr HRESULT CONVERT_E_INUSE = MakeHresult(0x8004E1FB);          ///< another program keeps the source to itself
constexpr HRESULT CONVERT_E_FILEMISSING = MakeHresult(0x8004E1FC);    ///< which the source needs: its name is told

/// Makes their texts known to the error handler, once for the process.
void Convert_AddErrorTexts();
/// The error handler's text in one line; empty where it has none.
std::string Convert_ErrorText(HRESULT error);
/// Why a source can't be opened, which the results of the kernel don't tell.
HRESULT Convert_OpenFailure(const std::string& source);
