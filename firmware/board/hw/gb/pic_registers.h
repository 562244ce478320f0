// The backup microcontroller's registers, and what the backend knows of it.
// The routines use I2C: task context, without the global lock. Each says itself what has failed, but for the first two.
#pragma once
#include <span>

#include "firmware/base/flag_set.h"
#include "firmware/board/hw/gb/backup_api.h"
#include "firmware/protocol/devices/backup_controller.h"

namespace tarvo {

enum class pic_event : u8 { none, restore, brownout };

// The numbers are printed.
enum class pic_erase : u8 { none = 0, needed = 1, running = 2, failed = 4, bit_stuck = 8 };

// After a failed update it is both.
using pic_silence = flag_set<struct pic_silence_tag, u8>;
constexpr pic_silence PIC_NOT_RESPONDING{0x01};
constexpr pic_silence PIC_IN_BOOTLOADER{0x02};

// Whoever talks to the microcontroller writes it. The layer's questions read it in any context, without a lock.
struct pic_data {
    shared<bool> memory_is_known;  // else nothing tells that the source could back it up, and none counts as present
    shared<bool> source_present;
    shared<bool> backup_error;
    shared<bool> restore_error;
    shared<bool> hardware_error;
    shared<u8> charge_error;  // 0, GB_CHARGE_ERROR or GB_CHARGER_FAILURE
    shared<bool> charge_error_is_old;
    shared<u8> previous_errors;  // GB_PREVIOUS_BACKUP_ERROR and GB_PREVIOUS_RESTORE_ERROR
    shared<u8> version;
    shared<bool> disabled;
    shared<pic_event> event;
    shared<pic_erase> erase;
    shared<bool> erase_refused;

    shared<bool> restored_without_source;
    shared<bool> transfer_failed;  // a backup or a restore: the flash is kept as evidence
    shared<bool> flash_is_removable;
    shared<bool> removable_flash_found;

    shared<u8> fbwc_status;
    shared<bool> interrupt_asserted;
    shared_flags<pic_silence> silence;
};
extern pic_data gb_pic_data;

struct pic_status {
    u8 status_1;
    u8 status_2;
    u8 status_3;

    bool is_idle() const { return (status_1 & PIC_STATE_MASK) == PIC_STATE_IDLE; }
};

inline void note_source(const pic_status &status)
{
    gb_pic_data.source_present = gb_pic_data.memory_is_known && !(status.status_3 & PIC_NO_SOURCE);
}

constexpr unsigned PIC_TRIES = 3;

[[nodiscard]] bool pic_read(u8 first, std::span<u8> bytes, unsigned tries = PIC_TRIES);
[[nodiscard]] bool pic_write(u8 first, std::span<const u8> bytes, unsigned tries = PIC_TRIES);

[[nodiscard]] inline bool pic_read_byte(u8 which, u8 *value, unsigned tries = PIC_TRIES)
{
    return pic_read(which, {value, 1}, tries);
}

[[nodiscard]] inline bool pic_write_byte(u8 which, u8 value, unsigned tries = PIC_TRIES)
{
    return pic_write(which, {&value, 1}, tries);
}

[[nodiscard]] inline bool pic_read_status(pic_status *status)
{
    return pic_read(PIC_STATUS_1, {&status->status_1, sizeof *status});
}

[[nodiscard]] bool gb_pic_read_pic_register(u8 which, u8 *value);
[[nodiscard]] bool gb_pic_read_id_register(u8 *id);
[[nodiscard]] bool gb_pic_get_revision(u8 *version, u8 *subversion);

// False while the bootloader runs. A microcontroller that doesn't answer is found out later.
[[nodiscard]] bool gb_pic_verify_pic_loaded_image();

hal_status gb_pic_clear_reg_bit(u8 which, u8 mask);
[[nodiscard]] bool gb_pic_clear_fcd_brn_bdtf_bits();
void gb_pic_set_brn_bit();

// Lets one task at a time poll or program the microcontroller.
class pic_dialogue {
public:
    pic_dialogue();
    ~pic_dialogue();
    pic_dialogue(const pic_dialogue &) = delete;

    static void create_mutex();
};

}  // namespace tarvo
