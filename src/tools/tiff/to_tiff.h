// Converters of other image files to TIFF. Each is a small program with its own command line; 0 is success.
#pragma once

int main_ppm2tiff(int argc, char **argv); // binary PNM; 2 for a file that is none
int main_png2tiff(int argc, char **argv);
int main_jpeg2tiff(int argc, char **argv); // input, output and, if wanted, an XMP file
int main_bmp2tiff(int argc, char **argv);
