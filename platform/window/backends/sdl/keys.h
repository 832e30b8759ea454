#pragma once

// Internal to the SDL backend.

struct SDL_Keysym;

struct TranslatedKey {
    int key = 0;  ///< 0: none that the program knows
    bool isExtended = false;
};
TranslatedKey TranslateKey(const SDL_Keysym& keysym);
