#include "common/image_viewer.h"

#include "base/files/path.h"
#include "base/process/tvk_execute.h"
#include "common/ktl_env.h"
#include "common/ktl_home.h"

bool ktl::open_in_image_viewer(cstr command, cstr file) {
    const std::vector<std::string> words = command_for_file(command, file);
    return !words.empty()
           && (tvk_execute(words) == 0
               || tvk_execute({gen_path({KTL_ENV->path_bin, "ktl-view"}), file.str(), "-home", ktl_get_home(),
                               "-cfg", ktl_get_cfg_path()})
                      == 0);
}
