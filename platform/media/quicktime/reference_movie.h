#pragma once

#include <string>

/// Films for the web lie there in several sizes, with a small movie that names them. For such a movie the largest film
/// that lies beside it, and else the movie itself.
std::string FollowReference(const std::string& path);
