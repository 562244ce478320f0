// The answers of the scripted devices, laid out by the byte offsets of the SCSI, SES and SMP standards.
#include "tests/support/sas_devices.h"

#include <algorithm>
#include <utility>

#include "firmware/protocol/devices/scsi.h"
#include "tests/support/sas_bytes.h"

namespace tarvo::test {
namespace {

// The order in which both the expander's phy error log and the disk's port log send these counts.
std::vector<u32> in_order(const link_counters &counters)
{
    return {counters.invalid_dwords, counters.disparity_errors, counters.losses_of_sync, counters.reset_problems};
}

// Steps of 0x100 leave the low byte free for addresses derived from a device's own: port_log()
// adds the port number, and an expander's enclosure id adds 0x3E. The first address ends in
// A00100, from which scsi_target makes the serial number SAS1.
u64 next_address()
{
    static u64 made = 0;
    return 0x5000C50000A00000 + ++made * 0x100;
}

}  // namespace

sas_device::sas_device(kind of_kind) : what(of_kind), address(next_address()) {}

// An SMP request has its function in byte 1, after the frame type, while a SCSI CDB starts with
// the opcode. The comparison serves as that index.
std::vector<sas_command> sas_device::received(u8 code) const
{
    std::vector<sas_command> found;
    std::ranges::copy_if(history, std::back_inserter(found),
                         [&](const sas_command &command) { return command.cdb[what == kind::expander] == code; });
    return found;
}

// The command enters the history before the script runs, so a script can count it there. A script
// that returns nothing leaves the command to execute(), and `garble` may alter the answer from
// either source.
sas_answer sas_device::take(const sas_command &command)
{
    history.push_back(command);
    // The history keeps at most 512 bytes of data; script and execute() get the full command.
    history.back().data.resize(std::min<size_t>(command.data.size(), 512));
    const std::optional<sas_answer> scripted = script ? script(command) : std::nullopt;
    sas_answer answer = scripted ? *scripted : execute(command);
    if (garble)
        garble(answer);
    return answer;
}

// ---- Any SCSI device

scsi_target::scsi_target(kind of_kind, u8 type, std::string name)
    : sas_device(of_kind), peripheral(type), serial_number("SAS" + std::to_string(address >> 8 & 0xFFF))
{
    product = std::move(name);
}

// `length` leaves out the two header bytes, as in the page itself. add_mode_page(0x08, 18, 0x04,
// 0x05) makes a 20-byte page whose byte 2 is 0x04, with bits 0 and 2 open to change. The reference
// returned lets a caller open further bytes.
scsi_target::mode_page &scsi_target::add_mode_page(u8 code, u8 length, u8 first_byte, u8 changeable_bits)
{
    bytes values(2 + length);
    values[0] = code;
    values[1] = length;
    bytes changeable = values;
    values[2] = first_byte;
    changeable[2] = changeable_bits;
    return mode_pages[{code, 0}] = {values, changeable, values, values};
}

// Values that were selected without being saved are lost here, and the next ordinary command is
// refused with the unit attention.
void scsi_target::reset()
{
    sas_device::reset();
    unit_attention = WAS_RESET;
    for (auto &[code, page] : mode_pages)
        page.current = page.saved;
}

sas_answer scsi_target::execute(const sas_command &command)
{
    const bytes &cdb = command.cdb;
    // These three are answered even while a unit attention is pending, as the SCSI standard asks,
    // so they come before the check for it.
    switch (command.opcode()) {
    case SCSI_INQUIRY:
        return inquiry(cdb);
    case SCSI_REPORT_LUNS: {
        // The list length fills the first four bytes and four reserved ones follow: two units give
        // 00 00 00 10 00 00 00 00. In its own entry a unit number sits in the first two bytes,
        // hence the shift by 48.
        bytes list = big_endian(u64{8 * luns} << 32, 8);
        for (u64 lun = 0; lun < luns; lun++)
            append(list, big_endian(lun << 48, 8));
        return up_to(load_be32(&cdb[6]), list);
    }
    case SCSI_REQUEST_SENSE: {
        // A sense value packs key, ASC and ASCQ into three bytes: 0x062900 would put 6 in byte 2,
        // 0x29 in byte 12 and 0 in byte 13. Reading it clears it, and with nothing pending the key
        // is 0.
        const bytes code = big_endian(std::exchange(unit_attention, 0), 3);
        return up_to(cdb[4], {0x70, 0, code[0], 0, 0, 0, 0, 10, 0, 0, 0, 0, code[1], code[2], 0, 0, 0, 0});
    }
    }

    // Reported once and then forgotten. The command that meets it isn't carried out and has to be
    // sent again.
    if (unit_attention)
        return sas_answer::check(std::exchange(unit_attention, 0));
    switch (command.opcode()) {
    case SCSI_MODE_SENSE_6:
        return mode_sense(cdb);
    case SCSI_MODE_SELECT_6:
        return mode_select(command);
    case SCSI_LOG_SENSE:
        return log_sense(cdb);
    default:
        return execute_own(command);
    }
}

sas_answer scsi_target::execute_own(const sas_command &command)
{
    return command.opcode() == SCSI_TEST_UNIT_READY ? sas_answer{} : sas_answer::check(UNKNOWN_OPCODE);
}

sas_answer scsi_target::inquiry(const bytes &cdb) const
{
    const u16 allocation = load_be16(&cdb[3]);
    // Bit 0 of byte 1 asks for a vital product data page; without it the page code must be 0.
    if (!(cdb[1] & 1)) {
        // Byte 4 counts what follows it: 31 for the 36 fixed bytes, plus the tail.
        bytes data{peripheral, 0, 6, 2, static_cast<u8>(31 + inquiry_tail.size()), 0, 0, 2};
        data.resize(36);
        put_text(data, 8, 8, vendor);
        put_text(data, 16, 16, product);
        put_text(data, 32, 4, revision);
        append(data, inquiry_tail);
        return cdb[2] == 0 ? up_to(allocation, data) : sas_answer::check(BAD_CDB_FIELD);
    }

    // Works on a copy. try_emplace leaves a page that a test has supplied as it is.
    std::map<u8, bytes> pages = vpd_pages;
    pages.try_emplace(0x80, serial_number.begin(), serial_number.end());
    pages.try_emplace(0x83, with_header(1, 3, big_endian(address, 8)));
    // Creates page 0 before the loop, so that the list names page 0 too. The map is sorted, which
    // gives the codes in ascending order.
    bytes &listed = pages[0];
    for (const auto &[code, page] : pages)
        listed.push_back(code);

    const auto page = pages.find(cdb[2]);
    return page == pages.end() ? sas_answer::check(BAD_CDB_FIELD)
                               : up_to(allocation, with_header(peripheral, cdb[2], page->second));
}

sas_answer scsi_target::mode_sense(const bytes &cdb) const
{
    // The low six bits of byte 2 are the page code; the top two choose the current, changeable,
    // default or saved values.
    const auto found = mode_pages.find({cdb[2] & 0x3F, cdb[3]});
    if (found == mode_pages.end())
        return sas_answer::check(BAD_CDB_FIELD);

    const mode_page &page = found->second;
    const bytes *by_control[] = {&page.current, &page.changeable, &page.defaults, &page.saved};
    // Four header bytes and an eight-byte block descriptor, so the page itself starts at byte 12.
    bytes data{0, 0, 0x10, 8, 0, 0x01, 0x40, 0, 0, 0, 2, 0};
    append(data, *by_control[cdb[2] >> 6]);
    // The length leaves out its own byte: the 20 bytes of page 0x08 make 32 in all, and 31 is
    // sent.
    data[0] = static_cast<u8>(data.size() - 1);
    data[12] |= 0x80;  // it can be saved
    return up_to(cdb[4], data);
}

// As strict as a real drive: no length in the header, no saveable bit, and no change to what is not changeable.
sas_answer scsi_target::mode_select(const sas_command &command)
{
    const bytes &list = command.data;
    const size_t length = command.cdb[4];
    // The order matters: list[3], the length of the block descriptors, may be read only once at
    // least four bytes are known to be there. The final 2 makes sure that sent[0] and sent[1]
    // exist.
    if (!(command.cdb[1] & 0x10) || length < 4 || length > list.size() || length < 4u + list[3] + 2)
        return sas_answer::check(BAD_CDB_FIELD);

    const bytes sent(list.begin() + 4 + list[3], list.begin() + length);
    // The whole first byte is the key, so a page sent back with the saveable bit that mode_sense()
    // sets is not found.
    const auto found = mode_pages.find({sent[0], 0});
    if (list[0] != 0 || found == mode_pages.end() || sent.size() != found->second.current.size())
        return sas_answer::check(BAD_PARAMETER);

    mode_page &page = found->second;
    // The XOR leaves the bits that differ. With 0x05 changeable, going from 0x04 to 0x00 passes,
    // but going to 0x06 touches bit 1 and is refused. Nothing is stored until the whole page has
    // passed.
    for (size_t i = 2; i < sent.size(); i++)
        if ((sent[i] ^ page.current[i]) & ~page.changeable[i])
            return sas_answer::check(BAD_PARAMETER);
    page.current = sent;
    // Without the save bit the new values last until the next reset().
    if (command.cdb[1] & 1)
        page.saved = sent;
    return {};
}

std::optional<bytes> scsi_target::log_page(u8 code) const
{
    const auto page = log_pages.find(code);
    return page == log_pages.end() ? std::nullopt : std::optional(page->second);
}

sas_answer scsi_target::log_sense(const bytes &cdb) const
{
    const u8 code = cdb[2] & 0x3F;
    // Page 0 lists itself and then each code for which log_page() has an answer, so the list
    // agrees with what a later read gets.
    std::optional<bytes> body = code == 0 ? bytes{0} : log_page(code);
    for (u8 other = 1; code == 0 && other < 0x40; other++)
        if (log_page(other))
            body->push_back(other);
    return body ? up_to(load_be16(&cdb[7]), with_header(code, 0, *body)) : sas_answer::check(BAD_CDB_FIELD);
}

// ---- The disk

sas_disk::sas_disk() : scsi_target(kind::sas, SCSI_TYPE_DISK, "SCRIPTED DISK")
{
    // inquiry_tail starts at byte 36 of the INQUIRY data, so standard offsets are reduced by 36.
    store_be16(&inquiry_tail[58 - 36], 0x0C20);  // SAS-2
    // Pages are kept without their four-byte header, which inquiry() adds; index 2 here is byte 6
    // on the wire.
    vpd_pages[0x86] = bytes(60);
    vpd_pages[0x86][2] = 0x0D;
    set_rotation_rate(10000);

    add_mode_page(0x01, 10, 0xC0, 0x04);
    add_mode_page(0x08, 18, 0x04, 0x05);
    add_mode_page(0x0A, 10, 0x00, 0x04);
    add_mode_page(0x19, 14, 0x06, 0x10);
    add_mode_page(0x1C, 10, 0x00, 0x08).changeable[3] = 0x0F;

    // A page with a subpage has a two-byte length that leaves out its first four bytes: 4 + 2 * 48
    // = 100 of 104 bytes. An eight-byte header precedes the two phy descriptors.
    bytes phys{0x40 | 0x19, 1, 0, 4 + 2 * 48, 0, 6, 0, 2};
    phys.resize(8 + 2 * 48);
    phys[8 + 33] = phys[8 + 48 + 33] = 0xAB;  // programmed to 6 Gbit/s, able to do 12
    mode_pages[{0x19, 1}] = {phys, phys, phys, phys};
}

// Changes the kind and adds a zeroed page; the disk goes on answering the same SCSI commands.
void sas_disk::become_sata()
{
    constexpr u8 ATA_INFORMATION = 0x89;
    constexpr size_t ATA_INFORMATION_BYTES = 568;
    what = kind::sata;
    vpd_pages[ATA_INFORMATION] = bytes(ATA_INFORMATION_BYTES);
}

// Replaces the whole page. 10000 becomes 27 10 in the first two bytes, and the resize fills the
// rest with zeros.
void sas_disk::set_rotation_rate(u16 rpm)
{
    bytes &page = vpd_pages[0xB1] = big_endian(rpm, 2);
    page.resize(60);
    page[3] = 3;  // 2.5 inches
}

bool sas_disk::write_cache_enabled()
{
    return mode(0x08).current[2] & 0x04;
}

// A page that a test has put in log_pages goes before the one made here from the disk's state.
std::optional<bytes> sas_disk::log_page(u8 code) const
{
    if (log_pages.contains(code))
        return scsi_target::log_page(code);
    if (code == 0x15 && scan_results)
        return scan_log();
    if (code == 0x18)
        return port_log();
    if (code != 0x2F)
        return std::nullopt;

    // The 16 in byte 3 is the parameter's length after its four-byte header: 12 bytes up to the
    // resize and 4 of power-on minutes.
    bytes page{0, 0, 3, 16, health.asc, health.ascq, health.temperature, health.limit, health.highest};
    page.resize(16);
    append(page, big_endian(health.power_on_minutes, 4));
    return page;
}

bytes sas_disk::scan_log() const
{
    bytes page{0, 0, 3, 12};
    append(page, big_endian(health.power_on_minutes, 4));
    page.resize(16);
    u16 code = 0;
    for (const scan_result &result : *scan_results) {
        append(page, big_endian(++code, 2));
        // Each result takes 24 bytes, a four-byte header and the 20 announced here. Reassign
        // status and sense key share a byte, so status 5 with key 3, a medium error, gives 0x53.
        append(page, {3, 20, 0, 0, 0, 0, static_cast<u8>(result.reassign_status << 4 | 3), 0x11, 0, 0, 0, 0, 0, 0});
        append(page, big_endian(result.block, 8));
    }
    return page;
}

// Only the Application Client page can be written, and only on a disk that has one in `log_pages`.
sas_answer sas_disk::log_select(const sas_command &command)
{
    const bytes &list = command.data;
    if (list.size() < 4 || list.size() != load_be16(&command.cdb[7]) || (command.cdb[2] & 0x3F) != 0)
        return sas_answer::check(BAD_CDB_FIELD);
    if (list[0] != 0x0F || !log_pages.contains(0x0F) || load_be16(&list[2]) != list.size() - 4)
        return sas_answer::check(BAD_PARAMETER);
    // Stored without its header, since log_sense() puts one in front.
    log_pages[0x0F].assign(list.begin() + 4, list.end());
    return {};
}

bytes sas_disk::port_log() const
{
    bytes page;
    for (u8 port = 0; port < 2; port++) {
        // The descriptor has 52 bytes, and four events of 12 bytes bring it to 100. Its own length
        // byte is therefore 96, and the parameter around it announces 104.
        bytes phy(52);
        phy[1] = port;
        store_be64(&phy[8], address + port);
        phy[50] = 12;
        for (const u32 count : in_order(counters[port])) {
            // phy[51] is the number of events so far and also serves as the code of the one being
            // added, 1 to 4.
            append(phy, big_endian(u64{++phy[51]} << 32 | count, 8));
            append(phy, bytes(4));
        }
        phy[3] = static_cast<u8>(phy.size() - 4);
        append(page, {0, static_cast<u8>(port + 1), 3, static_cast<u8>(4 + phy.size()), 6, 0, 0, 1});
        append(page, phy);
    }
    return page;
}

// Returns the sense value to refuse with, or 0 when ready. The start comes first, then the notify,
// and the spin-up time counts only when neither is missing.
u32 sas_disk::not_ready(u64 now_ns) const
{
    if (!started)
        return START_REQUIRED;
    if (waits_for_notify)
        return NOTIFY_REQUIRED;
    return now_ns < ready_at_ns_ ? BECOMING_READY : 0;
}

sas_answer sas_disk::read_capacity(bool long_form) const
{
    // The answer is the address of the last block, not the number of blocks. The short form is
    // capped at 0xFFFFFFFF, which tells the host to ask for the long one.
    bytes data = long_form ? big_endian(blocks - 1, 8) : big_endian(std::min<u64>(blocks - 1, 0xFFFFFFFF), 4);
    append(data, big_endian(block_bytes, 4));
    if (long_form) {
        // The exponent lands in byte 13: 3 with 512-byte blocks means physical blocks of 4096.
        append(data, big_endian(physical_exponent << 16 | lowest_aligned_block, 4));
        data.resize(32);
    }
    return {.data = data};
}

sas_answer sas_disk::transfer(const sas_command &command)
{
    const bytes &cdb = command.cdb;
    const bool long_form = command.opcode() >= 0x80;
    const u64 first = long_form ? load_be64(&cdb[2]) : load_be32(&cdb[2]);
    const u64 count = long_form ? load_be32(&cdb[10]) : load_be16(&cdb[7]);
    // Comparing with the room left avoids first + count, which could overflow for a 64-bit
    // address.
    if (first >= blocks || count > blocks - first)
        return sas_answer::check(BLOCK_OUT_OF_RANGE);

    sas_answer answer;
    // The low five bits are shared by the 10- and 16-byte forms: READ is 0x28 or 0x88, and both
    // give 8. VERIFY and SYNCHRONIZE CACHE match neither test below, so they get just the range
    // check.
    const u8 operation = command.opcode() & 0x1F;
    for (u64 i = 0; i < count && operation == (SCSI_READ_10 & 0x1F); i++) {
        const auto block = written.find(first + i);
        // A block that hasn't been written reads as zeros, so the map holds only what was written.
        append(answer.data, block == written.end() ? bytes(block_bytes) : block->second);
    }
    if (operation != (SCSI_WRITE_10 & 0x1F))
        return answer;

    if (command.data.size() != count * block_bytes)
        return sas_answer::check(BAD_CDB_FIELD);
    for (u64 i = 0; i < count; i++)
        written[first + i].assign(&command.data[i * block_bytes], &command.data[i * block_bytes] + block_bytes);
    return answer;
}

sas_answer sas_disk::sanitize(const sas_command &command)
{
    constexpr u8 IMMED = 0x80, OVERWRITE = 1, EXIT_FAILURE_MODE = 0x1F;
    const u8 action = command.cdb[1] & 0x1F;
    if (sanitize_actions.empty())
        return sas_answer::check(UNKNOWN_OPCODE);
    // Accepted in any state, and before the parameter list is looked at.
    if (action == EXIT_FAILURE_MODE) {
        sanitize_state = sanitizing::no;
        return {};
    }
    const bytes &list = command.data;
    // Without IMMED the command is refused. OVERWRITE must bring a pattern after its four-byte
    // header, and the other actions may not.
    if (!std::ranges::count(sanitize_actions, action) || !(command.cdb[1] & IMMED) ||
        load_be16(&command.cdb[7]) != list.size() || (action == OVERWRITE) != (list.size() > 4))
        return sas_answer::check(BAD_CDB_FIELD);
    // The pass count must not be 0, and the stated pattern length must fit the list: 8 bytes hold
    // a pattern of 4.
    if (action == OVERWRITE && ((list[0] & 0x1F) == 0 || load_be16(&list[2]) != list.size() - 4))
        return sas_answer::check(BAD_PARAMETER);
    sanitize_state = sanitizing::running;
    sanitize_start_ns = command.time_ns;
    return {};
}

// REPORT SUPPORTED OPERATION CODES, which answers only about one service action of SANITIZE.
sas_answer sas_disk::report_opcode(const bytes &cdb) const
{
    if (cdb[1] != 0x0C || cdb[2] != 2 || cdb[3] != SCSI_SANITIZE)
        return sas_answer::check(BAD_CDB_FIELD);
    // Support code 3 is followed by the CDB's size, 10, and a ten-byte usage map; code 1 means not
    // supported.
    return up_to(load_be32(&cdb[6]),
                 std::ranges::count(sanitize_actions, load_be16(&cdb[4]))
                     ? bytes{0, 3, 0, 10, SCSI_SANITIZE, u8(0xA0 | cdb[5]), 0, 0, 0, 0, 0, 0xFF, 0xFF, 0}
                     : bytes{0, 1, 0, 0});
}

// While it sanitizes it says who it is and how far it has come. After a failure it refuses whatever needs its medium.
sas_answer sas_disk::execute(const sas_command &command)
{
    const u8 opcode = command.opcode();
    const u64 spent_ns = command.time_ns - sanitize_start_ns;
    // No timer ends the operation: the first command to arrive after sanitize_ns does. The data
    // goes only if it succeeded.
    if (sanitize_state == sanitizing::running && spent_ns >= sanitize_ns) {
        sanitize_state = sanitize_fails ? sanitizing::failed : sanitizing::no;
        if (!sanitize_fails)
            written.clear();
    }

    if (sanitize_state == sanitizing::running && opcode == SCSI_REQUEST_SENSE) {
        bytes sense{0x70, 0, 2, 0, 0, 0, 0, 10, 0, 0, 0, 0, 0x04, 0x1B, 0, 0x80};
        // Progress counts in 65536ths, so halfway is 0x8000. It fits two bytes because spent_ns is
        // below sanitize_ns here.
        append(sense, big_endian(spent_ns * 65536 / sanitize_ns, 2));
        return up_to(command.cdb[4], sense);
    }
    // A pending unit attention goes to scsi_target, so it is reported ahead of the sanitize state.
    if (sanitize_state == sanitizing::no || unit_attention || opcode == SCSI_INQUIRY || opcode == SCSI_REQUEST_SENSE ||
        opcode == SCSI_REPORT_LUNS || (sanitize_state == sanitizing::failed && opcode == SCSI_SANITIZE))
        return scsi_target::execute(command);
    return sas_answer::check(sanitize_state == sanitizing::running ? SANITIZE_IN_PROGRESS : SANITIZE_FAILED);
}

sas_answer sas_disk::execute_own(const sas_command &command)
{
    const bytes &cdb = command.cdb;
    // Handled before not_ready(), since this is the command that gets a stopped disk going.
    if (command.opcode() == SCSI_START_STOP_UNIT) {
        // A second START doesn't begin the spin-up again. With a spin-up of 10 s, a START with
        // IMMED at 2 s sets 12 s, and until then other commands that need readiness are told that
        // the disk is becoming ready.
        if (!std::exchange(started, cdb[4] & 1))
            ready_at_ns_ = command.time_ns + spin_up_ns;
        if (cdb[1] & 1 || waits_for_notify)
            return {};
        ready_at_ns_ = 0;  // without IMMED it has got there when it answers
        return {.delay_ns = started ? answers_start_after_ns : 0};
    }
    if (const u32 sense = not_ready(command.time_ns))
        return sas_answer::check(sense);

    switch (command.opcode()) {
    case SCSI_READ_CAPACITY_10:
        return read_capacity(false);
    case SCSI_READ_DEFECTS_10:
        return up_to(load_be16(&cdb[7]), with_header(0, cdb[2], bytes(8 * defects)));
    case SCSI_SANITIZE:
        return sanitize(command);
    case SCSI_MAINTENANCE_IN:
        return report_opcode(cdb);
    case SCSI_LOG_SELECT:
        return log_select(command);
    case SCSI_SERVICE_ACTION_IN:
        return cdb[1] == 0x10 ? up_to(load_be32(&cdb[10]), read_capacity(true).data) : sas_answer::check(BAD_CDB_FIELD);
    case SCSI_READ_10:
    case SCSI_READ_16:
    case SCSI_WRITE_10:
    case SCSI_WRITE_16:
    case SCSI_VERIFY_10:
    case SCSI_VERIFY_16:
    case SCSI_SYNCHRONIZE_CACHE_10:
    case SCSI_SYNCHRONIZE_CACHE_16:
        return transfer(command);
    default:
        return scsi_target::execute_own(command);
    }
}

sas_tape::sas_tape() : scsi_target(kind::sas, SCSI_TYPE_TAPE, "SCRIPTED TAPE")
{
    add_mode_page(0x18, 6, 0x06, 0x10);
}

// ---- The expander. Its responses are built whole, and get their first four bytes last.

sas_expander::sas_expander(unsigned phy_count)
    : sas_device(kind::expander), phys(phy_count), enclosure_id(address + 0x3E)
{
    product = "SCRIPTED EXP";
    // Phy 0 is left out as the subtractive one. The others have element indexes one below their
    // phy number, while the slot equals it.
    for (u8 number = 1; number < phy_count; number++) {
        phys[number].element_index = number - 1;
        phys[number].slot = number;
    }
    phys[0].routing = SUBTRACTIVE;
    phys[0].connector_type = 0x02;
}

bytes sas_expander::general() const
{
    bytes response(long_responses ? 72 : 28);
    response[9] = static_cast<u8>(phys.size());
    store_be64(&response[12], enclosure_id);
    if (long_responses) {
        response[8] = response[10] = 0x80;
        response[36] = zoning ? 0x03 : 0x02;
    }
    return response;
}

bytes sas_expander::manufacturer() const
{
    bytes response(60);
    response[8] = 1;
    put_text(response, 12, 8, vendor);
    put_text(response, 20, 16, product);
    put_text(response, 36, 4, revision);
    put_text(response, 40, 8, component_vendor);
    store_be16(&response[48], component_id);
    return response;
}

bytes sas_expander::discover(const phy &asked) const
{
    bytes response(116);
    // The number comes from the position in `phys`, so `asked` must be an element of that vector
    // and not a copy.
    response[9] = static_cast<u8>(&asked - phys.data());
    store_be64(&response[16], address);
    if (asked.attached) {
        // The device type is in the high half of the byte. With nothing attached it stays 0, as do
        // rate and address.
        response[12] = asked.attached->what == kind::expander ? 0x20 : 0x10;
        response[13] = asked.attached->link_rate;
        store_be64(&response[24], asked.attached->address);
    }
    response[44] = asked.routing;
    response[45] = asked.connector_type;
    response[46] = asked.element_index;
    if (const auto *disk = dynamic_cast<const sas_disk *>(asked.attached))
        response[50] = disk->waits_for_notify;
    std::ranges::copy(asked.connector_name.substr(0, 2), &response[50]);
    response[108] = asked.slot;
    return response;
}

sas_answer sas_expander::execute(const sas_command &command)
{
    enum : u8 { REPORT_GENERAL, REPORT_MANUFACTURER, DISCOVER = 0x10, REPORT_PHY_ERROR_LOG, PHY_CONTROL = 0x91 };
    constexpr u8 RESPONSE_FRAME = 0x41, LINK_RESET = 1;
    constexpr u8 UNKNOWN_FUNCTION = 0x01, BAD_LENGTH = 0x03, NO_SUCH_PHY = 0x10, PHY_VACANT = 0x16;
    const bytes &request = command.cdb;
    const u8 function = request[1];
    const auto refuse = [&](u8 result) { return sas_answer{.data = {RESPONSE_FRAME, function, result, 0}}; };

    const bool names_phy = function >= DISCOVER;
    // Comes before the reads of bytes 8, 9 and 10 below, which a short request wouldn't have.
    // Without long responses, a request that states its own length is refused.
    if (request.size() < (function == PHY_CONTROL ? 40 : names_phy ? 12 : 4) || (!long_responses && request[3] != 0))
        return refuse(BAD_LENGTH);
    if (names_phy && request[9] >= phys.size())
        return refuse(NO_SUCH_PHY);
    // For a function that names no phy this is phy 0, which those functions don't use.
    phy &asked = phys[names_phy ? request[9] : 0];
    if (names_phy && asked.vacant && !(function == DISCOVER && (request[8] & 1)))
        return refuse(PHY_VACANT);

    // A request without a response length gets the response of the first generation, which states no length either.
    const bool long_form = long_responses && request[2] != 0;
    bytes response(4);
    switch (function) {
    case REPORT_GENERAL:
        response = general();
        break;
    case REPORT_MANUFACTURER:
        response = manufacturer();
        break;
    case DISCOVER:
        response = discover(asked);
        // The short form ends at byte 52 and so loses the slot in byte 108.
        response.resize(long_form ? response.size() : 52);
        break;
    case REPORT_PHY_ERROR_LOG:
        response.resize(12);
        for (const u32 count : in_order(asked.counters))
            append(response, big_endian(count, 4));
        break;
    case PHY_CONTROL:
        asked.link_resets += request[10] == LINK_RESET;
        // A link reset counts as the notify the disk waits for, so not_ready() then looks only at
        // its start and spin-up time.
        if (auto *disk = dynamic_cast<sas_disk *>(asked.attached); disk && request[10] == LINK_RESET)
            disk->waits_for_notify = false;
        break;
    default:
        return refuse(UNKNOWN_FUNCTION);
    }

    response[0] = RESPONSE_FRAME;
    response[1] = function;
    // The length is in dwords and leaves out the first: a DISCOVER response of 116 bytes gives 28.
    response[3] = long_form ? static_cast<u8>(response.size() / 4 - 1) : 0;
    return up_to(command.room, response);
}

}  // namespace tarvo::test
