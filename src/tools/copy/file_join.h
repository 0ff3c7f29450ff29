// Joins files into one.
#pragma once

// The whole program file-join: 0 when the destination holds all of them, else 1, and it is as it was.
int main_file_join(int argc, char **argv);
