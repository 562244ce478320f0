// Where the module is.
#pragma once
#include <filesystem>

namespace tarvo::host {

// It lies beside the program.
inline std::string module_path()
{
    return std::filesystem::read_symlink("/proc/self/exe").replace_filename("tarvo.so");
}

}  // namespace tarvo::host
