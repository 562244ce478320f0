#include "host/program/folder.h"

#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <sstream>
#include <sys/file.h>
#include <unistd.h>

#include "firmware/base/limits.h"
#include "host/program/terminal.h"
#include "host/program/words.h"

namespace tarvo::host {
namespace {

namespace fs = std::filesystem;

constexpr char HOLDS[] = "holds";
constexpr char PULLED[] = "pulled";

std::string path_from(const fs::path &folder, const std::string &image)
{
    const fs::path found = fs::weakly_canonical(image), inside = found.lexically_relative(fs::canonical(folder));
    return inside.empty() || *inside.begin() == ".." ? found : inside;
}

}  // namespace

machine_folder::machine_folder(std::string path) : path_(std::move(path))
{
    std::error_code error;
    fs::create_directories(path_, error);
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
    return fs::path(path_) / name;
}

kept_bays machine_folder::load_bays() const
{
    kept_bays bays;
    std::ifstream lines(file(BAYS_FILE));
    while ((lines >> std::ws).peek() != EOF) {
        unsigned bay;
        std::string state, image;
        if (!(lines >> bay >> state >> std::quoted(image)) || bay >= MAX_DRIVES || (state != HOLDS && state != PULLED))
            throw user_error(file(BAYS_FILE) + " is damaged after " + std::to_string(bays.size()) +
                             " bays: mend it, or remove it and put the disks back into their bays");
        bays[bay] = {file(image), state == PULLED};
    }
    return bays;
}

void machine_folder::save_bays(const kept_bays &bays) const
{
    std::ostringstream lines;
    for (const auto &[bay, kept] : bays)
        lines << bay << " " << (kept.pulled ? PULLED : HOLDS) << " " << std::quoted(path_from(path_, kept.image))
              << "\n";
    const std::string text = lines.str(), name = file(BAYS_FILE), fresh = name + ".new";

    const int written = open(fresh.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644);
    errno = written < 0 ? errno : ENOSPC;  // a short write sets none
    const bool whole =
        written >= 0 && write(written, text.data(), text.size()) == ssize_t(text.size()) && fsync(written) == 0;
    const int reason = errno;
    close(written);
    if (!whole)
        throw user_error(fresh + ": " + strerror(reason));
    if (rename(fresh.c_str(), name.c_str()) != 0 || fsync(lock_) != 0)
        throw user_error(name + ": " + strerror(errno));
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
