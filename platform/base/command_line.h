#pragma once

#include <string>
#include <string_view>
#include <vector>

// Internal to the layer: how a command line falls into arguments.

/// Takes the first argument off `text`. Quotes keep white space and go; a doubled one inside them is a quote.
std::string TakeArgument(std::string_view& text);
std::vector<std::string> SplitCommandLine(std::string_view text);
