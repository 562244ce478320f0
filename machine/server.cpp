#include "machine/server.h"

namespace tarvo::machine {
namespace {

constexpr pci_device_id SIX_PORTS = {0x8086, 0x8D06, 0xF1A8, 0x009C};
constexpr pci_device_id FOUR_PORTS = {0x8086, 0x8D66, 0xF1A8, 0x009D};
constexpr pci_device_id EIGHT_PORTS = {0x8086, 0xA107, 0xF1A8, 0x00C0};

constexpr u8 devfn(u8 device, u8 function)
{
    return device << 3 | function;
}

}  // namespace

std::optional<board> parse_board(std::string_view name)
{
    if (name == "6-4")
        return board::split_6_4;
    if (name == "8")
        return board::eight_port;
    if (name == "ahci6")
        return board::lone_ahci6;
    return std::nullopt;
}

unsigned bays_of(board kind)
{
    return kind == board::split_6_4 ? 10 : kind == board::eight_port ? 8 : 6;
}

server::server(server_options options) : options_(std::move(options))
{
    if (options_.kind == board::split_6_4) {
        ahci_adapter *four = &add_adapter(FOUR_PORTS, 4, devfn(17, 4));
        ahci_adapter *six = &add_adapter(SIX_PORTS, 6, devfn(31, 2));
        sockets_ = {{six, 0},  {six, 1},  {six, 2},  {six, 3}, {four, 0},
                    {four, 1}, {four, 2}, {four, 3}, {six, 4}, {six, 5}};
    } else {
        ahci_adapter &only =
            add_adapter(options_.kind == board::eight_port ? EIGHT_PORTS : SIX_PORTS, bays(), devfn(31, 2));
        for (unsigned port = 0; port < bays(); port++)
            sockets_.push_back({&only, port});
    }

    if (options_.kind != board::lone_ahci6) {
        companion_ = std::make_unique<companion>(options_.nvram_folder);
        pci_plug(*companion_, 1, devfn(0, 0));
        for (unsigned first = 0; first < bays(); first += BAYS_PER_BACKPLANE) {
            const unsigned backplane = first / BAYS_PER_BACKPLANE;
            std::optional<u8> &type = options_.backplanes[backplane].type;
            type = type.value_or(options_.kind == board::eight_port ? BACKPLANE_FOR_CARRIERS
                                                                    : BACKPLANE_WITH_MICROCONTROLLER);
            fit_backplane(*companion_, backplane, std::min(bays() - first, BAYS_PER_BACKPLANE),
                          options_.backplanes[backplane]);
        }
    }
    if (options_.cache_module) {
        module_ = std::make_unique<cache_module>(*options_.cache_module, options_.nvram_folder, companion_.get());
        pci_plug(*module_, 2, devfn(0, 0));
    }
}

server::~server()
{
    pci_unplug_all();
}

ahci_adapter &server::add_adapter(pci_device_id id, unsigned ports, u8 devfn)
{
    ahci_adapter &adapter = adapters_.emplace_back(id, ports, options_.adapters);
    if (options_.msi)
        adapter.add_msi();
    if (options_.msix)
        adapter.add_msix(ports);
    pci_plug(adapter, 0, devfn);
    return adapter;
}

bool server::has_backplane_controller(unsigned bay)
{
    return companion_ && companion_->has(backplane_controller_place(bay / BAYS_PER_BACKPLANE));
}

void server::tell_backplane(unsigned bay, bool filled)
{
    if (!has_backplane_controller(bay))
        return;
    const u8 bit = 1 << bay % BAYS_PER_BACKPLANE;
    companion_->with<backplane_controller>(backplane_controller_place(bay / BAYS_PER_BACKPLANE), [=](auto &controller) {
        controller.filled = filled ? controller.filled | bit : controller.filled & ~bit;
    });
}

carrier &server::carrier_of(sata_device *device)
{
    std::lock_guard guard(carriers_lock_);
    return carriers_.try_emplace(device, carrier_traits(), device).first->second;
}

void server::change_carrier(const sata_device &device, carrier_traits traits)
{
    std::lock_guard guard(carriers_lock_);
    carriers_.erase(&device);
    carriers_.try_emplace(&device, traits);
}

// Nothing for a bay that takes bare disks.
std::optional<i2c_place> server::place_for_carrier(unsigned bay) const
{
    const backplane_options &backplane = options_.backplanes.at(bay / BAYS_PER_BACKPLANE);
    if (!companion_ || !backplane.fitted || backplane.type != BACKPLANE_FOR_CARRIERS)
        return std::nullopt;
    return carrier_place(bay, backplane.alternate_address);
}

void server::fill_bay(unsigned bay, sata_device *device)
{
    empty_bay(bay);
    tell_backplane(bay, true);
    const unsigned backplane = bay / BAYS_PER_BACKPLANE;
    if (const std::optional<i2c_place> place = place_for_carrier(bay))
        companion_->add<seated_carrier>(*place, carrier_of(device),
                                        options_.backplanes[backplane].box_number.value_or(backplane + 1));
}

void server::empty_bay(unsigned bay)
{
    tell_backplane(bay, false);
    if (const std::optional<i2c_place> place = place_for_carrier(bay); place && companion_->has(*place))
        companion_->remove(*place);
}

std::optional<u8> server::leds(unsigned bay)
{
    if (const std::optional<i2c_place> place = place_for_carrier(bay))
        return companion_->has(*place) ? companion_->with<seated_carrier>(*place, [](auto &it) { return it.leds(); })
                                       : 0;
    if (!has_backplane_controller(bay))
        return std::nullopt;
    return companion_->with<backplane_controller>(backplane_controller_place(bay / BAYS_PER_BACKPLANE),
                                                  [=](auto &it) { return it.leds[bay % BAYS_PER_BACKPLANE]; });
}

void server::plug(unsigned bay, sata_device &device)
{
    fill_bay(bay, &device);
    sockets_.at(bay).adapter->plug(sockets_[bay].port, device);
}

sata_device *server::pull(unsigned bay)
{
    empty_bay(bay);
    return sockets_.at(bay).adapter->pull(sockets_[bay].port);
}

void server::restart_link(unsigned bay)
{
    sockets_.at(bay).adapter->restart_link(sockets_[bay].port);
}

sata_device *server::device(unsigned bay)
{
    return sockets_.at(bay).adapter->device(sockets_[bay].port);
}

void server::lose_power()
{
    for (ahci_adapter &adapter : adapters_)
        adapter.lose_power();
    if (companion_)
        companion_->lose_power();
}

void server::power_on()
{
    machine_memory_power_on();
    for (ahci_adapter &adapter : adapters_)
        adapter.power_on();
    if (companion_)
        companion_->power_on();
    if (module_)
        module_->power_on();
    options_.firmware.run(module_ ? module_->memory().size() : 0);
    management_.power_on(MANAGEMENT_WINDOW_ADDRESS, options_.firmware.management_window_bytes);
}

}  // namespace tarvo::machine
