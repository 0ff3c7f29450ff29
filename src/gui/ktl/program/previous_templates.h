// Takes over the job templates, output formats and settings files of an older installation.
#pragma once

bool has_previous_templates();
// From the newest one that there is; templates and files that exist stay as they are. With `once` only until
// it has succeeded. False when something could not be copied.
bool copy_previous_templates(bool once);
