#include "host/program/folder.h"

#include <algorithm>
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
#include "machine/disk_image.h"

namespace tarvo::host {
namespace {

namespace fs = std::filesystem;

constexpr char HOLDS[] = "holds";
constexpr char PULLED[] = "pulled";

constexpr s64 LONGEST_LOG_BYTES = 16 * MiB;  // 1500 quiet starts

constexpr char OWNER_NOTE[] = "owner";

// Moved or copied, the folder's contents are another machine, and find here which they were at the last start.
constexpr char IDENTITY_FILE[] = "identity";

std::set<std::string> images_in(const fs::path &folder)
{
    std::set<std::string> images;
    std::error_code unreadable;
    for (const fs::path &file : fs::directory_iterator(folder, unreadable))
        if (file.extension() == ".img")
            images.insert(file);
    return images;
}

// Whether the machine in this folder has an image there, or one elsewhere in its bays.
bool has_image(const fs::path &folder, const std::string &image)
{
    std::set<std::string> images = images_in(folder);
    std::ifstream lines(folder / BAYS_FILE);
    std::string bay, state, path;
    while (lines >> bay >> state >> std::quoted(path))
        images.insert(folder / path);
    std::error_code missing;
    return std::ranges::any_of(images, [&](const fs::path &it) { return fs::equivalent(it, image, missing); });
}

}  // namespace

machine_folder::machine_folder(std::string path) : path_(std::move(path))
{
    std::error_code error;
    fs::create_directories(path_, error);
    if (error)
        throw user_error(path_ + ": " + error.message());

    lock_ = open(path_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (lock_ >= 0 && flock(lock_, LOCK_EX | LOCK_NB) == 0) {
        identity_ = machine::identity_of(path_);
        std::ifstream(file(IDENTITY_FILE)) >> last_identity_;
        return;
    }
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
        bays[bay] = {image.starts_with('/') ? fs::path(image).lexically_normal()  // earlier: "/home/disks/../new.img"
                                            : fs::path(file(image)),
                     state == PULLED};
    }
    return bays;
}

void machine_folder::save_bays(const kept_bays &bays) const
{
    std::ostringstream lines;
    for (const auto &[bay, kept] : bays) {
        const std::string inside = fs::path(kept.image).lexically_relative(path_);
        const bool is_elsewhere = inside.empty() || inside.starts_with("../");
        lines << bay << " " << (kept.pulled ? PULLED : HOLDS) << " " << std::quoted(is_elsewhere ? kept.image : inside)
              << "\n";
    }
    const std::string text = lines.str(), name = file(BAYS_FILE), fresh = name + ".new";
    std::ostringstream last;
    last << std::ifstream(name).rdbuf();
    if (fs::exists(name) && last.str() == text)  // an empty one is kept, too: a backup needs it when it is put back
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

std::string machine_folder::take_in(const std::string &image, unsigned bay) const
{
    const std::set<std::string> ours = images();
    if (ours.contains(image))
        return image;
    std::error_code error;
    for (const std::string &there : ours)
        if (fs::equivalent(there, image, error))
            return there;

    const fs::path target = fs::canonical(image);
    const std::string name = std::to_string(bay) + "-" + target.stem().string();
    std::string link = file(name + ".img");
    fs::create_hard_link(target, link, error);
    for (unsigned number = 2; error == std::errc::file_exists; number++) {
        link = file(name + "-" + std::to_string(number) + ".img");
        fs::create_hard_link(target, link, error);
    }

    if (error) {
        // It was opened as a disk, and so has a serial number wherever one can be noted down.
        if (machine::disk_image::look_at(target).serial_number().empty())
            throw user_error(target.string() + " lies where nothing can tell whose disk it is: copy it into " + path_ +
                             " first");
        return target;
    }
    if (fsync(lock_) != 0)
        throw user_error(path_ + ": " + strerror(errno));
    return link;
}

// In doubt it stays with the machine that is noted on it: that may have been moved, or be out of reach.
std::string machine_folder::other_owner(const std::string &image) const
{
    std::istringstream note(machine::disk_image::look_at(image).note(OWNER_NOTE));
    std::string file, machine, outside;
    fs::path place;
    note >> file >> machine >> place >> outside;
    std::error_code error;
    const bool was_restored = fs::equivalent(place, path_, error);
    if (machine.empty() || machine == identity_ || was_restored)
        return "";
    if (has_image(place, image))
        return place;

    // This folder was that machine until it was moved. The images in one that is new were put there by somebody.
    const bool was_this_one = last_identity_.empty() || machine == last_identity_;
    const bool nobody_else_has_it =
        outside.empty() && images().contains(image) && fs::hard_link_count(image, error) == 1;
    return was_this_one || nobody_else_has_it ? "" : place;
}

void machine_folder::claim(const std::string &image) const
{
    std::ostringstream note;  // earlier versions ask for the file's identity, too
    note << machine::identity_of(image) << " " << identity_ << " " << fs::canonical(path_)
         << (images().contains(image) ? "" : " outside");
    machine::disk_image::look_at(image).jot_down(OWNER_NOTE, note.str());
}

// The file is made anew, as a copy of the folder may share it.
void machine_folder::keep_identity() const
{
    if (last_identity_ == identity_)
        return;
    const std::string name = file(IDENTITY_FILE);
    unlink(name.c_str());
    std::ofstream(name) << identity_ << "\n";
}

std::set<std::string> machine_folder::images() const
{
    return images_in(path_);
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
