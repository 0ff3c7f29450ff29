// Run by the build: generates the script of a shipped job template.

#include "base/files/path.h"
#include "common/ktl_env.h"
#include "job/job_definition.h"

#include <cstdio>

int main(int argc, char **argv) {
    if (argc != 3) {
        std::fprintf(stderr, "usage: make-job-template SCRIPTS-FOLDER TEMPLATE-FOLDER\n");
        return 2;
    }
    // Nothing of the builder's home may find its way into the template.
    ktl_env_t env;
    env.path_scripte = argv[1];
    KTL_ENV = &env;
    return job_definition_generate(argv[2]);
}
