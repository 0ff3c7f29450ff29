// The permissions of files that are not for everybody: a job's list, copies, working files.
#pragma once

namespace ktl {

// 0600, or 0660 where the umask lets the group write, which is how accounts say that they share their work.
// Not for secrets.
unsigned own_file_mode();

} // namespace ktl
