// lingo: finds the texts of the programs, lets a translator edit them and compiles the catalogues.
#include "lingo/commands.h"
#include "lingo/editor/editor.h"

int main(int argc, char **argv) {
    gtk_parse_args(&argc, &argv); // takes GTK's options out; only the editor opens the display
    return lingo_edit(std::vector<std::string>(argv + 1, argv + argc), lingo_run_editor);
}
