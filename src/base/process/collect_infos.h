// Collects tagged blocks from source files into one file, with line markers that point back to them.
#pragma once

// The command-line tool; argv[0] is its command word.
int main_collect_infos(int argc, char **argv);
