// A volume beside a plain model of it: random overlapping reads and writes, each read checked against what the
// writes allow, and a check of the disks themselves.
#pragma once
#include "host/management.h"
#include "tests/support/rig.h"

#include <optional>

namespace tarvo::test {

// How many members of a row hold data of their own.
unsigned data_strips_of(const host::volume_info &volume);

// The layout, worked out apart from the firmware: the member slot of a row's parity or of one of its data strips. The
// request says how the parity turns.
unsigned parity_slot_of(const host::volume_info &volume, u64 row, const host::volume_request &request = {});
unsigned data_slot_of(const host::volume_info &volume, u64 row, unsigned strip,
                      const host::volume_request &request = {});

struct workload {
    u64 seed = 1;
    unsigned commands = 200;  // of each thread
    unsigned threads = 2;
    unsigned depth = 8;  // commands that a thread keeps outstanding
    u32 longest = 0;     // blocks of a command; 0: as many as the host allows
    unsigned write_percent = 50;
};

class volume_model {
public:
    // Creates the volume and makes it a SCSI device. Disk n of the rig must be drive n, and blank where it lies.
    volume_model(rig &machine, const host::volume_request &request);

    unsigned unit() const { return volume_.unit; }
    const host::volume_info &info() const { return volume_; }

    // Any failed command or wrong block fails the test.
    void run(const workload &load);
    void write(u64 block, u32 count);
    void fill() { write(0, u32(volume_.blocks)); }

    // Reads the whole volume and checks it.
    bytes read_all();

    // With nothing outstanding: every block stands where the layout puts it, on every copy, and every row XORs to
    // zero. A drive that is `missing` is not looked at, but the others must then add up to what it should hold.
    testing::AssertionResult disks_agree(std::optional<unsigned> missing = {});

    // What the member in a slot should hold, by what the volume reads as.
    bytes expected_image(unsigned slot) { return expected_image(slot, read_all()); }

    unsigned data_strips() const { return data_strips_of(volume_); }
    unsigned parity_slot(u64 row) const { return parity_slot_of(volume_, row, request_); }
    unsigned data_slot(u64 row, unsigned strip) const { return data_slot_of(volume_, row, strip, request_); }

private:
    // Times are counts of events. A write is over for a block once a later one, begun after its end, has ended too.
    struct write_record {
        u64 began;
        u64 ended;
    };
    struct command;

    void run_thread(const workload &load, unsigned number);
    void begin(command &it);
    void end(command &it);
    void check_block(const u8 *data, u64 block, u64 not_ended_before);
    bytes expected_image(unsigned slot, const bytes &contents) const;

    rig &machine_;
    const host::volume_request request_;
    host::volume_info volume_;

    leaf_lock lock_;
    u64 clock_ = 0;
    std::vector<write_record> writes_{{0, 0}};  // number 0 stands for the blank disks
    std::vector<u64> latest_begin_;             // by block, of the writes that have ended
    bool failed_ = false;
};

// Drives 0 to count - 1.
std::vector<unsigned> first_drives(unsigned count);

}  // namespace tarvo::test
