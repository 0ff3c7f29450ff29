#include "tools/readers/jpeg_header.h"

#include "base/core/report.h"

#include <algorithm>
#include <csetjmp>
#include <cstdlib>

namespace {

struct jpeg_errors {
    jpeg_error_mgr manager; // first, so that the library's pointer to it leads here
    std::jmp_buf give_up;
    const char *caller;
};

void error_exit(j_common_ptr decoder) {
    auto *errors = reinterpret_cast<jpeg_errors *>(decoder->err);
    ktl::report("%s: ERROR %d error_exit\n", errors->caller, errors->manager.msg_code);
    std::longjmp(errors->give_up, 1);
}

} // namespace

// The library jumps out of here: nothing in this function may need a destructor.
bool read_jpeg_header(std::FILE *in, const char *caller, jpeg_header_t &header) {
    jpeg_decompress_struct decoder;
    jpeg_errors errors;
    decoder.err = jpeg_std_error(&errors.manager);
    errors.manager.error_exit = error_exit;
    errors.caller = caller;
    if (setjmp(errors.give_up)) {
        ktl::report("%s: ERROR 1:0 jpeg_read_header\n", caller);
        jpeg_destroy_decompress(&decoder);
        return false;
    }
    jpeg_create_decompress(&decoder);
    jpeg_stdio_src(&decoder, in);
    jpeg_save_markers(&decoder, JPEG_APP0 + 2, 0xffff);
    jpeg_read_header(&decoder, TRUE);
    JOCTET *profile = nullptr;
    unsigned profile_size = 0;
    jpeg_read_icc_profile(&decoder, &profile, &profile_size);
    header = {.width = decoder.image_width,
              .height = decoder.image_height,
              .coded = decoder.jpeg_color_space,
              .decoded = decoder.out_color_space,
              .horizontal = decoder.comp_info[0].h_samp_factor,
              .vertical = decoder.comp_info[0].v_samp_factor,
              .others_are_1x1 = std::all_of(decoder.comp_info + 1, decoder.comp_info + decoder.num_components,
                                            [](const jpeg_component_info &other) {
                                                return other.h_samp_factor * other.v_samp_factor == 1;
                                            }),
              .is_arithmetic = decoder.arith_code != 0,
              .density_unit = decoder.saw_JFIF_marker ? decoder.density_unit : 0,
              .x_density = decoder.X_density,
              .y_density = decoder.Y_density,
              .icc_profile = {reinterpret_cast<char *>(profile), profile_size}};
    std::free(profile);
    jpeg_destroy_decompress(&decoder);
    return true;
}
