// For functions that print to a stream.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <string>

// What `print` writes to the stream that it is given.
template <typename Print>
std::string printed(Print print) {
    char *text = nullptr;
    std::size_t size = 0;
    std::FILE *stream = open_memstream(&text, &size);
    print(stream);
    std::fclose(stream);
    std::string result(text, size);
    std::free(text);
    return result;
}
