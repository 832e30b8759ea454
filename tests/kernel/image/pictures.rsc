language neutral

data 32, 1, "pictures/small.png"
data "BINARY", 2, "pictures/small.png"
data 31, 11, "pictures/grey.jpg"
data "BINARY", 12, "pictures/grey.jpg"
data 31, 13, "pictures/cmyk.jpg"
