#pragma once

#include <string>

/// Films for the web lie there in several sizes, with a small movie that names them. For such a movie the largest film
/// that lies beside it, and else the movie itself.
std::string FollowReference(const std::string& path);

/// The name of another file that a movie needs, and which doesn't lie beside it: one that has its pictures or sound, or
/// the film that it leads to. Empty where it needs none.
std::string MissingFileOf(const std::string& path);
