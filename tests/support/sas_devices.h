// Devices that no board here has: SAS disks, tapes and expanders. sas_port.h connects them.
//
// They answer as their standards say, from bytes of their own and not from the firmware's layouts. Set their fields
// before they are attached; afterwards hold `interrupts_off` to read or change anything.
#pragma once
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "firmware/records/requests/physical_request.h"
#include "platform/types.h"

namespace tarvo::test {

using bytes = std::vector<u8>;

struct sas_command {
    bytes cdb;        // or the frame of an SMP request
    bytes data;       // that came with it
    u32 room = 0;     // for the answer
    u64 time_ns = 0;  // when it arrived
    unsigned port = 0;

    u8 opcode() const { return cdb[0]; }
};

struct sas_answer {
    bytes data;
    u8 status = 0;
    u32 sense = 0;                        // key, code and qualifier as 0xKKCCQQ
    iop_code transport_error = IOP_GOOD;  // an IOP_ code, for a command that never reached its end
    bool lost = false;                    // it stays outstanding until it is aborted
    std::optional<u32> block;             // that the sense data names
    bool deferred = false;                // the sense data is about an earlier command, and this one wasn't carried out
    u64 delay_ns = 0;                     // until the controller gets it

    static sas_answer check(u32 sense, std::optional<u32> block = {})
    {
        return {.status = 2, .sense = sense, .block = block};
    }
};

constexpr u32 BECOMING_READY = 0x020401;
constexpr u32 START_REQUIRED = 0x020402;
constexpr u32 NOTIFY_REQUIRED = 0x020411;
constexpr u32 SANITIZE_IN_PROGRESS = 0x02041B;
constexpr u32 SANITIZE_FAILED = 0x033103;
constexpr u32 UNRECOVERED_READ = 0x031100;
constexpr u32 INTERNAL_FAILURE = 0x044400;
constexpr u32 UNKNOWN_OPCODE = 0x052000;
constexpr u32 BLOCK_OUT_OF_RANGE = 0x052100;
constexpr u32 BAD_CDB_FIELD = 0x052400;
constexpr u32 BAD_PARAMETER = 0x052600;
constexpr u32 WAS_RESET = 0x062900;

struct link_counters {
    u32 invalid_dwords = 0;
    u32 disparity_errors = 0;
    u32 losses_of_sync = 0;
    u32 reset_problems = 0;
};

class sas_device {
public:
    enum class kind { sas, sata, enclosure, expander };

    explicit sas_device(kind what);
    virtual ~sas_device() = default;

    kind what;
    u64 address;        // of port 0; port 1 has the next
    u8 link_rate = 10;  // 6 Gbit/s
    std::string vendor = "ORVEXA";
    std::string product;
    std::string revision = "0001";

    // Sees each command first, and may answer in the device's place. It must not sleep.
    std::function<std::optional<sas_answer>(const sas_command &)> script;

    // Sees each answer last, and may garble it.
    std::function<void(sas_answer &)> garble;

    bool ignores_aborts = false;  // of a single command

    std::vector<sas_command> history;
    unsigned resets = 0;

    // The commands with this operation code or, of an expander, this function.
    std::vector<sas_command> received(u8 code) const;

    sas_answer take(const sas_command &command);
    virtual void reset() { resets++; }

protected:
    virtual sas_answer execute(const sas_command &command) = 0;
};

// What every SCSI device has: inquiry data, mode and log pages, and a unit attention after each reset.
class scsi_target : public sas_device {
public:
    scsi_target(kind what, u8 peripheral, std::string product);

    // The four versions of a page, each from its page code on.
    struct mode_page {
        bytes current, changeable, defaults, saved;
    };

    u8 peripheral;
    std::string serial_number;
    bytes inquiry_tail = bytes(60);  // bytes 36 to 95
    std::map<u8, bytes> vpd_pages;   // without their headers, and beside the serial number and the name
    std::map<u8, bytes> log_pages;   // without their headers
    std::map<std::pair<u8, u8>, mode_page> mode_pages;  // by page and subpage
    unsigned luns = 1;
    u32 unit_attention = WAS_RESET;

    // Gives the device a page of `length` parameter bytes, zero but for the first, of which some bits can be changed.
    mode_page &add_mode_page(u8 code, u8 length, u8 first_byte, u8 changeable_bits);
    mode_page &mode(u8 code) { return mode_pages.at({code, 0}); }

    void reset() override;

protected:
    sas_answer execute(const sas_command &command) override;
    virtual sas_answer execute_own(const sas_command &command);
    virtual std::optional<bytes> log_page(u8 code) const;

private:
    sas_answer inquiry(const bytes &cdb) const;
    sas_answer mode_sense(const bytes &cdb) const;
    sas_answer mode_select(const sas_command &command);
    sas_answer log_sense(const bytes &cdb) const;
};

class sas_disk : public scsi_target {
public:
    sas_disk();

    u64 blocks = 65536 + 16384;
    u32 block_bytes = 512;
    u8 physical_exponent = 0;
    u16 lowest_aligned_block = 0;

    bool started = true;
    u64 spin_up_ns = 1'500'000'000;
    bool waits_for_notify = false;  // it takes a start, but stands still until its link is reset

    u64 answers_start_after_ns = 0;  // a START UNIT without IMMED takes this long

    // What it says of its health. Page 0x15 is there once `scan_results` has a value.
    struct exceptions {
        u8 asc = 0, ascq = 0;
        u8 temperature = 30, limit = 60, highest = 35;
        u32 power_on_minutes = 0;
    } health;
    struct scan_result {
        u64 block;
        u8 reassign_status;
    };
    std::optional<std::vector<scan_result>> scan_results;
    unsigned defects = 0;

    // The service actions of SANITIZE that it has. One that it has begun goes on whatever becomes of the controller.
    std::vector<u8> sanitize_actions;
    u64 sanitize_ns = 10'000'000'000;
    bool sanitize_fails = false;
    enum class sanitizing { no, running, failed } sanitize_state = sanitizing::no;
    u64 sanitize_start_ns = 0;  // may lie before the clock's 0

    link_counters counters[2];  // by port
    std::map<u64, bytes> written;

    // Behind the port driver's translation, so it still takes SCSI commands.
    void become_sata();

    void set_rotation_rate(u16 rpm);
    bool write_cache_enabled();

protected:
    sas_answer execute(const sas_command &command) override;
    sas_answer execute_own(const sas_command &command) override;
    std::optional<bytes> log_page(u8 code) const override;

private:
    sas_answer sanitize(const sas_command &command);
    sas_answer report_opcode(const bytes &cdb) const;
    u32 not_ready(u64 now_ns) const;
    sas_answer read_capacity(bool long_form) const;
    sas_answer transfer(const sas_command &command);
    sas_answer log_select(const sas_command &command);
    bytes port_log() const;
    bytes scan_log() const;

    u64 ready_at_ns_ = 0;
};

class sas_tape : public scsi_target {
public:
    sas_tape();
};

// Unless it is told otherwise, phy 0 leads upstream. Every other starts as the bay of its own number.
class sas_expander : public sas_device {
public:
    explicit sas_expander(unsigned phy_count = 8);

    static constexpr u8 DIRECT = 0, SUBTRACTIVE = 1, TABLE = 2;

    struct phy {
        u8 routing = DIRECT;
        u8 connector_type = 0x20;
        u8 element_index = 0;
        u8 slot = 0;
        std::string connector_name;  // a switch's two characters
        bool vacant = false;         // it belongs to another zone
        link_counters counters;
        sas_device *attached = nullptr;  // kept by the port
        unsigned link_resets = 0;
    };
    std::vector<phy> phys;

    // The phys that lead upstream form one port: `uplink_width` phys from `first_uplink` on, to as many of the
    // controller.
    unsigned first_uplink = 0, uplink_width = 1;

    bool long_responses = true;  // false: an expander of the first generation, which refuses lengths in a request
    bool zoning = false;
    u64 enclosure_id;
    std::string component_vendor = "ORVEXA";
    u16 component_id = 0;

protected:
    sas_answer execute(const sas_command &command) override;

private:
    bytes general() const;
    bytes manufacturer() const;
    bytes discover(const phy &asked) const;
};

}  // namespace tarvo::test
