#include "host/program/folder.h"

#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <sstream>
#include <sys/file.h>
#include <unistd.h>
#include <utility>

#include "firmware/base/limits.h"
#include "host/program/words.h"

namespace tarvo::host {
namespace {

namespace fs = std::filesystem;

constexpr char HOLDS[] = "holds";
constexpr char PULLED[] = "pulled";

constexpr s64 LONGEST_LOG_BYTES = 16 * MiB;  // 1500 quiet starts

constexpr char WAY_OUT[] = "/../";

// To an image elsewhere it leads through the folder: "/home/disks/../new.img" also tells where that was.
std::string path_from(const fs::path &folder, const std::string &image)
{
    const fs::path here = fs::canonical(folder);
    const fs::path path = fs::weakly_canonical(fs::absolute(image)).lexically_relative(here);
    return *path.begin() == ".." ? here / path : path;
}

// Where another machine stands that has had this image, so that `folder` must be a copy of it. Empty if there is none:
// a folder that was moved has left nothing behind. Whatever that machine has now, it may be a new one in the place of
// ours, or the original, which would lose the disk's data. So a person decides.
std::string original_of(const fs::path &folder, const std::string &image)
{
    const size_t way_out = image.find(WAY_OUT);
    const fs::path original = image.substr(0, way_out);
    std::error_code unreadable;
    const bool stands = way_out != image.npos &&
                        fs::status(original / BAYS_FILE, unreadable).type() != fs::file_type::not_found &&
                        !fs::equivalent(original, folder, unreadable);
    return stands ? original : "";
}

// An image from elsewhere is where it was, unless a folder above was moved and took it along. That leaves the way from
// the image to the machine as it was. A machine that was moved alone may have come to lie beside another one's image.
fs::path place_of(const fs::path &folder, const std::string &image)
{
    const fs::path last = folder / fs::path(image).lexically_normal();
    const size_t way_out = image.find(WAY_OUT);
    std::error_code unreadable;
    if (way_out == image.npos || fs::exists(last, unreadable))
        return last;

    const fs::path here = fs::canonical(folder), before = image.substr(0, way_out);
    const fs::path moved = (here / image.substr(way_out + 1)).lexically_normal();
    const bool same_way = here.lexically_relative(moved) == before.lexically_relative(last);
    return same_way && fs::exists(moved, unreadable) ? moved : last;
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

std::string machine_folder::own_image(unsigned bay) const
{
    return file(std::to_string(bay) + ".img");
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
        bays[bay] = {place_of(path_, image), state == PULLED};
        if (const std::string original = original_of(path_, image); !original.empty()) {
            const std::string path = fs::path(image).lexically_normal();
            fprintf(stderr,
                    "%s, of %s, stays with the machine in %s, of which this seems to be a copy. If not, "
                    "'plug %u \"%s\"'.\n",
                    path.c_str(), drive_name(bay).c_str(), original.c_str(), bay, path.c_str());
            bays[bay] = {own_image(bay), true};
        }
    }
    try {
        save_bays(bays);  // it may have been moved or copied since the last time
    } catch (const user_error &problem) {
        fprintf(stderr, "%s\n", problem.what());  // where no room is left, the disks can still be read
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
    std::ostringstream last;
    last << std::ifstream(name).rdbuf();
    if (last.str() == text)
        return;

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

void machine_folder::open_log()
{
    const std::string name = file("kernel.log");
    log_ = fopen(name.c_str(), "ae");
    if (!log_)
        throw user_error(name + ": " + strerror(errno));
    setlinebuf(log_);
}

void machine_folder::log(std::string_view line)
{
    if (ftell(log_) > LONGEST_LOG_BYTES) {
        const std::string name = file("kernel.log");
        rename(name.c_str(), (name + ".old").c_str());
        if (FILE *next = fopen(name.c_str(), "ae")) {
            setlinebuf(next);
            fclose(std::exchange(log_, next));
        }
    }
    fprintf(log_, "%.*s\n", int(line.size()), line.data());
}

}  // namespace tarvo::host
