#include "img-list/img_list_main.h"

#include "base/core/numbers.h"
#include "base/core/tvk_time.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "img-list/img_store.h"
#include "img-name/img_msg.h"

namespace {

constexpr const char *usage = "usage: %s CAPTURE_FOLDER option...\n"
                              "  --create              make the folder and its list\n"
                              "  --append FILE         store a copy of an image as the last page\n"
                              "  --insert PLACE FILE   before a page\n"
                              "  --replace PLACE FILE  instead of a page\n"
                              "  --delete PLACE\n"
                              "  --move PLACE TO\n"
                              "  --time COUNT FILE     append it that often and print the time\n"
                              "  --head                print the head\n"
                              "  --list                print the entries\n";

bool store_copy(img_store &store, int mode, int place, const char *file) {
    const img_page_data_t page = {{.file = file, .action = IMG_ACTION_COPY}};
    return store.add(mode, place, {&page, 1}, img_store::origin::scan) > 0;
}

bool print_head(const img_store &store) {
    const img_list_head_t &head = store.head();
    std::printf("job >%s< version %d flags 0x%x pages %d next_id %d\ncounters", head.job.str().c_str(),
                head.version, head.flags, store.count(), head.next_id);
    for (int counter : head.counters)
        std::printf(" %d", counter);
    std::printf("\n");
    return true;
}

bool print_entries(const img_store &store) {
    for (int place = 1; place <= store.count(); place++)
        std::printf("%s\n", img_list_describe(place, store.entry(place)).c_str());
    return true;
}

bool time_appending(img_store &store, int count, const char *file) {
    tvk_time_t time;
    for (int i = 0; i < count; i++)
        if (!store_copy(store, IMG_MODE_APPEND, 0, file))
            return false;
    std::printf("%d pages in %.1f ms\n", count, time.runtime_msec());
    return true;
}

int number(const char *word) {
    return ktl::parse_int<int>(word).value_or(0);
}

struct option {
    std::string_view word;
    int values;
    bool (*run)(img_store &store, char **value);
};
constexpr option options[] = {
    {"--create", 0, [](img_store &, char **) { return true; }},
    {"--append", 1, [](img_store &job, char **v) { return store_copy(job, IMG_MODE_APPEND, 0, v[0]); }},
    {"--insert", 2,
     [](img_store &job, char **v) { return store_copy(job, IMG_MODE_INSERT, number(v[0]), v[1]); }},
    {"--replace", 2,
     [](img_store &job, char **v) { return store_copy(job, IMG_MODE_REPLACE, number(v[0]), v[1]); }},
    {"--delete", 1, [](img_store &job, char **v) { return job.remove(number(v[0])); }},
    {"--move", 2,
     [](img_store &job, char **v) {
         return job.has(number(v[1])) && job.remove(number(v[0])) && job.insert_deleted(number(v[1]));
     }},
    {"--time", 2, [](img_store &job, char **v) { return time_appending(job, number(v[0]), v[1]); }},
    {"--head", 0, [](img_store &job, char **) { return print_head(job); }},
    {"--list", 0, [](img_store &job, char **) { return print_entries(job); }}};

int fail(const char *entry, const char *what) {
    std::printf("%s: ERROR >%s<\n", entry, what);
    return 1;
}

} // namespace

int main_img_list(int argc, char **argv) {
    if (argc < 3) {
        std::printf(usage, argc > 0 ? argv[0] : "img-list");
        return 1;
    }
    if (std::string_view(argv[2]) == "--create" && cre_dir(nullptr, argv[1]) != 0)
        return fail(__func__, argv[1]);
    std::unique_ptr<img_store> store = img_store::open(argv[1]);
    if (!store)
        return fail(__func__, argv[1]);
    for (int i = 2; i < argc; i++) {
        const option *known = std::ranges::find(options, argv[i], &option::word);
        if (known == std::end(options) || i + known->values >= argc || !known->run(*store, argv + i + 1))
            return fail(__func__, argv[i]);
        i += known->values;
    }
    return 0;
}

int main_img_msg(int argc, char **argv) {
    const char *file = argc > 1 ? argv[1] : "";
    if (check_file_exist_read(file) != 0)
        return fail(__func__, file);
    std::printf("IMG_MSG Print Start:\n%sIMG_MSG Print Ende:\n",
                img_msg_read_history(file).value_or("").c_str());
    return 0;
}

int main_list_recovery(int argc, char **argv) {
    const char *capture = argc > 1 ? argv[1] : "";
    if (check_file_exist_read(capture) != 0)
        return fail(__func__, capture);
    const std::unique_ptr<tvk_lock_t> lock = img_list_lock(capture);
    return lock->error == LOCK_ERR_LOCKED || img_list_recover(capture) != 0 ? fail(__func__, capture) : 0;
}
