// The machine that the program has put together, with its disks, its kernel and the module.
#pragma once
#include <atomic>
#include <deque>
#include <functional>
#include <map>
#include <set>

#include "host/program/folder.h"
#include "machine/disk.h"
#include "machine/server.h"

namespace tarvo::host {

struct installation_options {
    machine::board board = machine::board::split_6_4;
    std::vector<std::string> disks;  // when there are none, those that the folder keeps
    std::string folder = "disks";
    bool fit_cache_module = false;  // one that lies in the folder stays fitted anyway
    std::optional<u64> new_image_bytes;
};

// Up to which block volumes may write the disk in each bay. Its image grows as they do.
using reach_by_bay = std::map<unsigned, u64>;
constexpr u64 WHOLE_DISK = UINT64_MAX;

// What can't be done is thrown as a user_error.
class installation {
public:
    // The module is not loaded yet.
    explicit installation(const installation_options &options);
    ~installation();

    void load();
    void unload();

    // The firmware has said in the log that it stopped. Only its console answers then, and only a reset ends it.
    bool locked_up() const { return locked_up_; }

    // The reset button: every thread but the caller is killed, and the module is gone.
    void reset();

    bool has_disk_in(unsigned bay) const { return bay < bays_.size() && bays_[bay]; }
    machine::server &server() { return *server_; }
    machine::disk &disk_in(unsigned bay);

    // Or was there last. Empty without either, and for a bay that this board lacks.
    std::string image_in(unsigned bay) const { return bay < bays_.size() ? last_paths_[bay] : ""; }

    // Where disks may lie that have been in a bay, or come from the folder, and aren't in one now. The last to be used
    // is first.
    std::vector<std::string> images_outside() const;

    // Doesn't if none is there, or another tarvo uses it.
    void look_at_image(const std::string &path, const std::function<void(const machine::disk_image &)> &look) const;

    // Unless the disks were named at the start, the next start finds the bays as these leave them. An empty path stands
    // for the image that was there last.
    void pull(unsigned bay);
    void plug(unsigned bay, const std::string &path);
    const machine::disk &disk_to_plug(unsigned bay, const std::string &path)
    {
        return disk_for(image_for(bay, path), 0);
    }

    // How many bytes the file systems lack, should every block be written that these volumes may write. A move needs
    // some in the folder, too, and is worth the wait for a file system that doesn't know at once what is free.
    u64 missing_room(const reach_by_bay &reach, bool for_move = false) const;

    // Has the image in this bay grow now to all that such volumes need, so that no write finds a file system full.
    void reserve_room(unsigned bay, u64 reach_blocks);

    // A line for each image that has failed a write, once. The controller only sees a disk that is broken.
    std::string take_image_errors();

    // Whether writing to this file would destroy a disk, an NVRAM or the cache module, or make what the next start
    // takes for one. The disks in the folder count whether they are in a bay or not.
    bool holds_file(const std::string &path) const;

private:
    void check_bay(unsigned bay) const;
    std::string image_for(unsigned bay, const std::string &path) const;
    machine::disk &disk_for(const std::string &path, u64 bytes_if_missing);
    void insert(unsigned bay, const std::string &path);
    void insert_first_disks(const installation_options &options);
    void insert_disks_of_folder(std::optional<u64> new_image_bytes);
    bool make_first_images(u64 image_bytes);
    void insert_if_there(unsigned bay, const kept_bay &kept);
    void note_path(unsigned bay, const std::string &path);
    void keep_bay(unsigned bay, bool pulled);

    scheduler scheduler_{scheduler_mode::real};
    machine_folder folder_;
    std::deque<machine::disk> disks_;
    std::optional<machine::server> server_;
    std::vector<machine::disk *> bays_;
    std::vector<std::string> last_paths_;
    std::vector<std::string> paths_seen_;  // in the order in which the bays got them
    std::optional<kept_bays> kept_bays_;   // nothing when the disks were named at the start
    std::set<const machine::disk *> errors_told_;
    std::atomic<bool> locked_up_{false};
};

}  // namespace tarvo::host
