language neutral

bitmap 2, "pictures/about.svg#bulb", 8, over 0xD6DBE2
bitmap 106, "pictures/about.svg#module", 8
bitmap 380, "pictures/explorer_icons.svg", 8, over 0xFFFFFF
