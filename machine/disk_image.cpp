#include "machine/disk_image.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <linux/magic.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>
#include <utility>

#include "machine/cache_module/move_keeper.h"
#include "machine/sata_device.h"
#include "platform/log.h"

namespace tarvo::machine {
namespace {

constexpr size_t LONGEST_NOTE = 64 * KiB;
constexpr char SERIAL_NOTE[] = "serial";
constexpr u64 LENGTH_HOLDS_NS = NS_PER_MS;

std::string attribute_name(const char *note)
{
    return std::string("user.tarvo.") + note;
}

// A new image must not vanish in a crash after writes to it were acknowledged.
bool sync_folder_of(const std::string &path)
{
    const int folder =
        ::open(std::filesystem::absolute(path).parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const bool synced = folder >= 0 && fsync(folder) == 0;
    close(folder);
    return synced;
}

// Only a file that this call creates gets the size.
int open_or_create(const std::string &path, u64 bytes_if_missing)
{
    int file = ::open(path.c_str(), O_RDWR | O_CLOEXEC);
    if (file >= 0 || errno != ENOENT || bytes_if_missing == 0)
        return file;

    file = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (file < 0 || (ftruncate(file, bytes_if_missing) == 0 && sync_folder_of(path)))
        return file;

    const int reason = errno;
    close(file);
    unlink(path.c_str());
    errno = reason;
    return -1;
}

// Nobody asks when an image was last read, and small reads are faster when the system doesn't note it down. Only the
// owner of a file can have that; for others all stays as it is.
void keep_no_access_times(int file)
{
    fcntl(file, F_SETFL, O_NOATIME);
}

// A list of one piece costs the system more than the piece itself.
ssize_t read_pieces(int file, const iovec *memory, int count, off_t offset)
{
    return count == 1 ? pread(file, memory->iov_base, memory->iov_len, offset) : preadv(file, memory, count, offset);
}

ssize_t write_pieces(int file, const iovec *memory, int count, off_t offset)
{
    return count == 1 ? pwrite(file, memory->iov_base, memory->iov_len, offset) : pwritev(file, memory, count, offset);
}

template <typename Transfer>
bool transfer_all(int file, u64 offset, std::span<const iovec> memory, Transfer transfer)
{
    while (!memory.empty()) {
        ssize_t done = transfer(file, memory.data(), std::min<size_t>(memory.size(), IOV_MAX), offset);
        if (done < 0 && errno == EINTR)
            continue;
        if (done <= 0)
            return false;

        offset += done;
        for (; !memory.empty() && size_t(done) >= memory.front().iov_len; memory = memory.subspan(1))
            done -= memory.front().iov_len;
        if (done == 0)
            continue;

        // The transfer stopped inside a piece of the memory.
        const iovec rest{static_cast<u8 *>(memory.front().iov_base) + done, memory.front().iov_len - done};
        if (!transfer_all(file, offset, {&rest, 1}, transfer))
            return false;
        offset += rest.iov_len;
        memory = memory.subspan(1);
    }
    return true;
}

}  // namespace

std::string identity_of(const std::string &path)
{
    struct statx status {};
    statx(AT_FDCWD, path.c_str(), 0, STATX_INO | STATX_BTIME, &status);

    u64 mixed = status.stx_ino;
    if (status.stx_mask & STATX_BTIME)
        mixed = mixed * 0x9E3779B97F4A7C15 + status.stx_btime.tv_sec * NS_PER_SECOND + status.stx_btime.tv_nsec;
    char text[21];
    snprintf(text, sizeof(text), "TV%012lX", (mixed ^ mixed >> 48) & 0xFFFFFFFFFFFF);
    return text;
}

disk_image disk_image::in_memory(u64 blocks, std::string serial_number)
{
    disk_image image(memfd_create("disk", MFD_CLOEXEC | MFD_ALLOW_SEALING), blocks);
    if (image.file_ < 0 || ftruncate(image.file_, blocks * SECTOR_BYTES) != 0)
        panic("can't make a disk in memory: %s", strerror(errno));
    keep_no_access_times(image.file_);
    image.in_memory_ = image.lies_in_memory_ = true;
    image.serial_number_ = std::move(serial_number);
    return image;
}

std::optional<disk_image> disk_image::open(const std::string &path, u64 bytes_if_missing, std::string &error)
{
    const auto refuse = [&](const std::string &why) {
        error = path + ": " + why;
        return std::nullopt;
    };

    disk_image image(open_or_create(path, bytes_if_missing), 0);
    struct stat status;
    if (image.file_ < 0 || fstat(image.file_, &status) != 0)
        return refuse(strerror(errno));
    if (!S_ISREG(status.st_mode))
        return refuse("not a regular file");
    if (flock(image.file_, LOCK_EX | LOCK_NB) != 0)
        return refuse(errno == EWOULDBLOCK ? "in use by another tarvo" : strerror(errno));

    keep_no_access_times(image.file_);

    struct statfs file_system;
    image.lies_in_memory_ = fstatfs(image.file_, &file_system) == 0 && file_system.f_type == TMPFS_MAGIC;

    // Noted down, the serial number also survives a move to another file system.
    image.blocks_ = status.st_size / SECTOR_BYTES;
    image.serial_number_ = image.note(SERIAL_NOTE);
    if (image.serial_number_.empty()) {
        image.serial_number_ = identity_of(path);
        image.set_note(SERIAL_NOTE, image.serial_number_);
    }
    return image;
}

disk_image disk_image::look_at(const std::string &path)
{
    disk_image image(::open(path.c_str(), O_RDONLY | O_CLOEXEC), 0);
    image.blocks_ = std::max<s64>(lseek(image.file_, 0, SEEK_END), 0) / SECTOR_BYTES;
    image.serial_number_ = image.note(SERIAL_NOTE);
    return image;
}

disk_image::disk_image(disk_image &&other) noexcept
    : file_(std::exchange(other.file_, -1)), blocks_(other.blocks_), in_memory_(other.in_memory_),
      lies_in_memory_(other.lies_in_memory_), serial_number_(std::move(other.serial_number_))
{}

disk_image::~disk_image()
{
    if (file_ >= 0)
        close(file_);
}

bool disk_image::is_file(const std::string &path) const
{
    struct stat ours, theirs;
    return fstat(file_, &ours) == 0 && stat(path.c_str(), &theirs) == 0 && ours.st_dev == theirs.st_dev &&
           ours.st_ino == theirs.st_ino;
}

bool disk_image::is_whole() const
{
    if (lseek(file_, 0, SEEK_END) < s64(blocks_ * SECTOR_BYTES))
        cut_short_ = true;
    return !cut_short_;
}

// Behind the end of a file that somebody has cut short, a write would leave a gap that reads as zeros. To ask for the
// length costs half as much as to move a few blocks, so a busy disk does it once in a while, and others every time.
bool disk_image::takes_transfers() const
{
    const u64 now_ns = clock_ns();
    if (now_ns - asked_at_ns_ < LENGTH_HOLDS_NS)
        return !cut_short_;
    asked_at_ns_ = now_ns;
    return is_whole();
}

// The system may have the data at hand, and then there is nothing to wait for.
bool disk_image::read(u64 block, std::span<const iovec> memory) const
{
    if (!takes_transfers())
        return false;
    const size_t bytes = bytes_in(memory);
    const u64 offset = block * SECTOR_BYTES;
    if (bytes > SHORT_TRANSFER_BLOCKS * SECTOR_BYTES)
        step_aside();
    else if (!lies_in_memory_) {
        if (preadv2(file_, memory.data(), memory.size(), offset, RWF_NOWAIT) == ssize_t(bytes))
            return true;
        step_aside();
    }
    if (transfer_all(file_, offset, memory, read_pieces))
        return true;
    is_whole();  // or the controller could repair the blocks behind the new end
    return false;
}

bool disk_image::write(u64 block, std::span<const iovec> memory)
{
    if (!takes_transfers())
        return false;
    move_keeper::before_disk_write();
    if (!lies_in_memory_ || bytes_in(memory) > SHORT_TRANSFER_BLOCKS * SECTOR_BYTES)
        step_aside();
    return note_if_failed(transfer_all(file_, block * SECTOR_BYTES, memory, write_pieces));
}

void disk_image::transfer_together(std::span<joint_transfer> transfers)
{
    if (!takes_transfers())
        return;
    if (std::ranges::any_of(transfers, &joint_transfer::writes))
        move_keeper::before_disk_write();
    machine::transfer_together(file_, transfers, lies_in_memory_);
}

bool disk_image::sync()
{
    if (lies_in_memory_)
        return true;
    step_aside();
    return note_if_failed(fdatasync(file_) == 0);
}

bool disk_image::note_if_failed(bool written)
{
    if (!written)
        __atomic_store_n(&write_errno_, errno, __ATOMIC_RELAXED);
    return written;
}

std::string disk_image::write_error() const
{
    const int reason = __atomic_load_n(&write_errno_, __ATOMIC_RELAXED);
    return cut_short_ ? "it was cut short" : reason ? strerror(reason) : "";
}

bool disk_image::found_no_room() const
{
    const int reason = __atomic_load_n(&write_errno_, __ATOMIC_RELAXED);
    return !cut_short_ && (reason == ENOSPC || reason == EDQUOT || reason == EFBIG);
}

std::string disk_image::note(const char *name) const
{
    std::string text(LONGEST_NOTE, '\0');
    const ssize_t length = fgetxattr(file_, attribute_name(name).c_str(), text.data(), text.size());
    return text.substr(0, std::max<ssize_t>(length, 0));
}

bool disk_image::set_note(const char *name, const std::string &text)
{
    return jot_down(name, text) && (in_memory_ || fsync(file_) == 0);
}

bool disk_image::jot_down(const char *name, const std::string &text)
{
    if (in_memory_)
        return true;
    step_aside();
    return fsetxattr(file_, attribute_name(name).c_str(), text.data(), text.size(), 0) == 0;
}

}  // namespace tarvo::machine
