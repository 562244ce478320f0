// A SATA disk on an image.
#pragma once
#include <deque>
#include <map>
#include <vector>

#include "machine/disk_health.h"
#include "machine/disk_image.h"
#include "machine/microcode.h"
#include "machine/sata_device.h"

namespace tarvo::machine {

struct disk_traits {
    std::string model = "TARVO IMAGE DISK";
    std::string firmware_revision = "TV01";
    u16 rotation_rate = 7200;         // 1: solid state
    u8 physical_sector_exponent = 0;  // 3: 4,096 bytes
    bool queues_commands = true;
    unsigned queue_depth = 32;
    bool has_read_log_dma = true;
    bool has_smart = true;
    bool write_cache_at_power_on = true;
    bool blames_right_block = true;      // or an error names the block behind the command's last
    bool settings_outlast_reset = true;  // or a COMRESET takes the write cache back to its state at power-on

    // Whether a loss of power takes unflushed writes with it. That costs a copy of all that they overwrite.
    bool volatile_write_cache = false;
};

class disk : public sata_device {
public:
    explicit disk(disk_image image, disk_traits traits = {});

    u64 blocks() const { return image_.blocks(); }
    const std::string &serial_number() const { return image_.serial_number(); }
    const disk_image &image() const { return image_; }

    // The contents, behind everybody's back: no fault applies and none is healed.
    std::vector<u8> peek(u64 block, u64 count = 1) const;
    std::vector<u8> peek_what_is_flushed(u64 block, u64 count = 1) const;
    void poke(u64 block, std::span<const u8> data);

    // These blocks can't be read until they are written again.
    void damage(u64 block, u64 count = 1);
    bool is_damaged(u64 block, u64 count = 1) const;

    // A prediction stays with the image.
    void predict_failure(bool predicted);
    void set_health(const disk_health &health);

    bool write_cache_enabled() const;

    std::string carrier_note() const override;
    void set_carrier_note(const std::string &text) override;

    u32 signature() const override;
    unsigned queue_depth() const override { return traits_.queues_commands ? traits_.queue_depth : 0; }
    bool reads_logs_with(u8 opcode) const override;
    ata_result execute(const ata_command &command, dma_list memory, u32 only_blocks) override;
    bool answers_at_once(const ata_command &command) const override;
    void execute_together(std::span<ata_order> orders) override;
    bool sync() override;
    void reset() override;
    void spoil_sector(u64 block) override;
    void lose_power() override;

private:
    using block_ranges = std::map<u64, u64>;  // the first block of each, and the one after it

    // What a write that is only in the cache has replaced.
    struct overwritten {
        u64 block;
        std::vector<u8> data;
    };

    // All of these need lock_ held.
    bool is_plain_transfer(const ata_order &order) const;
    bool goes_past_cache(const ata_command &command) const;
    ata_result read(const ata_command &command, dma_list memory);
    ata_result write(const ata_command &command, dma_list memory, u32 only_blocks);
    ata_result verify(const ata_command &command) const;
    ata_result write_uncorrectable(const ata_command &command);
    ata_result set_features(const ata_command &command);
    ata_result smart(const ata_command &command, dma_list memory) const;
    ata_result read_log(const ata_command &command, dma_list memory) const;
    ata_result download_microcode(const ata_command &command, dma_list memory);
    ata_result activate_microcode();
    sector identify() const;
    bool in_range(const ata_command &command) const;
    std::optional<u64> first_damaged(u64 block, u64 count) const;
    block_ranges with_damage(u64 block, u64 count, bool damaged) const;
    bool note_damage(const block_ranges &ranges);
    bool heal(u64 block, u64 count);
    void remember_overwritten(u64 block, u32 count);
    void forget_overwritten();

    disk_image image_;
    disk_traits traits_;
    bool write_cache_;
    disk_health health_;
    bool failure_predicted_;
    bool storage_failed_ = false;
    microcode_download download_;
    block_ranges damaged_;
    std::deque<overwritten> unflushed_;
    size_t unflushed_bytes_ = 0;
    std::vector<joint_transfer> transfers_;  // of execute_together()
};

}  // namespace tarvo::machine
