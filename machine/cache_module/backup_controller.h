// The cache module's microcontroller, with the super-capacitor and the flash that it looks after. Any thread.
#pragma once
#include <vector>

#include "firmware/protocol/devices/backup_controller.h"
#include "firmware/protocol/devices/cache_module.h"
#include "machine/cache_module/storage.h"
#include "machine/i2c_device.h"

namespace tarvo::machine {

// To make it stop answering, give its I2C device an i2c_fault.
struct backup_fault {
    u64 charge_ns = 0;  // the super-capacitor is empty now and after each loss of power, and takes this long to charge
    bool no_source = false;
    bool charge_error = false;
    bool charger_failure = false;  // a charge error too
    bool previous_charge_error = false;
    u8 temperature = 31;

    flash_backup_status backup = BACKUP_SUCCESS;
    flash_restore_status restore = RESTORE_SUCCESS;
    flash_erase_status erase = ERASE_COMPLETED;  // how an erase ends
    bool flash_missing = false;
    bool flash_is_foreign = false;  // the backup is another module's, and only the flash tells of the restore
    bool not_idle = false;

    bool stays_in_bootloader = false;  // its application is lost: after the cure it still needs an update
    bool ignores_key = false;
    unsigned refusals = 0;  // so many times it refuses the record that follows `records_before_refusal` good ones
    unsigned records_before_refusal = 0;
};

class backup_controller {
public:
    explicit backup_controller(module_storage &storage);
    ~backup_controller();

    // Does the backup that the loss of power has called for, and the restore. The processor may go on for a moment
    // after the disks have stopped, so it is the memory and the pin as they were last that count.
    void power_on();

    u32 read_module_register(u32 offset);
    void write_module_register(u32 offset, u32 value);

    u8 read(unsigned number);
    // True when it has taken a record of new firmware.
    bool write(unsigned number, std::span<const u8> bytes);

    // ---- For whoever stands beside the machine.

    // Replaces the last fault: an empty one cures it.
    void misbehave(const backup_fault &fault);

    // Whether the memory would be backed up if the power went now, given a charged source.
    bool armed();

    // The data bytes of the last update, in the order in which they came.
    std::vector<u8> programmed();

private:
    // All that a loss of power forgets.
    struct running_state {
        u64 charged_at_ns;
        u64 erased_at_ns;  // 0 before the first erase
        u64 idle_at_ns;
        u64 bootloader_at_ns;
        u64 application_at_ns;
        u64 record_done_at_ns;
        u32 backup_MiB;
        unsigned records;
        u8 new_version;
        bool record_accepted;
        bool end_of_file_seen;
        bool completion_accepted;
    };

    bool is_charged() const;
    bool in_bootloader() const;
    void fail_backup(flash_backup_status why);
    void back_up_and_restore();
    void spoil_memory();
    void note_brownout();

    flash_erase_status erase_status() const;
    u32 flash_flags() const;
    u8 status_1() const;
    u8 status_3() const;
    u8 read_in_application(unsigned number) const;
    u8 read_in_bootloader(unsigned number) const;
    void write_in_application(unsigned number, u8 value);
    void take_key(std::span<const u8> bytes);
    bool take_record(std::span<const u8> record);
    void start_application();

    leaf_lock lock_;
    module_storage &storage_;
    backup_state kept_;
    running_state running_{};
    backup_fault fault_;
    bool files_damaged_;
    std::vector<u8> programmed_;
};

// The backup controller's side on the I2C bus. A write counts once a stop has ended it.
class backup_controller_port : public i2c_registers {
public:
    backup_controller_port(u8 on_bus, u8 at_address, backup_controller &controller)
        : i2c_registers(on_bus, at_address), controller_(controller)
    {}

    void start() override;
    bool stop() override;

private:
    u8 read_register(unsigned number) override { return controller_.read(number); }
    void write_register(unsigned number, u8 value) override;

    backup_controller &controller_;
    unsigned first_written_ = 0;
    std::vector<u8> written_;
};

}  // namespace tarvo::machine
