#pragma once

#include <string>

/// Protected files name a page where rights to play them are had. It opens in the web browser: each address once while
/// the program runs, and only where somebody could see it.
void ShowLicencePage(const std::string& address, const std::string& path);

/// The page's address with the file's name in it.
std::string LicencePageAddress(const std::string& address, const std::string& path);
