/*
 * Simulates the controller that carries a cache module's memory through a loss of power, along
 * with its module registers and its I2C port. At power_on() the kept state decides whether the
 * memory survives or is overwritten with noise, and the outcome stays readable. kept_ goes to the
 * storage and outlasts a power cycle, running_ starts anew with each, and fault_ bends the results
 * of both. The entry points take lock_ and the helpers rely on it being held. The port gathers a
 * transfer's bytes and hands them over in a single write().
 */
#include "machine/cache_module/backup_controller.h"

#include <cstring>
#include <mutex>
#include <numeric>
#include <utility>

namespace tarvo::machine {
namespace {

constexpr u8 FACTORY_VERSION = 20;
constexpr u8 STATE_BUSY = 0x03;
constexpr u8 REFUSED = 0x55;
constexpr u32 RESTORE_TIME = 0x5DC;

constexpr u64 ERASE_NS = 200 * NS_PER_MS;
constexpr u64 FORGETTING_NS = 100 * NS_PER_MS;
constexpr u64 BOOTLOADER_START_NS = 520 * NS_PER_MS;
constexpr u64 RECORD_NS = 3 * NS_PER_MS;
constexpr u64 APPLICATION_START_NS = 4 * NS_PER_SECOND;

// Where the memory is lost its start isn't: it may take long to fade, and a transfer that breaks off has moved it. That
// makes the rest look worth believing.
constexpr size_t ONE_PART_SURVIVES_IN = 512;

u8 byte_of_count(u16 count, bool high)
{
    return high ? count >> 8 : count & 0xFF;
}

}  // namespace

backup_controller::backup_controller(module_storage &storage)
    : storage_(storage), kept_(storage.stored_state()), files_damaged_(storage.found_damaged())
{
    if (kept_.version == 0)
        kept_.version = FACTORY_VERSION;
}

backup_controller::~backup_controller()
{
    if (!kept_.is_armed())
        storage_.discard_memory();
}

// ---- Power

bool backup_controller::is_charged() const
{
    return !fault_.no_source && clock_ns() >= running_.charged_at_ns;
}

void backup_controller::spoil_memory()
{
    // The noise's length is odd, so that no two blocks of the memory get the same bytes.
    static const std::vector<u8> noise = [] {
        // The low bits of such a generator repeat after a few steps, so each byte comes from the
        // top. The fixed seed gives the same noise in every run.
        std::vector<u8> bytes(64 * KiB + 1);
        u32 state = 1;
        for (u8 &byte : bytes)
            byte = (state = state * 1664525 + 1013904223) >> 24;
        return bytes;
    }();

    const std::span<u8> memory = storage_.memory();
    // Of 1 GiB the first 2 MiB stay as they were. The noise is repeated over the rest, and the
    // last piece is cut to what is left.
    for (std::span<u8> rest = memory.subspan(memory.size() / ONE_PART_SURVIVES_IN); !rest.empty();) {
        const size_t bytes = std::min(rest.size(), noise.size());
        memcpy(rest.data(), noise.data(), bytes);
        rest = rest.subspan(bytes);
    }
}

void backup_controller::fail_backup(flash_backup_status why)
{
    // Replaces the events instead of adding to them: a backup that failed must not also show as
    // restored.
    kept_.power_events = PIC_BACKUP_BEGUN;
    kept_.backup_status = why;
    kept_.failures++;
}

// Plays the loss of power and the return in one go, at the return. It needs the charge and erase
// times of the session that has ended, so running_ must not have been replaced yet.
void backup_controller::back_up_and_restore()
{
    // The first cause that applies wins: an empty source hides a running erase, which in turn
    // hides missing flash. Only without these does the requested backup result count.
    const flash_backup_status outcome = !is_charged()                     ? BACKUP_SOURCE_DEPLETED
                                        : erase_status() == ERASE_RUNNING ? BACKUP_INSUFFICIENT_BLOCKS
                                        : fault_.flash_missing            ? BACKUP_HARDWARE_ERROR
                                                                          : fault_.backup;
    if (outcome != BACKUP_SUCCESS) {
        kept_.flash_was_missing = fault_.flash_missing;
        fail_backup(outcome);
        return spoil_memory();
    }

    kept_.backups++;
    kept_.power_events = PIC_RESTORED;
    // The flash now holds the backup, whether or not the restore below succeeds.
    kept_.erase_needed = true;
    kept_.restore_status = fault_.restore;
    kept_.restore_time = RESTORE_TIME;
    if (fault_.restore == RESTORE_SUCCESS)
        return;
    // A failed restore counts here although the backup itself went into backups, so both counters
    // go up.
    kept_.failures++;
    if (fault_.restore != RESTORE_ECC_ERROR)  // with that one it has gone on to its end
        kept_.restore_time = fault_.restore == RESTORE_TIMEOUT ? RESTORE_TIMED_OUT : RESTORE_NEVER_RAN;
    spoil_memory();
}

void backup_controller::power_on()
{
    std::lock_guard guard(lock_);
    // Asked first, because the next lines wipe the state of the last session. A controller whose
    // update was never finished has no application to save the memory, so it counts as not armed.
    const bool was_armed = kept_.is_armed() && !kept_.application_damaged;
    kept_.preservation_pin = kept_.power_events = 0;
    kept_.backup_status = kept_.restore_status = 0;
    kept_.restore_time = RESTORE_NEVER_RAN;

    // Damaged files are reported once, at the first power_on() after they were found, and take
    // precedence over both other outcomes.
    if (std::exchange(files_damaged_, false))
        fail_backup(BACKUP_METADATA_ERROR);
    else if (was_armed)
        back_up_and_restore();
    else
        spoil_memory();
    storage_.store(kept_);
    // Comes last, as the backup above is judged by the old times. A charge time of 0 means charged
    // from the start; an erase or a half-received update is forgotten.
    running_ = {.charged_at_ns = fault_.charge_ns ? clock_ns() + fault_.charge_ns : 0};
}

void backup_controller::note_brownout()
{
    // Adds to the events, so an earlier PIC_RESTORED stays visible. The memory itself isn't
    // touched.
    kept_.power_events |= PIC_BACKUP_BEGUN | PIC_BROWNOUT;
    kept_.erase_needed = true;
    kept_.brownouts++;
}

// ---- The registers in the module's window

flash_erase_status backup_controller::erase_status() const
{
    // Zero stands for no erase requested since power came on. After a request the status is
    // running for 200 ms and then whatever fault_ holds as the result.
    if (running_.erased_at_ns == 0)
        return ERASE_UNCHANGED;
    return clock_ns() < running_.erased_at_ns ? ERASE_RUNNING : fault_.erase;
}

u32 backup_controller::flash_flags() const
{
    return FLASH_STATUS_VALID | (kept_.backup_status != BACKUP_SUCCESS ? FLASH_BACKUP_FAILED : 0) |
           (kept_.power_events & PIC_RESTORED ? FLASH_RESTORED : 0) | (kept_.erase_needed ? FLASH_ERASE_NEEDED : 0);
}

u32 backup_controller::read_module_register(u32 offset)
{
    std::lock_guard guard(lock_);
    switch (offset) {
    case MODULE_PRESERVATION_PIN:
        return kept_.preservation_pin;
    case MODULE_FLASH_ABSENT_PIN:
        return fault_.flash_missing;
    case MODULE_FLASH_FLAGS:
        return flash_flags();
    case MODULE_RESTORE_TIME:
        return kept_.restore_time;
    case MODULE_ERASE_STATUS:
        return erase_status();
    case MODULE_BACKUP_STATUS:
        return kept_.backup_status;
    case MODULE_RESTORE_STATUS:
        return kept_.restore_status;
    case MODULE_BACKUP_MIB:
        return running_.backup_MiB;
    default:
        return 0;
    }
}

void backup_controller::write_module_register(u32 offset, u32 value)
{
    std::lock_guard guard(lock_);
    // What fits no branch is dropped: a backup size above the memory's leaves the old one, and a
    // reset counts as a brownout only while the preservation pin is set. The erase command just
    // sets its end time; erase_needed stays until it is cleared over I2C.
    if (offset == MODULE_PRESERVATION_PIN)
        kept_.preservation_pin = value != 0;
    else if (offset == MODULE_BACKUP_MIB && value <= storage_.memory().size() / MiB)
        running_.backup_MiB = value;
    else if (offset == MODULE_COMMAND && value == MODULE_ERASE_FLASH)
        running_.erased_at_ns = clock_ns() + ERASE_NS;
    else if (offset == MODULE_COMMAND && value == MODULE_RESET && kept_.preservation_pin)
        note_brownout();
    storage_.store(kept_);
}

// ---- The application's I2C registers

u8 backup_controller::status_1() const
{
    // Foreign flash hides the power events, but not the charge and idle bits.
    return (fault_.flash_is_foreign ? 0 : kept_.power_events) | (is_charged() ? 0 : PIC_NOT_CHARGED) |
           (fault_.not_idle || clock_ns() < running_.idle_at_ns ? STATE_BUSY : PIC_STATE_IDLE);
}

u8 backup_controller::status_3() const
{
    const u8 flash = kept_.erase_needed ? PIC_ERASE_NEEDED : 0;
    // Without a source nothing can be said of its charge, so the charge and error bits are left
    // out.
    if (fault_.no_source)
        return flash | PIC_NO_SOURCE;
    return flash | (is_charged() ? PIC_CHARGED : PIC_CHARGING) |
           (fault_.charge_error || fault_.charger_failure ? PIC_CHARGE_ERROR : 0) |
           (fault_.previous_charge_error ? PIC_PREVIOUS_CHARGE_ERROR : 0);
}

u8 backup_controller::read_in_application(unsigned number) const
{
    // Tried before the switch, since the number stands for the charger only while a charge error
    // shows. Otherwise it goes on to the switch like any other register.
    if (number == PIC_CHARGER_STATUS && status_3() & PIC_CHARGE_ERROR)
        return fault_.charger_failure ? PIC_CHARGER_FAILED : 0;

    switch (number) {
    case PIC_STATUS_1:
        return status_1();
    case PIC_STATUS_2:
        return fault_.no_source ? PIC_OPEN_CIRCUIT : 0;
    case PIC_STATUS_3:
        return status_3();
    case PIC_TEMPERATURE:
    case PIC_TEMPERATURE_HISTORY + 1 ... PIC_TEMPERATURE_HISTORY + PIC_TEMPERATURE_HISTORY_REGISTERS - 1:
        return fault_.no_source ? 0 : fault_.temperature;
    case PIC_VERSION:
        return kept_.version;
    case PIC_IMAGE_ID:
        return PIC_APPLICATION;
    case PIC_BACKUP_COUNT ... PIC_BACKUP_COUNT + 1:
        // The high byte has the lower register number: a count of 300 reads as 0x01, then 0x2C.
        return byte_of_count(kept_.backups, number == PIC_BACKUP_COUNT);
    case PIC_FAILURE_COUNT ... PIC_FAILURE_COUNT + 1:
        return byte_of_count(kept_.failures, number == PIC_FAILURE_COUNT);
    case PIC_BROWNOUT_COUNT ... PIC_BROWNOUT_COUNT + 1:
        return byte_of_count(kept_.brownouts, number == PIC_BROWNOUT_COUNT);
    case PIC_FLASH_STATUS:
        return kept_.flash_was_missing ? PIC_FLASH_WAS_MISSING : 0;
    default:
        return 0;
    }
}

void backup_controller::write_in_application(unsigned number, u8 value)
{
    // These bits are acknowledged by writing them, apart from PIC_BROWNOUT, which reports a new
    // brownout. A value acts on one branch only, so PIC_RESTORED together with PIC_BROWNOUT just
    // clears.
    if (number == PIC_STATUS_1 && value & PIC_RESTORED) {
        kept_.power_events = kept_.backup_status = 0;
        // status_1() shows busy for the next 100 ms, so a host has to wait for idle again after
        // clearing the events.
        running_.idle_at_ns = clock_ns() + FORGETTING_NS;
    } else if (number == PIC_STATUS_1 && value & PIC_BROWNOUT) {
        note_brownout();
    } else if (number == PIC_STATUS_3 && value & PIC_ERASE_NEEDED) {
        kept_.erase_needed = false;
    } else if (number == PIC_FLASH_STATUS && value & PIC_FLASH_WAS_MISSING) {
        kept_.flash_was_missing = false;
    }
}

// ---- The bootloader

bool backup_controller::in_bootloader() const
{
    const u64 now_ns = clock_ns();
    // Each handover has a delay in which the old side still answers: the application for 520 ms
    // after the key, the bootloader for 4 s after the start order. With both times at 0,
    // application_damaged alone decides.
    return kept_.application_damaged ? now_ns >= running_.bootloader_at_ns : now_ns < running_.application_at_ns;
}

u8 backup_controller::read_in_bootloader(unsigned number) const
{
    if (number == PIC_IMAGE_ID)
        return PIC_BOOTLOADER;
    // While the record is still being written this falls through to 0, which tells a host that
    // polls to ask again, unlike REFUSED.
    if (number == PIC_PROGRAM_DATA && clock_ns() >= running_.record_done_at_ns)
        return running_.record_accepted ? PIC_ACCEPTED : REFUSED;
    if (number == PIC_PROGRAM_DONE)
        return running_.completion_accepted ? PIC_ACCEPTED : REFUSED;
    return 0;
}

// The key begins an update anew, also in the bootloader.
void backup_controller::take_key(std::span<const u8> bytes)
{
    if (bytes.size() != sizeof(pic_key_block) || fault_.ignores_key ||
        memcmp(bytes.data(), TARVO_BOOTLOADER_KEY, sizeof(pic_key_block::key)) != 0)
        return;

    // Building running_ afresh drops the record count, the end-of-file mark and the last answers,
    // while the charge goes on. in_bootloader() is evaluated here with the old times, before the
    // application is marked as damaged; afterwards it would give another answer.
    running_ = {.charged_at_ns = running_.charged_at_ns,
                .bootloader_at_ns = in_bootloader() ? 0 : clock_ns() + BOOTLOADER_START_NS,
                .new_version = bytes.back()};
    // Kept across power cycles, so an update that breaks off leaves the controller in its
    // bootloader until one is completed.
    kept_.application_damaged = true;
    programmed_.clear();
}

bool backup_controller::take_record(std::span<const u8> record)
{
    // Refused records don't raise the count, so repeats are refused too until the refusals run
    // out. With 3 records before refusal and 2 refusals, the fourth record fails twice and passes
    // at the third attempt.
    const bool told_to_refuse = running_.records == fault_.records_before_refusal && fault_.refusals != 0;
    fault_.refusals -= told_to_refuse;
    // A record that arrives before the last one is done is refused as well. The length is checked
    // before the type is read, and the record must have at least one byte.
    running_.record_accepted = !told_to_refuse && clock_ns() >= running_.record_done_at_ns &&
                               record.size() == HEX_RECORD_FRAME_BYTES + record[0] &&
                               std::accumulate(record.begin(), record.end(), 0) % 256 == 0 &&
                               record[HEX_RECORD_TYPE_AT] <= HEX_END_OF_FILE;
    // Refused records take their 3 ms too, so a repeat has to wait just as long.
    running_.record_done_at_ns = clock_ns() + RECORD_NS;
    if (!running_.record_accepted)
        return false;

    running_.records++;
    // Only the latest accepted record counts: data sent after an end-of-file record takes the mark
    // away again.
    running_.end_of_file_seen = record[HEX_RECORD_TYPE_AT] == HEX_END_OF_FILE;
    // Leaves out the head and the checksum. The address is ignored, so the bytes are kept in the
    // order they came.
    programmed_.insert(programmed_.end(), record.begin() + HEX_RECORD_DATA_AT, record.end() - 1);
    return true;
}

void backup_controller::start_application()
{
    // Without an end-of-file record the order is refused and the bootloader stays, ready for more
    // records.
    running_.completion_accepted = running_.end_of_file_seen;
    if (!running_.completion_accepted || fault_.stays_in_bootloader)
        return;
    running_.application_at_ns = clock_ns() + APPLICATION_START_NS;
    kept_.application_damaged = false;
    // The version sent with the key takes effect only now, so an abandoned update never shows it.
    kept_.version = running_.new_version;
}

// The firmware looks here every 25 seconds, which is often enough to release the files.
u8 backup_controller::read(unsigned number)
{
    std::lock_guard guard(lock_);
    storage_.release_unused_files();
    return in_bootloader() ? read_in_bootloader(number) : read_in_application(number);
}

bool backup_controller::write(unsigned number, std::span<const u8> bytes)
{
    std::lock_guard guard(lock_);
    // In the application the same number is an ordinary register, so this holds for the bootloader
    // alone. Only an accepted record makes write() return true.
    if (in_bootloader() && number == PIC_PROGRAM_DATA)
        return take_record(bytes);

    if (number == PIC_KEY) {
        take_key(bytes);
    } else if (!in_bootloader()) {
        // One transfer fills consecutive registers, starting from the first number.
        for (const u8 value : bytes)
            write_in_application(number++, value);
    } else if (number == PIC_PROGRAM_DONE && bytes[0] == PIC_START_APPLICATION) {
        start_application();
    }
    storage_.store(kept_);
    return false;
}

// ---- From outside

void backup_controller::misbehave(const backup_fault &fault)
{
    std::lock_guard guard(lock_);
    fault_ = fault;
    // Charging starts over from this moment, also where the source was already full.
    running_.charged_at_ns = fault.charge_ns ? clock_ns() + fault.charge_ns : 0;
    // Taking the fault back later doesn't undo this; it takes a completed update.
    kept_.application_damaged |= fault.stays_in_bootloader;
    storage_.store(kept_);
}

bool backup_controller::armed()
{
    std::lock_guard guard(lock_);
    return kept_.is_armed();
}

std::vector<u8> backup_controller::programmed()
{
    std::lock_guard guard(lock_);
    return programmed_;
}

// ---- The I2C side

void backup_controller_port::start()
{
    i2c_registers::start();
    // Drops the bytes of a transfer that never reached its stop.
    written_.clear();
}

// Keys and records are checked by their length, so the bytes are held back until stop() can pass
// them on whole. Only the first register number is needed, as write() counts on from there.
void backup_controller_port::write_register(unsigned number, u8 value)
{
    if (written_.empty())
        first_written_ = number;
    written_.push_back(value);
}

bool backup_controller_port::stop()
{
    // Emptied before the call, so a second stop() sends nothing. The test for emptiness also
    // guards write(), which reads the first byte unchecked.
    const std::vector<u8> bytes = std::exchange(written_, {});
    return !bytes.empty() && controller_.write(first_written_, bytes);
}

}  // namespace tarvo::machine
