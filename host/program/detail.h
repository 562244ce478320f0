// What `devices` and `detail` say. Both are put together from sections, so that each subject can keep its own in its
// own file: declare it here, and name it in its table at the end of devices.cpp or of detail.cpp.
#pragma once
#include "host/management.h"
#include "host/program/installation.h"

namespace tarvo::host {

// All about one device: facts under their labels, and below them what a person has to do.
class device_report {
public:
    explicit device_report(installation &of) : machine(of) {}

    void add(const std::string &label, const std::string &text);
    void advise(const std::string &text);
    std::string text() const { return facts_ + advice_; }

    installation &machine;

private:
    std::string facts_;
    std::string advice_;
};

// Of a disk that the controller has failed or refused.
std::string reason_of_failure(installation &machine, unsigned drive);

// ---- Sections of `detail`. A drive's are also asked about a disk that the controller has failed or refused.

using controller_section = void (*)(device_report &);
using volume_section = void (*)(device_report &, const volume_info &);
using drive_section = void (*)(device_report &, unsigned drive);

void describe_place(device_report &report, unsigned drive);

// ---- Sections of `devices`. Each gives an empty text when it has nothing to say.

// Words such as "rebuilt=40%" for the end of a row.
using volume_remark = std::string (*)(const volume_info &);
using drive_remark = std::string (*)(unsigned drive);

// Whole lines for below the table.
using table_note = std::string (*)();

std::string progress_remark(const volume_info &volume);
std::string import_note();

void describe_health(device_report &report, unsigned drive);
std::string health_remark(unsigned drive);

void describe_erase(device_report &report, unsigned drive);
void describe_new_firmware(device_report &report, unsigned drive);
std::string erase_remark(unsigned drive);

// "ERASING", "ERASED", or null.
const char *erase_state_name(unsigned drive);

// What `wait` is still waiting for; empty once the disk is erased. Throws when it never will be.
std::string erase_pending(unsigned drive);

// The same for new firmware, which is looked for only when the controller starts.
std::string flash_pending(unsigned drive);
bool waits_for_load(unsigned drive);

}  // namespace tarvo::host
