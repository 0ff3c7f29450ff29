// Entries of the test harness that need no window. argv[0] is the command word; 0 for success.
#pragma once

// Works on the job in a capture folder, through the same transactions as the image manager.
int main_img_list(int argc, char **argv);
// Prints the message file argv[1].
int main_img_msg(int argc, char **argv);
// Rebuilds the list of the capture folder argv[1].
int main_list_recovery(int argc, char **argv);
