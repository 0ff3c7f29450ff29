// The word "settings" of the test harness: a settings bar and the list of all settings, for a scanner or for
// a file that describes one.
#pragma once

// In a started windowed program, whose log is "settings-tool.log" and whose main configuration is the one of
// "SETTING_CFG_FILE". Returns 0 when the window of the list is closed.
int main_settings(int argc, char **argv);
