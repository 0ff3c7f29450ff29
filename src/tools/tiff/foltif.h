// Joins page images into one multi-page TIFF file.
#pragma once

// The whole program; the exit status. It keeps nothing from one call to the next. The output takes its place
// only when every page is in it.
int main_foltif(int argc, char **argv);
