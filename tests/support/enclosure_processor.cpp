#include "tests/support/enclosure_processor.h"

#include <algorithm>

#include "firmware/protocol/devices/scsi.h"
#include "tests/support/sas_bytes.h"

namespace tarvo::test {
namespace {

enum : u8 { SUPPORTED, CONFIGURATION, STATUS, DESCRIPTORS = 7, ADDITIONAL_STATUS = 0x0A, HOST_MODE = 0x10 };
constexpr u32 SELECT = 0x80000000;

bytes read_registers(machine::i2c_device &device, u8 first, size_t count)
{
    bytes values(count);
    device.start();
    device.take(first);
    std::ranges::generate(values, [&] { return device.give(); });
    return values;
}

void write_registers(machine::i2c_device &device, u8 first, const bytes &values)
{
    device.start();
    device.take(first);
    for (const u8 value : values)
        device.take(value);
    device.stop();
}

}  // namespace

chassis::element_type &chassis::elements(u8 type)
{
    return *std::ranges::find(types, type, &element_type::type);
}

enclosure_processor::enclosure_processor() : scsi_target(kind::enclosure, SCSI_TYPE_ENCLOSURE, "SCRIPTED SEP")
{
    shelf->add_elements(ARRAY_SLOT, 6);
    shelf->add_elements(COOLING, 2);
    shelf->add_elements(SAS_CONNECTOR, 8);
}

void enclosure_processor::join(enclosure_processor &first)
{
    shelf = first.shelf;
    product = first.product;
    module_number = 2;
}

// ---- The pages, from their generation code on

bytes enclosure_processor::configuration() const
{
    const u8 modules = std::max<u8>(module_number, shelf.use_count());
    bytes body = big_endian(shelf->generation, 4);
    append(body, {u8(module_number << 4 | modules), 0, u8(shelf->types.size()), 36});
    append(body, big_endian(address, 8));
    body.resize(44);
    put_text(body, 16, 8, vendor);
    put_text(body, 24, 16, product);
    put_text(body, 40, 4, revision);
    for (const chassis::element_type &type : shelf->types)
        append(body, {type.type, u8(type.status.size()), 0, 0});
    return body;
}

bytes enclosure_processor::descriptors() const
{
    bytes body = big_endian(shelf->generation, 4);
    for (const chassis::element_type &type : shelf->types) {
        for (size_t element = 0; element <= type.status.size(); element++) {
            const std::string text = element < type.texts.size() ? type.texts[element] : "";
            append(body, big_endian(text.size(), 4));
            append(body, bytes(text.begin(), text.end()));
        }
    }
    return body;
}

bytes enclosure_processor::slot_descriptors() const
{
    constexpr u8 SAS_WITH_INDEX = 0x16, LENGTH = 34;
    const bool with_overall = shelf->counts == chassis::counting::with_overall_elements;

    bytes body = big_endian(shelf->generation, 4);
    size_t index = host_mode == 2 && !with_overall;
    for (const chassis::element_type &type : shelf->types) {
        index += with_overall;
        if (type.type != ARRAY_SLOT) {
            index += shelf->counts == chassis::counting::from_first_slot ? 0 : type.status.size();
            continue;
        }
        for (size_t slot = 0; slot < type.status.size(); slot++) {
            const u8 bay = slot < shelf->bays.size() ? shelf->bays[slot] : slot + 1;
            bytes descriptor = {SAS_WITH_INDEX, LENGTH, with_overall, u8(index++), 1, 0, 0, bay};
            descriptor.resize(2 + LENGTH);
            append(body, descriptor);
        }
    }
    return body;
}

std::optional<bytes> enclosure_processor::page(u8 code) const
{
    if (const auto given = diagnostic_pages.find(code); given != diagnostic_pages.end())
        return with_header(code, 0, given->second);

    bytes body;
    switch (code) {
    case SUPPORTED:
        body = {SUPPORTED, CONFIGURATION, STATUS, DESCRIPTORS, ADDITIONAL_STATUS};
        if (has_host_mode_page)
            body.push_back(HOST_MODE);
        return with_header(code, 0, body);
    case CONFIGURATION:
        return with_header(code, 0, configuration());
    case STATUS:
        body = big_endian(shelf->generation, 4);
        for (const chassis::element_type &type : shelf->types) {
            append(body, bytes(4));  // the overall element
            for (const u32 status : type.status)
                append(body, big_endian(status, 4));
        }
        return with_header(code, 0, body);
    case DESCRIPTORS:
        return with_header(code, 0, descriptors());
    case ADDITIONAL_STATUS:
        return with_header(code, 0, slot_descriptors());
    default:
        return std::nullopt;
    }
}

sas_answer enclosure_processor::take_page(const bytes &sent)
{
    if (sent.size() < 8 || load_be16(&sent[2]) != sent.size() - 4)
        return sas_answer::check(BAD_PARAMETER);
    if (sent[0] == HOST_MODE && has_host_mode_page && sent.size() == 16 &&
        std::string(&sent[4], &sent[14]) == "QVHostMode") {
        host_mode = sent[14];
        return {};
    }

    size_t size = 8;
    for (const chassis::element_type &type : shelf->types)
        size += 4 + 4 * type.status.size();
    if (sent[0] != STATUS || sent.size() != size || load_be32(&sent[4]) != shelf->generation)
        return sas_answer::check(BAD_PARAMETER);

    const u8 *at = &sent[8];
    for (const chassis::element_type &type : shelf->types)
        for (int element = -1; element < std::ssize(type.status); element++, at += 4)
            if (load_be32(at) & SELECT)
                control[{type.type, element}] = load_be32(at) & ~SELECT;
    return {};
}

sas_answer enclosure_processor::read_buffer(const bytes &cdb) const
{
    constexpr u8 NVRAM_BUFFER = 3, DESCRIPTOR_MODE = 3, PLACE_EXPONENT = 8;
    const u32 length = load_be24(&cdb[6]);
    const size_t places = shelf->backplane_nvrams.size();
    const size_t place = load_be24(&cdb[3]) >> PLACE_EXPONENT;

    if (buffers.contains(cdb[2]))
        return up_to(length, buffers.at(cdb[2]));
    if (cdb[2] == NVRAM_BUFFER && cdb[1] == DESCRIPTOR_MODE)
        return up_to(length, {PLACE_EXPONENT, 0, u8(places), 0});
    if (cdb[2] == NVRAM_BUFFER && place < places)
        return up_to(length, shelf->backplane_nvrams[place]);
    return sas_answer::check(BAD_CDB_FIELD);
}

// ---- The microcontrollers behind it

sas_answer enclosure_processor::relay_to_carrier(const sas_command &command)
{
    enum : u8 { WRITE_TRAY = 0x20, READ_TRAY, WRITE_REGISTER, READ_REGISTERS, RESET_ALL, READ_LOGGING_DATA };
    constexpr u8 PAGE_REGISTER = 7, TRAY_WINDOW = 128;
    const bytes &cdb = command.cdb;
    const u16 length = load_be16(&cdb[7]);

    if (cdb[6] == RESET_ALL) {
        for (const auto &[bay, carrier] : shelf->carriers)
            carrier->bus_reset();
        return {};
    }
    if (!shelf->carriers.contains(cdb[2]) || !shelf->carriers[cdb[2]]->answers())
        return sas_answer::check(INTERNAL_FAILURE);
    machine::seated_carrier &carrier = *shelf->carriers[cdb[2]];

    if (cdb[6] == WRITE_TRAY || cdb[6] == READ_TRAY)
        write_registers(carrier, PAGE_REGISTER, {u8(cdb[3] / TRAY_WINDOW)});
    switch (cdb[6]) {
    case WRITE_TRAY:
        write_registers(carrier, TRAY_WINDOW | cdb[3], command.data);
        return {};
    case READ_TRAY:
        return {read_registers(carrier, TRAY_WINDOW | cdb[3], length)};
    case WRITE_REGISTER:
        write_registers(carrier, cdb[3], {cdb[4]});
        return {};
    case READ_REGISTERS:
        return {read_registers(carrier, 0, length)};
    case READ_LOGGING_DATA:
        return {bytes(length)};
    default:
        return sas_answer::check(BAD_CDB_FIELD);
    }
}

sas_answer enclosure_processor::relay_to_backplane(const bytes &cdb)
{
    enum : u8 { COUNT = 0x41, WRITE_REGISTER, READ_REGISTERS, RESET, READ_ONE_SHOT, SET_LEDS = 0x48 };
    constexpr u8 ACTIVITY_REGISTER = 9, FIRST_LED_REGISTER = 40;
    if (cdb[6] == COUNT)
        return {{shelf->backplane != nullptr, 0, 0, 0}};

    const bool names_bay = cdb[6] >= READ_ONE_SHOT;
    if (!shelf->backplane || (names_bay ? cdb[2] < 1 || cdb[2] > machine::BAYS_PER_BACKPLANE : cdb[2] != 0))
        return sas_answer::check(BAD_CDB_FIELD);
    machine::backplane_controller &controller = *shelf->backplane;

    switch (cdb[6]) {
    case WRITE_REGISTER:
    case SET_LEDS:
        write_registers(controller, names_bay ? FIRST_LED_REGISTER + cdb[2] - 1 : cdb[3], {cdb[4]});
        return {};
    case READ_REGISTERS:
        return {read_registers(controller, 0, cdb[8])};
    case RESET:
        controller.bus_reset();
        return {};
    case READ_ONE_SHOT:
        return {{u8(read_registers(controller, ACTIVITY_REGISTER, 1)[0] >> (cdb[2] - 1) & 1), 0, 0, 0}};
    default:
        return sas_answer::check(BAD_CDB_FIELD);
    }
}

sas_answer enclosure_processor::execute_own(const sas_command &command)
{
    constexpr u8 FIRST_BACKPLANE_COMMAND = 0x41;
    const bytes &cdb = command.cdb;
    switch (command.opcode()) {
    case SCSI_RECEIVE_DIAGNOSTIC_RESULTS:
        if (const std::optional<bytes> whole = page(cdb[2]); whole && (cdb[1] & 1))
            return up_to(load_be16(&cdb[3]), *whole);
        return sas_answer::check(BAD_CDB_FIELD);
    case SCSI_SEND_DIAGNOSTIC:
        return cdb[1] & 0x10 ? take_page(command.data) : sas_answer::check(BAD_CDB_FIELD);
    case SCSI_READ_BUFFER:
        return read_buffer(cdb);
    case SCSI_BMIC_DATA_IN:
    case SCSI_BMIC_DATA_OUT:
        return cdb[6] < FIRST_BACKPLANE_COMMAND ? relay_to_carrier(command) : relay_to_backplane(cdb);
    default:
        return scsi_target::execute_own(command);
    }
}

}  // namespace tarvo::test
