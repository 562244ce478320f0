// A folder for a test's files, removed with them.
#pragma once
#include <cstdlib>
#include <filesystem>
#include <stdexcept>

namespace tarvo::test {

class scratch_folder {
public:
    scratch_folder() : path_(std::filesystem::temp_directory_path() / "tarvo-test-XXXXXX")
    {
        if (!mkdtemp(path_.data()))
            throw std::runtime_error("can't make " + path_);
    }
    ~scratch_folder() { std::filesystem::remove_all(path_); }
    scratch_folder(const scratch_folder &) = delete;

    const std::string &path() const { return path_; }
    std::string operator/(const std::string &name) const { return path_ + "/" + name; }

private:
    std::string path_;
};

}  // namespace tarvo::test
