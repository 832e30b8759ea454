#pragma once

#include <string>

/// What users send along when they report a fault: system, processor, display and memory. `debug` adds numbers that
/// only we understand.
std::string SystemInformationText(const char* extra, bool debug);
