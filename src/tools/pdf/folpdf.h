// Joins page images into one PDF file.
#pragma once

// The whole program: 0 when every page is in the output, and it is signed when that was asked for; else 1,
// and nothing new stands under the output's name.
int main_folpdf(int argc, char **argv);
