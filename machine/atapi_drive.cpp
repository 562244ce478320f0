/*
 * Answers ATA commands as a packet device that has no disc. execute() handles the ATA layer and
 * passes PACKET on to packet(), which decodes the SCSI command from the packet's bytes. A refused
 * packet leaves its reason in the two sense members, and the next packet takes it out, so a host
 * has to ask for it straight after the failure.
 */
#include "machine/atapi_drive.h"

#include <cstring>
#include <utility>

namespace tarvo::machine {
namespace {

constexpr u32 PACKET_SIGNATURE = 0xEB140101;

enum packet_opcode : u8 {
    TEST_UNIT_READY = 0x00,
    REQUEST_SENSE = 0x03,
    INQUIRY = 0x12,
    READ_CAPACITY = 0x25,
    READ = 0x28
};
enum sense_key : u8 { NOT_READY = 2, ILLEGAL_REQUEST = 5 };
enum sense_code : u8 { INVALID_OPCODE = 0x20, INVALID_FIELD = 0x24, NO_MEDIUM = 0x3A };

sector identify()
{
    identify_data data;
    data.word[0] = 0x8580;  // a removable optical device with 12-byte packets
    data.set_text(10, 10, "TVOPTICAL");
    data.set_text(23, 4, "TV01");
    data.set_text(27, 20, "TARVO OPTICAL DRIVE");
    data.word[49] = 3 << 8;  // DMA and LBA
    data.word[76] = 1 << 1;  // 1.5 Gb/s
    return data.sealed();
}

}  // namespace

u32 atapi_drive::signature() const
{
    return PACKET_SIGNATURE;
}

ata_result atapi_drive::execute(const ata_command &command, dma_list memory, u32)
{
    switch (command.opcode) {
    case ata::PACKET:
        return packet(command, memory);
    case ata::IDENTIFY_PACKET_DEVICE: {
        ata_result result = send_data(memory, identify());
        result.by_pio = true;
        return result;
    }
    case ata::CHECK_POWER_MODE:
    case ata::SET_FEATURES:
        return {};
    default:
        // The signature in the refusal is how a host that asked for a disk learns what it has found.
        return ata_result::failure(ata::ABRT, PACKET_SIGNATURE >> 8);
    }
}

ata_result atapi_drive::packet(const ata_command &command, dma_list memory)
{
    // REQUEST SENSE and INQUIRY cut their replies to this length: an INQUIRY that allows 5 bytes
    // gets the first 5 of 36.
    const size_t allocation = command.packet[4];
    // Emptied before the switch, so that a packet of any kind drops the old reason. A refusal
    // further down then stores its own.
    const u8 key = std::exchange(sense_key_, 0);
    const u8 code = std::exchange(sense_code_, 0);

    switch (command.packet[0]) {
    case REQUEST_SENSE: {
        const u8 sense[18] = {0x70, 0, key, 0, 0, 0, 0, 10, 0, 0, 0, 0, code};
        return send_data(memory, {sense, std::min(allocation, sizeof(sense))});
    }
    case INQUIRY: {
        if (command.packet[1] != 0 || command.packet[2] != 0)
            return refuse(ILLEGAL_REQUEST, INVALID_FIELD);
        u8 data[36] = {0x05, 0x80, 0x05, 0x32, sizeof(data) - 5};
        memcpy(&data[8], "TARVO   OPTICAL DRIVE   TV01", 28);
        return send_data(memory, {data, std::min(allocation, sizeof(data))});
    }
    case TEST_UNIT_READY:
    case READ_CAPACITY:
    case READ:
        return refuse(NOT_READY, NO_MEDIUM);
    default:
        return refuse(ILLEGAL_REQUEST, INVALID_OPCODE);
    }
}

ata_result atapi_drive::refuse(u8 key, u8 code)
{
    sense_key_ = key;
    sense_code_ = code;
    // The sense key fills the upper half of the error byte: NOT_READY gives 0x20, ILLEGAL_REQUEST
    // 0x50.
    return ata_result::failure(key << 4);
}

}  // namespace tarvo::machine
