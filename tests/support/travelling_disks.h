// Disks that go from one machine to the next: to other bays, another board, another NVRAM.
#pragma once
#include <filesystem>
#include <fstream>
#include <optional>

#include "tests/support/scratch_folder.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {

struct machine_choice {
    unsigned nvram = 0;  // 0 or 1
    machine::board board = machine::board::split_6_4;
    bool load = true;
    std::optional<machine::cache_module_options> cache_module{};
};

constexpr machine_choice OTHER_NVRAM{.nvram = 1};
constexpr machine_choice NO_NVRAM{.board = machine::board::lone_ahci6};

class travelling_disks {
public:
    explicit travelling_disks(u64 seed = 0, u64 data_blocks = 1024, bool have_serial_numbers = true)
        : seed_(seed), data_blocks_(data_blocks), have_serial_numbers_(have_serial_numbers)
    {}

    // Disks are named by letters, and are blank when first used.
    machine::disk &operator[](char name)
    {
        while (disks_.size() <= size_t(name - 'a'))
            disks_.emplace_back(machine::disk_image::in_memory(data_blocks_ + RESERVED_BLOCKS,
                                                               have_serial_numbers_
                                                                   ? "DISK-" + std::string(1, char('a' + disks_.size()))
                                                                   : std::string()),
                                machine::disk_traits{.physical_sector_exponent = u8(seed_ % 2 * 3)});
        return disks_[name - 'a'];
    }

    // Stops the machine that runs, and starts one with these disks in its first bays. A '.' leaves a bay empty.
    rig &start(std::string_view bays, machine_choice choice = {})
    {
        stop();
        const std::string folder = folder_of(choice);
        rig_.emplace(
            rig_options{.disks = 0,
                        .seed = seed_ * 1000 + starts_++,
                        .server = {.kind = choice.board, .nvram_folder = folder, .cache_module = choice.cache_module},
                        .load = false});
        for (unsigned bay = 0; bay < bays.size(); bay++)
            if (bays[bay] != '.')
                rig_->plug(bay, (*this)[bays[bay]]);
        if (choice.load)
            rig_->load();
        return *rig_;
    }

    void stop() { rig_.reset(); }

    // Does the work, and cuts the power in the first write of a record that comes after `writes` others, when the disk
    // has taken `blocks_taken` of its blocks. False when there is no such write.
    bool run_until_cut_save(int writes, const std::function<void()> &work, u32 blocks_taken = 0)
    {
        std::atomic writes_left = writes;
        for (machine::disk &disk : disks_)
            disk.on_command([&, blocks_taken](const machine::ata_command &command) {
                const bool now = command.is_write() && command.blocks() >= stored_record::BLOCKS && writes_left-- == 0;
                return now ? machine::fault{.only_blocks = blocks_taken, .after = [this] { rig_->cut_power(); }}
                           : machine::fault{};
            });
        const bool cut = rig_->run_until_power_cut(work);
        for (machine::disk &disk : disks_)
            disk.on_command({});
        return cut;
    }

    // The computer under the machine goes down. Of the module's memory nothing has reached the file.
    void crash_host(const machine_choice &choice)
    {
        const std::filesystem::path folder = folder_of(choice);
        const auto state = folder / machine::MODULE_STATE_FILE, memory = folder / machine::MODULE_MEMORY_FILE;
        rig_->cut_power();
        std::filesystem::copy_file(state, folder / "state");
        const auto size = std::filesystem::file_size(memory);
        stop();
        std::filesystem::rename(folder / "state", state);
        std::filesystem::resize_file(memory, 0);
        std::filesystem::resize_file(memory, size);

        // The file begins with the boot that has the module in use, if any has.
        std::fstream user(state, std::ios::in | std::ios::out | std::ios::binary);
        if (user.peek() != 0)
            user.put('x');
    }

    // Needs both machines stopped.
    void exchange_cache_modules(machine_choice first, machine_choice second)
    {
        for (const char *file : {machine::MODULE_MEMORY_FILE, machine::MODULE_STATE_FILE}) {
            const std::filesystem::path one = folder_of(first) / file, other = folder_of(second) / file;
            const std::filesystem::path aside = nvrams_ / "aside";
            for (const auto &[from, to] : {std::pair{one, aside}, {other, one}, {aside, other}})
                if (std::filesystem::exists(from))
                    std::filesystem::rename(from, to);
        }
    }

    rig *operator->() { return &*rig_; }

    // The records and the data, to see that nothing has been written.
    std::vector<bytes> contents(std::string_view names)
    {
        std::vector<bytes> all;
        for (char name : names) {
            machine::disk &disk = (*this)[name];
            all.push_back(stored_record(disk).data);
            all.push_back(disk.peek(0, disk.blocks() - RESERVED_BLOCKS));
        }
        return all;
    }

private:
    std::filesystem::path folder_of(const machine_choice &choice) const
    {
        const auto folder = nvrams_ / (std::to_string(choice.nvram) + "-" + std::to_string(int(choice.board)));
        std::filesystem::create_directories(folder);
        return folder;
    }

    const u64 seed_;
    const u64 data_blocks_;  // of each disk, beside the reserved ones
    const bool have_serial_numbers_;
    u64 starts_ = 0;  // with one seed for all, the host would make up the same signatures on every machine
    scratch_folder nvrams_;
    std::deque<machine::disk> disks_;
    std::optional<rig> rig_;
};

}  // namespace tarvo::test
