// One port of an AHCI adapter: its registers and its command list engine (ahci_port.cpp), its link (ahci_link.cpp), and
// the device behind it at work (ahci_work.cpp).
#pragma once
#include <vector>

#include "machine/sata_device.h"
#include "platform/kernel.h"

namespace tarvo::machine {

class ahci_adapter;

// What the standard leaves to the maker of an adapter and of its devices. A driver has to work with any choice.
struct ahci_traits {
    unsigned slots = 32;
    bool queues_commands = true;
    bool tolerates_mixed_list = true;  // a queued command may wait behind one that isn't
    bool ports_left_blank = false;     // the system firmware has not said which ports are implemented
    u64 engine_stop_ns = 0;            // for so long after ST is cleared, commands still run and reach memory
    bool reset_stops_engine = true;    // a COMRESET ends that
    u64 link_silence_ns = 0;           // from the end of a COMRESET, or from power, to the device's COMINIT
    u64 link_training_ns = 0;          // from there to an established link
    u64 device_ready_ns = 0;           // from there to the device's signature
};

class ahci_port {
public:
    static constexpr unsigned SLOTS = 32;

    ahci_port(ahci_adapter &adapter, unsigned number);
    ~ahci_port();

    // These need the adapter's lock held.
    u32 read(u32 offset) const;
    void write(u32 offset, u32 value);
    void reset();
    void catch_up();  // with the clock
    void attach(sata_device *device);
    bool wants_interrupt() const { return interrupt_status() & registers_.interrupt_enable; }
    sata_device *device() const { return device_; }

    // These take the adapter's lock themselves. drain() returns when no abandoned command reaches memory any more,
    // lose_power() the device that has lost its power.
    void drain();
    sata_device *lose_power(bool pulled);

private:
    struct port_registers {
        u64 list_address;
        u64 fis_address;
        u32 interrupt_status;
        u32 interrupt_enable;
        u32 command;
        u32 task_file;
        u32 signature;
        u32 link_status;
        u32 link_control;
        u32 link_errors;
        u32 active;
        u32 issued;
    };

    // A command that the device has taken.
    struct job {
        ata_command command;
        unsigned slot = 0;
        u64 table_address = 0;
        unsigned regions = 0;
        bool reads_memory = false;
        u64 due_ns = 0;
        bool fault_known = false;
        fault trouble;
    };

    struct finished_job {
        unsigned slot;
        bool queued;
        ata_result result;
    };

    enum class link_stage { settled, silent, training, device_busy };

    u32 interrupt_status() const;
    void raise(u32 bits);
    void halt(u32 fatal_error);
    void write_command(u32 value);
    void stop_engine();
    bool engine_is_overdue() const;
    void abandon_commands();
    void issue_commands();
    void issue(unsigned slot);
    void post_fis(u32 offset, std::span<const u8> fis);
    void post_registers(u8 type, u32 offset, const ata_result &result);
    void fail_queue(const ata_result &result, int tag);
    void complete(const finished_job &done);

    void write_link_control(u32 value);
    void link_down();
    void link_up();
    void enter_stage(link_stage stage, u64 duration_ns);
    void end_stage();

    void queue_job(job next);
    void wake_worker();
    void work();
    bool acknowledgement_is_due() const;
    bool take_due_job(job &next, u64 &next_due_ns);
    bool take_quick_jobs();
    void run_quick_jobs(sata_device &device, u64 generation);
    bool gather_memory_of(std::span<const job> jobs, u64 generation);
    void finish(const finished_job &done);
    void run(job &next, sata_device &device, u64 generation);
    bool may_take_two_turns(const job &next) const;
    bool begin_write(const job &next, sata_device &device, u64 generation);
    bool carry_out(const job &next, sata_device &device, u64 generation, ata_result &result);
    void write_in_part(const ata_command &command, sata_device &device);
    ata_result go_wrong(const job &next, sata_device &device);
    bool gather_memory(const job &next);
    void acknowledge(sata_device &device);
    void report_finished(bool synced);

    ahci_adapter &adapter_;
    const unsigned number_;

    // Under the adapter's lock.
    port_registers registers_{};
    sata_device *device_ = nullptr;
    unsigned current_slot_ = 0;
    bool halted_ = false;  // by an error, until the engine is stopped
    u32 queued_tags_ = 0;  // that the device holds
    bool queue_failed_ = false;
    u64 engine_stops_ns_ = NO_DEADLINE;
    link_stage stage_ = link_stage::settled;
    u64 stage_ends_ns_ = NO_DEADLINE;
    u64 reset_began_ns_ = 0;
    sector queue_error_log_{};
    std::vector<job> jobs_;
    std::vector<finished_job> unacknowledged_;
    u64 generation_ = 0;  // counts the times that all commands were abandoned
    bool worker_idle_ = false;
    bool stopping_ = false;

    // Held while a command reaches memory; taken before the adapter's lock.
    leaf_lock transfer_lock_;
    std::vector<iovec> memory_;

    // The worker's own.
    std::vector<job> quick_jobs_;
    std::vector<ata_order> orders_;  // of quick_jobs_
    u64 first_finished_ns_ = 0;      // of those that are unacknowledged
    bool sync_owed_ = false;
    bool syncs_are_slow_ = true;

    thread worker_;
};

}  // namespace tarvo::machine
