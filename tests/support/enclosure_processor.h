// The processor of a shelf's I/O module, as SES-2 describes it, with the maker's pages and relayed commands.
#pragma once
#include <memory>

#include "machine/backplane.h"
#include "machine/drive_carrier.h"
#include "tests/support/sas_devices.h"

namespace tarvo::test {

enum element_code : u8 {
    POWER_SUPPLY = 0x02,
    COOLING = 0x03,
    TEMPERATURE = 0x04,
    ELECTRONICS = 0x07,
    DISPLAY = 0x0C,
    ARRAY_SLOT = 0x17,
    SAS_CONNECTOR = 0x19,
    SEVEN_SEGMENTS = 0x80,
    DRIVE_TEMPERATURE = 0x89,
};

// Status elements, as their four bytes read.
constexpr u32 ELEMENT_OK = 0x01000000, ELEMENT_CRITICAL = 0x02000000, ELEMENT_NONCRITICAL = 0x03000000,
              ELEMENT_ABSENT = 0x05000000, ELEMENT_UNKNOWN = 0x06000000;

// What both I/O modules of a shelf see.
struct chassis {
    struct element_type {
        u8 type;
        std::vector<u32> status;
        std::vector<std::string> texts;  // of page 7, the overall element's first; what is missing is empty
    };
    std::vector<element_type> types;
    u32 generation = 1;

    void add_elements(u8 type, unsigned count) { types.push_back({type, std::vector<u32>(count, ELEMENT_OK)}); }
    element_type &elements(u8 type);

    // How page 0x0A names a slot's element. In host mode 2 the first two count from 1.
    enum class counting { through_all_types, from_first_slot, with_overall_elements };
    counting counts = counting::through_all_types;
    std::vector<u8> bays;  // of each slot; by default its own number, from 1

    std::vector<bytes> backplane_nvrams;                              // as READ BUFFER gives each
    std::map<u8, std::unique_ptr<machine::seated_carrier>> carriers;  // by bay
    std::unique_ptr<machine::backplane_controller> backplane;
};

class enclosure_processor : public scsi_target {
public:
    // With six slots, two fans and eight connectors.
    enclosure_processor();

    // Makes this the second module of the other's shelf.
    void join(enclosure_processor &first);

    std::shared_ptr<chassis> shelf = std::make_shared<chassis>();
    u8 module_number = 1;
    bool has_host_mode_page = true;
    u8 host_mode = 0;

    std::map<u8, bytes> diagnostic_pages;  // served in place of its own; without their headers
    std::map<u8, bytes> buffers;           // of READ BUFFER, by id

    // By type and number from 0, -1 being the overall element: what was last sent with the select bit, without that.
    // Each module has only what was sent to it.
    std::map<std::pair<u8, int>, u32> control;

    // The whole page, or nothing for one that it doesn't have.
    std::optional<bytes> page(u8 code) const;

protected:
    sas_answer execute_own(const sas_command &command) override;

private:
    bytes configuration() const;
    bytes descriptors() const;
    bytes slot_descriptors() const;
    sas_answer take_page(const bytes &sent);
    sas_answer read_buffer(const bytes &cdb) const;
    sas_answer relay_to_carrier(const sas_command &command);
    sas_answer relay_to_backplane(const bytes &cdb);
};

}  // namespace tarvo::test
