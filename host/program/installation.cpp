#include "host/program/installation.h"

#include <array>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <linux/fiemap.h>
#include <linux/fs.h>
#include <linux/magic.h>
#include <span>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <syslog.h>

#include "firmware/base/limits.h"
#include "host/console.h"
#include "host/management.h"
#include "host/module_path.h"
#include "host/program/terminal.h"
#include "host/program/wording.h"
#include "host/program/words.h"

namespace tarvo::host {
namespace {

namespace fs = std::filesystem;

constexpr unsigned FIRST_DISKS = 4;
constexpr u64 USUAL_IMAGE_BYTES = 1 * GiB;
constexpr u64 SMALLEST_IMAGE_BYTES = u64{METADATA_BLOCKS} * BLOCK_BYTES + 1 * MiB;

void check_image_size(const std::string &what, u64 bytes)
{
    if (bytes < SMALLEST_IMAGE_BYTES)
        throw user_error(what + " is too small: a disk needs at least " + std::to_string(SMALLEST_IMAGE_BYTES / MiB) +
                         " MiB, of which the controller keeps " + std::to_string(METADATA_BLOCKS * BLOCK_BYTES / MiB));
}

// btrfs writes nothing in place, and frees the blocks of an extent only when the last of them has been replaced. So an
// image that is written from end to end takes up to one extent more meanwhile.
constexpr s64 LONGEST_BTRFS_EXTENT = 256 * MiB;

bool lies_on_btrfs(int image)
{
    struct statfs file_system;
    return fstatfs(image, &file_system) == 0 && file_system.f_type == BTRFS_SUPER_MAGIC;
}

// For a file system that doesn't tell where a file has room. One that doesn't tell of holes either, such as an old
// network's, says how much there is in all.
s64 written_bytes(int image, off_t first, off_t end)
{
    struct stat file;
    s64 written = 0;
    for (off_t at = first; (at = lseek(image, at, SEEK_DATA)) >= 0 && at < end;) {
        const off_t hole = std::min(lseek(image, at, SEEK_HOLE), end);
        written += hole - at;
        at = hole;
    }
    return fstat(image, &file) == 0 ? std::min<s64>(file.st_blocks * S_BLKSIZE, written) : written;
}

// For how much of this part the file has room of its own. What it has in common with a copy, as `cp` and snapshots
// leave it on some file systems, needs new room when it is written.
s64 own_bytes(int image, u64 first, u64 end)
{
    alignas(fiemap) u8 buffer[4 * KiB];
    fiemap &map = reinterpret_cast<fiemap &>(buffer);
    constexpr u32 EXTENTS = (sizeof(buffer) - sizeof(map)) / sizeof(fiemap_extent);
    s64 own = 0;
    for (u64 at = first; at < end;) {
        map = {.fm_start = at, .fm_length = end - at, .fm_extent_count = EXTENTS};
        if (ioctl(image, FS_IOC_FIEMAP, &map) != 0)
            return written_bytes(image, first, end);
        if (map.fm_mapped_extents == 0)
            break;
        for (const fiemap_extent &extent : std::span(map.fm_extents, map.fm_mapped_extents)) {
            const u64 from = std::max<u64>(at, extent.fe_logical);
            at = std::min<u64>(extent.fe_logical + extent.fe_length, end);
            own += extent.fe_flags & FIEMAP_EXTENT_SHARED ? 0 : at - from;
        }
    }
    return own;
}

// What volumes that reach so far may write, as bytes from and to: their data, and the controller's own area at the end.
std::array<std::pair<u64, u64>, 2> parts_in_use(const machine::disk_image &image, u64 reach_blocks)
{
    const u64 metadata = image.blocks() - METADATA_BLOCKS;
    return {
        {{0, std::min(reach_blocks, metadata) * BLOCK_BYTES}, {metadata * BLOCK_BYTES, image.blocks() * BLOCK_BYTES}}};
}

// The room that the image takes yet when every block of these parts is written.
s64 growth_of(const machine::disk_image &image, u64 reach_blocks)
{
    s64 growth = 0, own = 0;
    for (const auto &[first, end] : parts_in_use(image, reach_blocks)) {
        const s64 there = own_bytes(image.descriptor(), first, end);
        own += there;
        growth += end - first - there;
    }
    return growth + (lies_on_btrfs(image.descriptor()) ? std::min(own, LONGEST_BTRFS_EXTENT) : 0);
}

bool is_same_file(const std::string &a, const std::string &b)
{
    std::error_code missing;
    return a == b || fs::equivalent(a, b, missing);
}

constexpr char SIZE_IGNORED[] = "--size is for new images, and none is made: the disks are as large as they were.\n";

}  // namespace

installation::installation(const installation_options &options)
    : folder_(options.folder), bays_(machine::bays_of(options.board)), last_paths_(bays_.size())
{
    insert_first_disks(options);

    machine::server_options server{.kind = options.board, .nvram_folder = folder_.path()};
    if (options.fit_cache_module || machine::module_storage::exists_in(folder_.path()))
        server.cache_module = machine::cache_module_options{};
    try {
        server_.emplace(server);
    } catch (const std::system_error &unusable_file) {
        throw user_error(unusable_file.what());
    }
    if (options.board == machine::board::lone_ahci6 && server_->module() && server_->module()->backup().armed())
        throw user_error("the cache module holds writes that this board would lose: start once with another board");
    for (unsigned bay = 0; bay < bays_.size(); bay++) {
        if (bays_[bay])
            server_->plug(bay, *bays_[bay]);
    }

    folder_.open_log();
    route_kernel_log([this](int level, std::string_view line) {
        const bool lockup = announces_lockup(line);
        folder_.log(line);
        if (lockup || level <= LOG_CRIT)
            print_above_line(line);
        if (lockup)
            locked_up_ = true;
    });
    server_->power_on();
    kernel_start();
}

installation::~installation()
{
    server_->lose_power();
    kernel_crash();
    set_log_sink(nullptr);
}

void installation::insert_first_disks(const installation_options &options)
{
    if (options.disks.size() > bays_.size())
        throw user_error("this board takes at most " + std::to_string(bays_.size()) + " disks");
    for (unsigned bay = 0; bay < options.disks.size(); bay++)
        insert(bay, options.disks[bay]);
    if (options.disks.empty())
        insert_disks_of_folder(options.new_image_bytes);
    else if (options.new_image_bytes)
        fputs(SIZE_IGNORED, stderr);
}

void installation::insert_disks_of_folder(std::optional<u64> new_image_bytes)
{
    kept_bays_ = folder_.load_bays();
    if (!make_first_images(new_image_bytes.value_or(USUAL_IMAGE_BYTES)) && new_image_bytes)
        fputs(SIZE_IGNORED, stderr);

    unsigned bays_in_use = FIRST_DISKS;
    for (unsigned bay = bays_in_use; bay < MAX_DRIVES; bay++)
        if (fs::exists(folder_.own_image(bay)))
            bays_in_use = bay + 1;

    // What was plugged in by name goes first: it may be the folder's own image for another bay. What was pulled goes
    // last: it may be in another bay by now, and then nobody should be told that it isn't in use.
    for (const auto &[bay, kept] : *kept_bays_)
        if (!kept.pulled)
            insert_if_there(bay, kept);
    for (unsigned bay = 0; bay < bays_in_use; bay++)
        if (!kept_bays_->contains(bay))
            insert_if_there(bay, {folder_.own_image(bay)});
    for (const auto &[bay, kept] : *kept_bays_)
        if (kept.pulled)
            insert_if_there(bay, kept);

    // Earlier versions left an image where it was, and so did this one if the folder was on another file system.
    for (unsigned bay = 0; bay < bays_.size(); bay++) {
        try {
            if (bays_[bay])
                keep_bay(bay, false);
        } catch (const user_error &problem) {
            fprintf(stderr, "%s\n", problem.what());  // where no room is left, the disks can still be read
        }
    }
    folder_.keep_identity();
}

// Only for a folder without any disk. A blank image in the place of one that has gone missing would be taken for a
// replacement, and rebuilt onto.
bool installation::make_first_images(u64 image_bytes)
{
    check_image_size("the size", image_bytes);

    // The first image gets its name last. A program that is killed before that leaves it as `unfinished`, and the next
    // one goes on, unless a machine has been put there since.
    const std::string first = folder_.own_image(0), unfinished = folder_.file("unfinished");
    const bool goes_on = fs::exists(unfinished) && !fs::exists(first);
    bool has_disks = false;
    for (unsigned bay = 0; bay < MAX_DRIVES; bay++)
        has_disks |= (!goes_on && fs::exists(folder_.own_image(bay))) ||
                     (kept_bays_->contains(bay) && !kept_bays_->at(bay).pulled);
    if (has_disks) {
        fs::remove(unfinished);
        return false;
    }

    for (unsigned bay = 0; bay < FIRST_DISKS; bay++) {
        const std::string path = bay == 0 ? unfinished : folder_.own_image(bay);
        if (std::error_code missing; fs::file_size(path, missing) == 0)
            fs::remove(path);
        disk_for(path, image_bytes);
    }
    if (!kept_bays_->empty())
        folder_.save_bays(*kept_bays_ = {});
    fs::rename(unfinished, first);
    fprintf(stderr, "There was no disk in %s: %u blank ones of %s were made.\n", folder_.path().c_str(), FIRST_DISKS,
            size_text(image_bytes / BLOCK_BYTES).c_str());
    return true;
}

void installation::insert_if_there(unsigned bay, const kept_bay &kept)
{
    const std::string image = kept.image, name = drive_name(bay);
    std::error_code unreadable;
    const bool exists = fs::exists(image, unreadable);
    const bool is_in_use =
        std::ranges::any_of(bays_, [&](const machine::disk *it) { return it && it->image().is_file(image); });
    if (bay >= bays_.size()) {
        if (exists && !is_in_use)
            fprintf(stderr, "%s is left out: this board has no %s.\n", image.c_str(), name.c_str());
        return;
    }

    if (kept.pulled && !exists)
        return;  // it has gone for good

    note_path(bay, image);
    if (is_in_use)
        return;
    if (const std::string owner = folder_.other_owner(image); !owner.empty()) {
        fprintf(stderr, "%s belongs to %s, another machine: %s is an empty bay. 'plug %u' takes it from there.\n",
                image.c_str(), owner.c_str(), name.c_str(), bay);
    } else if (kept.pulled || !exists) {
        fprintf(stderr, "%s %s: %s is an empty bay.\n", image.c_str(), kept.pulled ? "was pulled" : "is missing",
                name.c_str());
    } else {
        try {
            insert(bay, image);
        } catch (const user_error &problem) {
            throw user_error(std::string(problem.what()) + "; without that file " + name + " would be an empty bay");
        }
    }
}

// An image stays open once it has been in the machine, and is the same disk when it comes back.
machine::disk &installation::disk_for(const std::string &path, u64 bytes_if_missing)
{
    for (machine::disk &known : disks_) {
        if (!known.image().is_file(path))
            continue;
        if (!known.image().is_whole())
            throw user_error(path + " was cut short while it was in use: plug in a mended copy");
        return known;
    }

    std::string error;
    std::optional<machine::disk_image> image = machine::disk_image::open(path, bytes_if_missing, error);
    if (!image)
        throw user_error(error);
    check_image_size(path, image->blocks() * BLOCK_BYTES);
    return disks_.emplace_back(std::move(*image));
}

void installation::insert(unsigned bay, const std::string &path)
{
    machine::disk &disk = disk_for(path, 0);
    for (unsigned other = 0; other < bays_.size(); other++) {
        if (bays_[other] == &disk)
            throw user_error(path + " is named twice: it is " + drive_name(other) + " already");
        if (bays_[other] && bays_[other]->serial_number() == disk.serial_number())
            throw user_error(path + " is a copy of " + drive_name(other) + ", serial number and all");
    }
    bays_[bay] = &disk;
    note_path(bay, path);
}

void installation::note_path(unsigned bay, const std::string &path)
{
    last_paths_[bay] = path;
    std::erase_if(paths_seen_, [&](const std::string &seen) { return is_same_file(seen, path); });
    paths_seen_.push_back(path);
}

std::vector<std::string> installation::images_outside() const
{
    std::vector<std::string> images(paths_seen_.rbegin(), paths_seen_.rend());
    for (const std::string &image : folder_.images())
        if (std::ranges::none_of(images, [&](const std::string &it) { return is_same_file(it, image); }))
            images.push_back(image);
    std::erase_if(images, [&](const std::string &path) {
        return std::ranges::any_of(bays_, [&](const machine::disk *it) { return it && it->image().is_file(path); });
    });
    return images;
}

void installation::look_at_image(const std::string &path,
                                 const std::function<void(const machine::disk_image &)> &look) const
{
    for (const machine::disk &known : disks_)
        if (known.image().is_file(path))
            return look(known.image());
    std::string error;
    if (const std::optional<machine::disk_image> image = machine::disk_image::open(path, 0, error))
        look(*image);
}

void installation::load()
{
    require({load_module(module_path())});
    set_clock();
}

void installation::unload()
{
    require({unload_module()});
}

void installation::reset()
{
    server_->lose_power();
    kernel_crash();
    server_->power_on();
    kernel_start();
    locked_up_ = false;
}

void installation::check_bay(unsigned bay) const
{
    if (bay >= bays_.size())
        throw user_error("this board has no " + drive_name(bay));
}

machine::disk &installation::disk_in(unsigned bay)
{
    check_bay(bay);
    if (!bays_[bay])
        throw user_error("there is no disk in " + drive_name(bay));
    return *bays_[bay];
}

// Before the disk comes or goes, so that the next start never finds one that had been replaced.
void installation::keep_bay(unsigned bay, bool pulled)
{
    if (!kept_bays_)
        return;
    if (!pulled)
        note_path(bay, folder_.take_in(last_paths_[bay], bay));
    kept_bays bays = *kept_bays_;
    bays.erase(bay);
    if (pulled || last_paths_[bay] != folder_.own_image(bay))
        bays[bay] = {last_paths_[bay], pulled};
    folder_.save_bays(bays);
    kept_bays_ = bays;
    if (!pulled)
        folder_.claim(last_paths_[bay]);
}

void installation::pull(unsigned bay)
{
    disk_in(bay);
    keep_bay(bay, true);
    server_->pull(bay);
    bays_[bay] = nullptr;
}

std::string installation::image_for(unsigned bay, const std::string &path) const
{
    check_bay(bay);
    if (bays_[bay])
        throw user_error("there is a disk in " + drive_name(bay) + " already: pull it first");
    if (path.empty() && last_paths_[bay].empty())
        throw user_error("no disk has been in " + drive_name(bay) + ": name an image");
    return path.empty() ? last_paths_[bay] : path;
}

void installation::plug(unsigned bay, const std::string &path)
{
    const std::string image = image_for(bay, path), last = last_paths_[bay];
    insert(bay, image);
    try {
        keep_bay(bay, false);
    } catch (...) {
        bays_[bay] = nullptr;
        last_paths_[bay] = last;
        throw;
    }
    if (kept_bays_ && !folder_.images().contains(last_paths_[bay]))
        fprintf(stderr, "%s can't be linked into %s, so it has to stay where it is.\n", last_paths_[bay].c_str(),
                folder_.path().c_str());
    server_->plug(bay, *bays_[bay]);
}

u64 installation::missing_room(const reach_by_bay &reach, bool for_move) const
{
    std::map<dev_t, s64> room;  // that is left in each file system
    const auto take = [&](int file, s64 amount) {
        struct stat status;
        struct statvfs file_system;
        if (fstat(file, &status) == 0 && fstatvfs(file, &file_system) == 0)
            room.try_emplace(status.st_dev, file_system.f_bavail * file_system.f_frsize).first->second -= amount;
    };
    step_aside();
    for (const auto &[bay, blocks] : reach) {
        if (!has_disk_in(bay))
            continue;
        const machine::disk_image &image = bays_[bay]->image();
        if (for_move && lies_on_btrfs(image.descriptor()))
            syncfs(image.descriptor());  // or it tells what was free a while ago
        take(image.descriptor(), growth_of(image, blocks));
    }
    take(folder_.descriptor(), for_move ? machine::MODULE_MOVE_BYTES : 0);

    s64 missing = 0;
    for (const auto &[device, left] : room)
        missing = std::max(missing, -left);
    return missing;
}

// In pieces, as the disk can't write meanwhile, and would be failed if that took long. In memory the room stays free
// for others. On btrfs it must, as it is needed there whenever a block is written again.
void installation::reserve_room(unsigned bay, u64 reach_blocks)
{
    if (!has_disk_in(bay))
        return;
    const machine::disk_image &image = bays_[bay]->image();
    if (image.lies_in_memory() || lies_on_btrfs(image.descriptor()))
        return;
    for (const auto &[first, end] : parts_in_use(image, reach_blocks)) {
        for (u64 at = first; at < end; at += GiB) {
            step_aside();
            std::ignore = fallocate(image.descriptor(), FALLOC_FL_KEEP_SIZE, at, std::min(GiB, end - at));
        }
    }
}

std::string installation::take_image_errors()
{
    std::string text;
    for (unsigned bay = 0; bay < bays_.size(); bay++) {
        const std::string reason = bays_[bay] ? bays_[bay]->image().write_error() : "";
        if (!reason.empty() && errors_told_.insert(bays_[bay]).second)
            text += last_paths_[bay] + " can't be written: " + reason + "\n";
    }
    return text;
}

bool installation::holds_file(const std::string &path) const
{
    std::error_code ignored;
    const fs::path file = fs::weakly_canonical(fs::absolute(path, ignored), ignored);
    const bool has_our_name = file.extension() == ".img" || file.extension() == ".nvram" ||
                              file.filename() == BAYS_FILE || file.filename() == machine::MODULE_MEMORY_FILE ||
                              file.filename() == machine::MODULE_STATE_FILE ||
                              file.filename() == machine::MODULE_MOVE_FILE;
    const auto is_it = [&](const std::string &image) { return is_same_file(image, path); };
    return (has_our_name && fs::equivalent(file.parent_path(), folder_.path(), ignored)) ||
           std::ranges::any_of(images_outside(), is_it) ||
           std::ranges::any_of(disks_, [&](const machine::disk &it) { return it.image().is_file(path); });
}

}  // namespace tarvo::host
