#pragma once

/// Whether the libraries at hand have what every movie needs.
bool CanWriteMovies();
