// Entries of the test harness that show a window until it is closed. argv[0] is the command word. They need
// GTK and the environment started.
#pragma once

// An image manager on the job whose job file argv[1] names. 0; 1 when that cannot be opened.
int main_img_mng(int argc, char **argv);
// The image manager's line alone. 0.
int main_img_status(int argc, char **argv);
