// Shelves of four bays on the scripted SAS port, and the three ways in which a controller comes to know them.
#pragma once
#include "firmware/bkgnd/discovery/discovery.h"
#include "firmware/records/drives/boxes.h"
#include "host/boxes.h"
#include "tests/inside/sas_rig.h"
#include "tests/support/enclosure_processor.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {

// A slot's control element, as its four bytes read.
constexpr u32 SHOWS_NOTHING = 0, SHOWS_OK = 0x00800000, SHOWS_IDLE = 0x00008000, SHOWS_REBUILD = 0x00020000,
              SHOWS_IDENT = 0x00000200, SHOWS_FAULT = SHOWS_IDLE | 0x20;

// A little more than the time between two polls.
constexpr unsigned POLL_MS = 62'000;

// Phy 0 leads up, 1 to 4 to the bays, 5 to the processor and 6 to the next shelf.
struct io_module {
    static constexpr unsigned PROCESSOR_PHY = 5, DOWNSTREAM_PHY = 6;

    io_module()
    {
        expander.phys[PROCESSOR_PHY] = {.connector_type = 0x2F};
        expander.phys[DOWNSTREAM_PHY] = {.routing = sas_expander::TABLE, .connector_type = 0x02};
    }

    std::vector<u32> slots() const
    {
        interrupts_off lock;
        std::vector<u32> shown;
        for (int slot = 0; processor.control.contains({ARRAY_SLOT, slot}); slot++)
            shown.push_back(processor.control.at({ARRAY_SLOT, slot}));
        return shown;
    }

    testing::AssertionResult comes_to_show(const std::vector<u32> &expected, double seconds = 1) const
    {
        if (eventually([&] { return slots() == expected; }, seconds))
            return testing::AssertionSuccess();
        testing::AssertionResult failure = testing::AssertionFailure() << "the slots show";
        for (const u32 slot : slots())
            failure << (testing::Message() << " " << std::hex << slot);
        return failure;
    }

    sas_expander expander{7};
    enclosure_processor processor;
};

// The shelf's slots come after other types of elements, which a carelessly addressed page would switch off.
struct test_shelf : io_module {
    test_shelf()
    {
        parts.types.clear();
        for (const auto &[type, count] : {std::pair(POWER_SUPPLY, 2), {COOLING, 2}, {ARRAY_SLOT, 4}, {TEMPERATURE, 2}})
            parts.add_elements(type, count);
        for (sas_disk &disk : disks)
            disk.blocks = RESERVED_BLOCKS + 16384;
    }

    // A bit for each bay that has its disk.
    void populate(sas_port &port, io_module &module, unsigned filled = 0xF)
    {
        for (unsigned bay = 1; bay <= 4; bay++)
            if (filled >> (bay - 1) & 1)
                port.attach(disks[bay - 1], module.expander, bay);
        port.attach(module.processor, module.expander, PROCESSOR_PHY);
    }

    void plug_into(sas_port &port, unsigned phy, unsigned filled = 0xF)
    {
        port.attach(expander, phy);
        populate(port, *this, filled);
    }

    void plug_behind(sas_port &port, io_module &above, unsigned filled = 0xF)
    {
        port.attach(expander, above.expander, DOWNSTREAM_PHY);
        populate(port, *this, filled);
    }

    void set_status(u8 type, unsigned element, u32 status)
    {
        locked([&] { parts.elements(type).status.at(element) = status; });
    }

    chassis &parts = *processor.shelf;
    sas_disk disks[4];
};

// The second I/O module of a shelf.
struct second_module : io_module {
    explicit second_module(test_shelf &shelf)
    {
        processor.join(shelf.processor);
        expander.enclosure_id = shelf.expander.enclosure_id;
        expander.address = shelf.expander.address + 0x10;
    }
};

struct redundant_shelf : test_shelf {
    second_module other{*this};

    void plug_module(sas_port &port, io_module &module, unsigned filled = 0xF)
    {
        port.attach(module.expander, &module == &other ? 4 : 0);
        populate(port, module, filled);
    }

    auto both_modules(unsigned filled = 0xF)
    {
        return [this, filled](sas_port &port) {
            // The start takes this back, and so a scan is the moment to say it.
            const auto configure = PALRoot[0].CallIn.PLConfig;
            static auto *inner = configure;
            PALRoot[0].CallIn.PLConfig = [](PAL_CONFIG *config) { return dual_domain_supported = 1, inner(config); };
            plug_module(port, *this, filled);
            plug_module(port, other, filled);
        };
    }
};

enum class arrival { plugged, found_by_rescan, at_start };
constexpr arrival ALL_ARRIVALS[] = {arrival::plugged, arrival::found_by_rescan, arrival::at_start};

// Has the controller miss what `change` does, and then scan.
inline void rescan_after(const std::function<void()> &change)
{
    constexpr u8 HOT_PLUG_TOO = 1;
    ASSERT_TRUE(ok(
        host::ciss(host::CONTROLLER_LUN, {.cdb = {SCSI_BMIC_DATA_OUT, 0, 0, 0, 0, HOT_PLUG_TOO, BMIC_BKGND_DISABLE}})));
    change();
    wait_for_hot_plug();
    ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
}

class shelf_rig : public sas_port, public rig {
public:
    shelf_rig(arrival how, const std::function<void(sas_port &)> &cable, rig_options options = NO_SATA_DISKS)
        : rig((options.load = false, options))
    {
        shelves_supported = how == arrival::at_start;
        if (how == arrival::at_start)
            cable(*this);
        load();
        if (how == arrival::plugged)
            cable(*this);
        if (how == arrival::found_by_rescan)
            rescan_after([&] { cable(*this); });
        wait_for_hot_plug();
        msleep(100);
    }

    u32 box_of(const io_module &module) const { return drive_params[index_of(module.expander)].box_index; }
};

// Takes the queued events away.
inline std::vector<event_notify_record> all_events()
{
    std::vector<event_notify_record> found;
    const host::command notify{
        .cdb = {SCSI_BMIC_DATA_IN, 0, 0, 0, 0, NOTIFY_ANSWER_AT_ONCE, BMIC_NOTIFY_ON_EVENT, 2, 0, 0},
        .in_bytes = sizeof(event_notify_record)};
    while (found.emplace_back(host::ciss(host::CONTROLLER_LUN, notify).as<event_notify_record>()).id() != EVENT_NONE) {
    }
    found.pop_back();
    return found;
}

// The events about the shelves' own parts, each as its class, subclass and detail: 220 is a failed fan.
inline std::vector<int> shelf_events()
{
    std::vector<int> found;
    for (const event_notify_record &event : all_events())
        if (event.event_class >= 1 && event.event_class <= 3 && !(event.event_class == 1 && event.subclass % 7 == 0))
            found.push_back(100 * event.event_class + 10 * event.subclass + event.detail);
    return found;
}

}  // namespace tarvo::test
