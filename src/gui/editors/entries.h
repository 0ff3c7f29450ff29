// The editors, and a tool that tries a GUI script, each as the whole of a program. They start GTK and read
// the environment unless that has happened, and give the program's exit status.
#pragma once

// [PROTOTYPES] [SCRIPT]
int main_script_edit(int argc, char **argv);
// [SIGNAL-FILE]
int main_signal_edit(int argc, char **argv);
int main_hotkey_edit(int argc, char **argv);

// Shows a script with a scanner's settings, or writes it out in its canonical form; see "-help".
int ktl_script_main(int argc, char **argv);
