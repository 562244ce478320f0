/*
 * Models a PCI bus in memory. A plugged function is a block of configuration bytes plus its
 * windows; enumerate_pci turns each plug into a slot, and drivers probe, enable and take
 * interrupts from those slots. Plugs must therefore come before enumeration, and enumeration
 * before pci_register_driver, which probes only the slots that exist at that moment. The driver's
 * calls change three things that must stay in step: the slot's flags, the function's command
 * register and the routing of interrupts. audit_pci reads the flags to name what is still held,
 * and forget_pci drops slots and drivers but keeps the plugs, so the same functions can be
 * enumerated again.
 */
#include "platform/pci.h"

#include <cerrno>
#include <cstring>
#include <deque>

#include "platform/internal.h"
#include "platform/log.h"

namespace tarvo {
namespace {

constexpr unsigned FIRST_IRQ = 64;
// With 32 vectors a function takes 34 numbers: the first slot has 64 for its line, 65 for MSI and
// 66 to 97 for MSI-X, and the second slot starts at 98.
constexpr unsigned MAX_VECTORS = 32;

// Each function has a range of interrupt numbers: its legacy line, its MSI vector, then its MSI-X vectors.
constexpr unsigned IRQS_PER_FUNCTION = 2 + MAX_VECTORS;

// A driver holds the pci_dev base of this, and slot_of casts it back, so a pci_dev that is not
// part of a slot must never be passed in.
struct slot : pci_dev {
    pci_function *function;
    unsigned legacy_irq;
    // Null until a probe has returned 0, so it is still null while the probe runs.
    const pci_driver *driver;
    bool enabled;
    bool regions_held;
    bool msi_enabled;
    // 0 while MSI-X is off; otherwise also how many routes pci_disable_msix has to take down.
    unsigned msix_vectors;

    unsigned msi_irq() const { return legacy_irq + 1; }
    unsigned msix_irq(unsigned vector) const { return legacy_irq + 2 + vector; }
};

struct plug {
    pci_function *function;
    u8 bus_number;
    u8 devfn;
};

std::vector<plug> plugs;
// A deque, because appending to it leaves earlier elements where they are, and drivers keep
// pointers to them.
std::deque<slot> slots;
std::vector<const pci_driver *> drivers;

slot &slot_of(pci_dev *dev)
{
    return *static_cast<slot *>(dev);
}

// Copies bytes, so the offset needs no alignment, but nothing checks it: the caller keeps the
// whole value inside the configuration space.
template <typename T>
T config_value(const pci_function &function, unsigned offset)
{
    T value;
    memcpy(&value, &function.config[offset], sizeof(value));
    return value;
}

template <typename T>
void set_config_value(pci_function &function, unsigned offset, T value)
{
    memcpy(&function.config[offset], &value, sizeof(value));
}

// Every change of the command register goes through here, or bus_master would no longer agree with
// the register's master bit.
void set_command(pci_function &function, u16 command)
{
    set_config_value(function, PCI_COMMAND, command);
    function.bus_master = command & PCI_COMMAND_MASTER;
}

void add_command_bits(pci_function &function, u16 bits)
{
    set_command(function, config_value<u16>(function, PCI_COMMAND) | bits);
}

// All four numbers must be equal; no value serves as a wildcard.
bool matches(const pci_dev &dev, const pci_device_id &id)
{
    return dev.vendor == id.vendor && dev.device == id.device && dev.subsystem_vendor == id.subvendor &&
           dev.subsystem_device == id.subdevice;
}

void add_slot(const plug &plugged)
{
    pci_function &function = *plugged.function;
    slot &added = slots.emplace_back();
    added.function = &function;
    added.vendor = config_value<u16>(function, PCI_VENDOR_ID);
    added.device = config_value<u16>(function, PCI_DEVICE_ID);
    added.subsystem_vendor = config_value<u16>(function, PCI_SUBSYSTEM_VENDOR_ID);
    added.subsystem_device = config_value<u16>(function, PCI_SUBSYSTEM_ID);
    added.bus_number = plugged.bus_number;
    added.devfn = plugged.devfn;
    // The new slot is already counted, hence the minus one: the third slot gets 64 + 2 * 34 = 132.
    added.irq = added.legacy_irq = FIRST_IRQ + (slots.size() - 1) * IRQS_PER_FUNCTION;
    route_irq(added.irq, function, true);
    set_command(function, 0);

    for (unsigned bar = 0; bar < pci_function::BARS; bar++) {
        // Fixed memory is the default, and a window of nonzero size on the same BAR replaces it.
        // With neither, the resource stays all zero.
        added.resource[bar] = function.memory_windows[bar];
        if (function.window_bytes[bar]) {
            const u64 start = place_window(function, bar);
            added.resource[bar] = {start, start + function.window_bytes[bar] - 1, IORESOURCE_MEM};
        }
        set_config_value<u32>(function, PCI_BASE_ADDRESS_0 + 4 * bar, added.resource[bar].start);
    }
}

void audit_pci(std::vector<std::string> &leftovers)
{
    for (const pci_driver *driver : drivers)
        leftovers.push_back(std::string("the PCI driver ") + driver->name);
    for (const slot &it : slots) {
        const std::string name = " of PCI function " + std::to_string(it.bus_number) + ":" + std::to_string(it.devfn);
        if (it.enabled)
            leftovers.push_back("the enable" + name);
        if (it.regions_held)
            leftovers.push_back("the regions" + name);
        if (it.msi_enabled || it.msix_vectors)
            leftovers.push_back("the interrupt vectors" + name);
    }
}

void forget_pci()
{
    drivers.clear();
    slots.clear();
    clear_windows();
}

const kernel_service pci_service(audit_pci, forget_pci);

}  // namespace

// ---- The bus.

pci_function::pci_function(pci_device_id id, u32 class_code)
{
    set_config_value(*this, PCI_VENDOR_ID, id.vendor);
    set_config_value(*this, PCI_DEVICE_ID, id.device);
    // The class code lies above the revision byte, which becomes 0: 0x010400 is stored as
    // 0x01040000.
    set_config_value(*this, PCI_CLASS_REVISION, class_code << 8);
    set_config_value(*this, PCI_SUBSYSTEM_VENDOR_ID, id.subvendor);
    set_config_value(*this, PCI_SUBSYSTEM_ID, id.subdevice);
}

// Records only the size. The address is chosen in add_slot, so a window added after enumeration
// has no effect on the existing slot.
void pci_function::add_window(unsigned bar, u32 bytes)
{
    window_bytes.at(bar) = bytes;
}

void pci_function::add_memory(unsigned bar, u64 address, u32 bytes)
{
    memory_windows.at(bar) = {address, address + bytes - 1, IORESOURCE_MEM};
}

unsigned pci_function::add_capability(u8 id, unsigned bytes)
{
    const unsigned offset = capabilities_end_;
    // Rounding keeps each capability on a 4-byte boundary: the 14 bytes of MSI take up 16.
    capabilities_end_ += round_up(bytes, 4);
    if (capabilities_end_ > PCI_CONFIG_BYTES)
        panic("no room for PCI capability %#x", id);

    config[offset] = id;
    // The new capability goes to the head of the list, so the old head must be saved as its link
    // before it is overwritten.
    config[offset + 1] = config[PCI_CAPABILITY_LIST];
    config[PCI_CAPABILITY_LIST] = offset;
    config[PCI_STATUS] |= PCI_STATUS_CAP_LIST;
    return offset;
}

void pci_function::add_msi()
{
    add_capability(PCI_CAP_ID_MSI, 14);
}

void pci_function::add_msix(unsigned vectors)
{
    // The field holds the count less one, so 8 vectors are stored as 7 and pci_enable_msix adds
    // the one back. There must be at least one vector.
    set_config_value<u16>(*this, add_capability(PCI_CAP_ID_MSIX, 12) + PCI_MSIX_FLAGS, vectors - 1);
}

void pci_plug(pci_function &function, u8 bus_number, u8 devfn)
{
    plugs.push_back({&function, bus_number, devfn});
}

void pci_unplug_all()
{
    plugs.clear();
}

void enumerate_pci()
{
    for (const plug &plugged : plugs)
        add_slot(plugged);
}

// ---- Drivers.

int pci_register_driver(const pci_driver *driver)
{
    might_sleep("a probe");
    if (injected_failure("pci_register_driver"))
        return -ENOMEM;

    drivers.push_back(driver);
    for (slot &it : slots) {
        // A slot that has a driver is passed over, and the walk stops once a probe succeeds. After
        // a failed probe, a later matching entry is still tried.
        for (const pci_device_id *id = driver->id_table; id->vendor && !it.driver; id++) {
            if (matches(it, *id) && driver->probe(&it, id) == 0)
                it.driver = driver;
        }
    }
    return 0;
}

void pci_unregister_driver(const pci_driver *driver)
{
    might_sleep("a removal");
    if (std::erase(drivers, driver) == 0)
        return kernel_fault("the PCI driver %s is unregistered, but is not registered", driver->name);

    for (slot &it : slots) {
        if (it.driver != driver)
            continue;
        if (driver->remove)
            driver->remove(&it);
        // Cleared only after remove, which may still need driver_data. The slot is then free for
        // the next driver that registers.
        it.driver = nullptr;
        it.driver_data = nullptr;
    }
}

// The drivers that came last stand on those that came first, and go first.
void kernel_shutdown_devices()
{
    for (auto driver = drivers.rbegin(); driver != drivers.rend(); driver++) {
        for (slot &it : slots) {
            if (it.driver == *driver && it.driver->shutdown)
                it.driver->shutdown(&it);
        }
    }
}

pci_dev *pci_get_subsys(u16 vendor, u16 device, u16 subsystem_vendor, u16 subsystem_device)
{
    for (slot &it : slots) {
        if (matches(it, {vendor, device, subsystem_vendor, subsystem_device}))
            return &it;
    }
    return nullptr;
}

int pci_domain_nr(const pci_dev *)
{
    return 0;
}

// ---- One function.

int pci_enable_device(pci_dev *dev)
{
    if (injected_failure("pci_enable_device"))
        return -EIO;
    // A flag, not a count: one disable undoes any number of enables, and a second disable is a
    // fault.
    slot_of(dev).enabled = true;
    add_command_bits(*slot_of(dev).function, PCI_COMMAND_MEMORY);
    return 0;
}

void pci_disable_device(pci_dev *dev)
{
    if (!slot_of(dev).enabled)
        kernel_fault("a PCI function is disabled, but is not enabled");
    slot_of(dev).enabled = false;
    // Clears the master bit too, so a driver that enables the function again must also call
    // pci_set_master again.
    set_command(*slot_of(dev).function, 0);
}

void pci_set_master(pci_dev *dev)
{
    add_command_bits(*slot_of(dev).function, PCI_COMMAND_MASTER);
}

int pci_request_regions(pci_dev *dev, const char *)
{
    if (slot_of(dev).regions_held || injected_failure("pci_request_regions"))
        return -EBUSY;
    slot_of(dev).regions_held = true;
    return 0;
}

void pci_release_regions(pci_dev *dev)
{
    if (!slot_of(dev).regions_held)
        kernel_fault("the regions of a PCI function are released, but are not held");
    slot_of(dev).regions_held = false;
}

int pci_read_config_byte(pci_dev *dev, unsigned offset, u8 *value)
{
    if (offset >= PCI_CONFIG_BYTES)
        return -EINVAL;
    *value = slot_of(dev).function->config[offset];
    return 0;
}

int pci_read_config_word(pci_dev *dev, unsigned offset, u16 *value)
{
    // An even offset below 256 keeps both bytes inside: the last one allowed is 254.
    if (offset >= PCI_CONFIG_BYTES || offset % 2)
        return -EINVAL;
    *value = config_value<u16>(*slot_of(dev).function, offset);
    return 0;
}

// The command register is the only one that software can change here.
int pci_write_config_word(pci_dev *dev, unsigned offset, u16 value)
{
    if (offset >= PCI_CONFIG_BYTES || offset % 2)
        return -EINVAL;
    if (offset == PCI_COMMAND)
        set_command(*slot_of(dev).function, value);
    return 0;
}

unsigned pci_find_capability(pci_dev *dev, u8 capability)
{
    const auto &config = slot_of(dev).function->config;
    unsigned offset = config[PCI_CAPABILITY_LIST];
    while (offset && config[offset] != capability)
        offset = config[offset + 1];
    return offset;
}

int pci_enable_msix(pci_dev *dev, msix_entry *entries, int count)
{
    slot &it = slot_of(dev);
    const unsigned capability = pci_find_capability(dev, PCI_CAP_ID_MSIX);
    if (!capability || count < 1 || it.msi_enabled || it.msix_vectors || injected_failure("pci_enable_msix"))
        return -EINVAL;

    const unsigned table_size =
        (config_value<u16>(*it.function, capability + PCI_MSIX_FLAGS) & PCI_MSIX_FLAGS_QSIZE) + 1;
    const int available = injected_failure("pci_enable_msix: one vector left") ? 1 : std::min(table_size, MAX_VECTORS);
    // Nothing has been changed yet, so the caller can retry with this number: asking for 40 from a
    // table of 64 returns 32, and asking for 32 then succeeds.
    if (count > available)
        return available;

    // The legacy line is unrouted while messages are in use. Unlike MSI, MSI-X leaves dev->irq
    // alone, and the driver takes its numbers from the entries.
    unroute_irq(it.legacy_irq);
    it.msix_vectors = count;
    for (int i = 0; i < count; i++) {
        entries[i].vector = it.msix_irq(i);
        route_irq(entries[i].vector, *it.function, entries[i].entry == 0);
    }
    return 0;
}

void pci_disable_msix(pci_dev *dev)
{
    slot &it = slot_of(dev);
    if (!it.msix_vectors)
        return;
    // Goes from the last vector to the first, and the count ends at 0, which marks MSI-X as off.
    while (it.msix_vectors)
        unroute_irq(it.msix_irq(--it.msix_vectors));
    route_irq(it.legacy_irq, *it.function, true);
}

int pci_enable_msi(pci_dev *dev)
{
    slot &it = slot_of(dev);
    if (!pci_find_capability(dev, PCI_CAP_ID_MSI) || it.msi_enabled || it.msix_vectors ||
        injected_failure("pci_enable_msi"))
        return -EINVAL;

    unroute_irq(it.legacy_irq);
    it.msi_enabled = true;
    // dev->irq changes here, from 64 to 65 in the first slot, so a driver must read it after this
    // call and not before.
    route_irq(it.irq = it.msi_irq(), *it.function, true);
    return 0;
}

void pci_disable_msi(pci_dev *dev)
{
    slot &it = slot_of(dev);
    if (!it.msi_enabled)
        return;
    unroute_irq(it.msi_irq());
    it.msi_enabled = false;
    route_irq(it.irq = it.legacy_irq, *it.function, true);
}

}  // namespace tarvo
