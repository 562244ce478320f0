// The platters of a disk: an image file, whose byte n is the disk's byte n.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <sys/uio.h>

#include "firmware/base/shared.h"
#include "machine/joint_transfer.h"
#include "platform/types.h"

namespace tarvo::machine {

// Longer transfers step aside, so that those of several disks go side by side.
constexpr u32 SHORT_TRANSFER_BLOCKS = 32;

// What a file or folder keeps when it is renamed, and no copy of it has, unless all of its file system was copied.
std::string identity_of(const std::string &path);

class disk_image {
public:
    // A sparse image that lives as long as the object.
    static disk_image in_memory(u64 blocks, std::string serial_number);

    // Opens the file for this process alone; with `bytes_if_missing` it is made when there is none. Nothing, and
    // why, when it can't be had.
    static std::optional<disk_image> open(const std::string &path, u64 bytes_if_missing, std::string &error);

    // To look at it and its notes only, also while another process has it. One that has never been opened as a disk has
    // no serial number.
    static disk_image look_at(const std::string &path);

    disk_image(disk_image &&other) noexcept;
    ~disk_image();

    u64 blocks() const { return blocks_; }
    const std::string &serial_number() const { return serial_number_; }
    int descriptor() const { return file_; }
    bool lies_in_memory() const { return lies_in_memory_; }  // also a file on tmpfs
    bool is_file(const std::string &path) const;

    // Once somebody has cut the file short, the image takes no more transfers.
    bool is_whole() const;

    // The whole of `memory`, or false.
    bool read(u64 block, std::span<const iovec> memory) const;
    bool write(u64 block, std::span<const iovec> memory);
    bool sync();

    // A shortcut for short ones. What fails or would have to wait is left undone.
    void transfer_together(std::span<joint_transfer> transfers);

    // Any thread. Why the last write or sync that failed did so, in the system's words. Empty when none has.
    std::string write_error() const;

    // Any thread. Whether it did so only because the file could not grow.
    bool found_no_room() const;

    // What a disk keeps of itself outside its blocks, in the file's extended attributes. Empty when there is none,
    // false when the file system won't keep it, and then the old one stays. An image in memory has no need of any.
    std::string note(const char *name) const;
    bool set_note(const char *name, const std::string &text);

    // The same without a sync, so a crash of the system may take it back.
    bool jot_down(const char *name, const std::string &text);

private:
    disk_image(int file, u64 blocks) : file_(file), blocks_(blocks) {}
    bool takes_transfers() const;
    bool note_if_failed(bool written);

    int file_;
    int write_errno_ = 0;
    u64 blocks_;
    bool in_memory_ = false;
    bool lies_in_memory_ = false;
    mutable shared<u64> asked_at_ns_ = 0;  // for the file's length
    mutable shared<bool> cut_short_ = false;
    std::string serial_number_;
};

}  // namespace tarvo::machine
