#include "host/program/folder.h"

#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <unistd.h>

#include "host/program/terminal.h"
#include "host/program/words.h"

namespace tarvo::host {

machine_folder::machine_folder(std::string path) : path_(std::move(path))
{
    std::error_code error;
    std::filesystem::create_directories(path_, error);
    if (error)
        throw user_error(path_ + ": " + error.message());

    lock_ = open(path_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (lock_ >= 0 && flock(lock_, LOCK_EX | LOCK_NB) == 0)
        return;
    const std::string reason = errno == EWOULDBLOCK ? "in use by another tarvo" : strerror(errno);
    close(lock_);
    throw user_error(path_ + ": " + reason);
}

machine_folder::~machine_folder()
{
    if (log_)
        fclose(log_);
    close(lock_);
}

std::string machine_folder::file(const std::string &name) const
{
    return std::filesystem::path(path_) / name;
}

void machine_folder::divert_log_from_terminal()
{
    if (!isatty(STDERR_FILENO))
        return;
    const std::string name = file("kernel.log");
    log_ = fopen(name.c_str(), "ae");
    if (!log_)
        throw user_error(name + ": " + strerror(errno));
    setlinebuf(log_);
    fprintf(stderr, "The kernel log goes to %s.\n", name.c_str());
}

void machine_folder::log(std::string_view line, bool alarming) const
{
    if (log_)
        fprintf(log_, "%.*s\n", int(line.size()), line.data());
    if (!log_ || alarming)
        print_log_line(line);
}

}  // namespace tarvo::host
