#pragma once

#include "kernel/fxchain/plugin_list.h"
#include "kernel/runtime/lang.h"

// Finding the effects that are installed. Steps work on a list and answer NULL.

extern "C" {
void* QvPlugIn_InitRemovedFlags(tQVPLUGIN_LIST_NODE* list);
void* QvPlugIn_UpdateIgnoreFlags(tQVPLUGIN_LIST_NODE* list);
void* QvPlugIn_UpdateDXiFlags(tQVPLUGIN_LIST_NODE* list);
/// Makes an effect of each kind that could have the track interface. With `persist` the registry says which one was
/// being made, in case that ends the process.
void* QvPlugIn_UpdateTrackFlags(tQVPLUGIN_LIST_NODE* list, BOOL persist);
void* QvPlugIn_DontQueryFirstUntested(tQVPLUGIN_LIST_NODE* list);

void* QvPlugIn_MiniProg_Create(HQVLANG lang, LONG id);  ///< -1: the usual window
void* QvPlugIn_MiniProg_UpdateMiniProgress(LPCSTR text);
void* QvPlugIn_MiniProg_Destroy();

/// The scanning process begins here.
LONG QvPlugIn_Grovel(HWND window, HINSTANCE module, LPSTR commandLine, int show);
}

/// The classes that a filter of the system has, which is no effect; 0 for others.
DWORD IgnoredClasses(REFCLSID clsid);
tQVPLUGIN_LIST_NODE* NewPlugInNode(REFCLSID clsid, LPCSTR name, DWORD flags, tQVPLUGIN_LIST_NODE* next);
/// Adds what is registered and isn't in the list. What is there no more keeps its removal mark.
tQVPLUGIN_LIST_NODE* DiscoverPlugIns(tQVPLUGIN_LIST_NODE* list);
HWND ScanWindow();
