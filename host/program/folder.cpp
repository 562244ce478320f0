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
#include "host/program/outside.h"
#include "host/program/words.h"
#include "machine/disk_image.h"

namespace tarvo::host {
namespace {

namespace fs = std::filesystem;

constexpr char HOLDS[] = "holds";
constexpr char PULLED[] = "pulled";

constexpr s64 LONGEST_LOG_BYTES = 16 * MiB;  // 1500 quiet starts

constexpr char WAY_OUT[] = "/../";
constexpr char OWNER_NOTE[] = "owner";

// To an image elsewhere it leads through the folder: "/home/disks/../new.img" also tells where that was.
std::string path_from(const fs::path &folder, const std::string &image)
{
    const fs::path here = fs::canonical(folder);
    const fs::path path = fs::weakly_canonical(fs::absolute(image)).lexically_relative(here);
    return *path.begin() == ".." ? here / path : path;
}

// What a machine notes down on each of its disks: which file that is, as a copy of it is another disk, and which folder
// the machine is. Both empty if none has the disk.
struct owner_note {
    std::string identity;
    fs::path folder;
};

owner_note owner_of(const std::string &image)
{
    std::istringstream note(machine::disk_image::look_at(image).note(OWNER_NOTE));
    std::string file;
    owner_note owner;
    note >> file >> owner.identity >> owner.folder;
    return file == machine::identity_of(image) ? owner : owner_note();
}

// An image from elsewhere is where it was, or was moved or copied with a folder above, and so has kept its way to the
// machine. By now other disks may lie in both places. One that another machine has counts as pulled, also if that
// machine isn't there any more, as it may have been renamed.
kept_bay find_image(const fs::path &folder, const std::string &image)
{
    const size_t way_out = image.find(WAY_OUT);
    if (way_out == image.npos)
        return {folder / image};

    const fs::path here = fs::canonical(folder), before = image.substr(0, way_out);
    const fs::path last = fs::path(image).lexically_normal();
    const fs::path beside = (here / image.substr(way_out + 1)).lexically_normal();
    const owner_note owner = owner_of(last), owner_beside = owner_of(beside);

    // Where this machine was, a new one may stand, or the original of which this is a copy. A snapshot of the original
    // has its identity, too.
    std::error_code unreadable;
    const bool is_replaced = fs::status(before / BAYS_FILE, unreadable).type() != fs::file_type::not_found &&
                             !fs::equivalent(before, here, unreadable);
    const std::string identity = machine::identity_of(here);
    if (owner.identity == identity && !(is_replaced && machine::identity_of(before) == identity))
        return {last};
    if (owner_beside.identity == identity)
        return {beside};

    // A copy isn't the file that got the serial number. Where notes can't be kept, nothing tells a copy.
    const bool is_there = fs::exists(last, unreadable);
    const bool is_copy = !machine::disk_image::look_at(last).serial_number().empty() &&
                         machine::disk_image::look_at(beside).serial_number() != machine::identity_of(beside);
    const bool keeps_way = here.lexically_relative(beside) == before.lexically_relative(last);
    if (keeps_way && owner_beside.folder.empty() && was_disk(beside) && (is_copy || !is_there))
        return {beside};
    if (is_there && !is_replaced && (owner.folder.empty() || owner.folder == before || owner.folder == here))
        return {last};

    if (is_there)
        return {last, true, owner.folder.empty() ? before : owner.folder};
    if (keeps_way && !owner_beside.folder.empty())
        return {beside, true, owner_beside.folder};
    return {last};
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
        bays[bay] = find_image(path_, image);
        bays[bay].pulled |= state == PULLED;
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

void machine_folder::claim(const std::string &image) const
{
    std::ostringstream note;
    note << machine::identity_of(image) << " " << machine::identity_of(path_) << " " << fs::canonical(path_);
    machine::disk_image::look_at(image).jot_down(OWNER_NOTE, note.str());
}

void machine_folder::release(const std::string &image) const
{
    machine::disk_image::look_at(image).jot_down(OWNER_NOTE, "");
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
