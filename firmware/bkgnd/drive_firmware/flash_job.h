// One drive going through the commands of its package. Several go side by side, so none of them waits for its drive.
#pragma once
#include <optional>

#include "firmware/bkgnd/drive_firmware/package.h"
#include "firmware/drives/drive/drive_commands.h"

namespace tarvo {

class flash_job {
public:
    explicit flash_job(unsigned drive);

    enum class [[nodiscard]] readiness{ready, no_memory, not_to_be_flashed, faulty};

    // Reads the package and its image, and checks all of both before the drive gets any. After `faulty`, see failure().
    readiness prepare();

    enum class [[nodiscard]] progress{waiting, moved, ended};

    // Does what is due. Once it has ended, the drive has no command of it.
    progress service();

    // The drive has taken all of the new firmware, and keeps it for its next power-on.
    bool defers_activation() const { return deferred_ && !piece_refused_; }

    const std::optional<package_failure> &failure() const { return failure_; }
    void fail(u8 sense_key, u8 asc, u8 ascq = ASCQ_NONE, iop_code error = IOP_GOOD);

    package contents;

private:
    readiness load_image();
    void send(const package_command &command);
    void send_to_drive(const package_command &command);
    void judge(const package_command &command);
    void note_outcome(const package_command &command, bool taken);
    bool reset_drive();
    void next_command();
    void sleep_for(u32 ticks);

    const pooled_logical lreq_;
    const drive_commands commands_;
    const u16 hot_plugs_;  // of the index, which tells the disk from a later one
    owned_buffer image_;
    sector_buffer data_;  // of the command under way
    u32 current_ = 0;
    u16 attempts_ = 0;
    bool sent_ = false;
    bool deferred_ = false;
    bool piece_refused_ = false;
    u32 wake_time_;
    std::optional<package_failure> failure_;
};

}  // namespace tarvo
