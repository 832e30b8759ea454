language neutral

bitmap 1, "pictures/strip.png", 8, scale 2 "pictures/strip@2.png"
bitmap 2, "pictures/mask.png", 1
icon 3, "pictures/icon16.png", "pictures/icon32.png"
cursor 4, "pictures/icon16.png", 3, 5, "pictures/icon32.png", 6, 10
