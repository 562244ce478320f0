// The descriptor of boards that the machine can't stand for, and what is derived from it.
#include <cstring>

#include "firmware/board/hal_varkel/hal_resources.h"
#include "firmware/board/hal_varkel/pci_identity.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/board_configuration.h"
#include "firmware/board/hw/board/board_families.h"
#include "firmware/board/hw/board/board_info.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/hw/board/signature.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "tests/inside/started_board.h"

namespace tarvo::test {
namespace {

void become(u32 id, const std::vector<u32> &secondaries)
{
    raid_resource_inf.primary_adapter[0].board_id = id;
    store_le32(raid_resource_inf.primary_adapter[0].pci_config + PCI_SUBSYSTEM_VENDOR_ID, id);
    raid_resource_inf.secondary_adapter_count = secondaries.size();
    std::ranges::copy(secondaries, raid_resource_inf.secondary_ssid);
    reset_cached_board_ids();
    g_sw_raid_arch = ARCH_NOT_CHOSEN;
    memset(static_cast<void *>(&info), 0, sizeof(info));

    board_api_init(id, 0);
    if (info.init)
        info.init(&info);
}

TEST(BoardDescriptor, FollowsFromTheIdsOfTheFunctions)
{
    static const struct {
        u32 id;
        std::vector<u32> secondaries;
        u32 architecture;
        std::string product;
        unsigned phys, connectors;
        bytes buses;
        bool has_nvram = true;
    } boards[] = {
        {0x3381F1A7, {0x009DF1A8, 0x009CF1A8}, ARCH_6_4_SPLIT, "T48ax", 10, 4, {5, 6, 7}},
        {0x3381F1A7, {0x009CF1A8, 0x00C0F1A8}, ARCH_8_0_SPLIT, "T48ax", 8, 2, {5, 6}},
        {0x3381F1A7, {}, ARCH_6_4_SPLIT, "T48ax", 10, 4, {5, 6, 7}},
        {0x009CF1A8, {}, ARCH_6_SINGLE, "T48ax-6*", 10, 4, {}},
        {0x009DF1A8, {}, ARCH_4_SINGLE, "Unknown", 0, 0, {5, 6}},
        {0x006CF1A8, {}, ARCH_6_SINGLE, "T42ax", 6, 6, {5, 6}},
        {0x0045F1A8, {}, ARCH_6_4_SPLIT, "T46ax", 8, 2, {4, 5}},
        {0x0047F1A8, {}, ARCH_6_4_SPLIT, "T46ax", 4, 1, {4, 5}},
        {0x12345678, {}, ARCH_6_4_SPLIT, "Unknown", 0, 0, {5, 6}, false},
    };
    with_started_board([](rig &r, machine::companion &) {
        for (const auto &board : boards) {
            SCOPED_TRACE(testing::Message() << std::hex << board.id);
            become(board.id, board.secondaries);
            EXPECT_EQ(g_sw_raid_arch, board.architecture);
            EXPECT_EQ(board_product_id(), (board.product + std::string(15, ' ')).substr(0, 15));
            EXPECT_EQ(board_get_number_of_phys(), board.phys);
            EXPECT_EQ(board_get_max_da_devices(), board.phys);
            EXPECT_EQ(board_get_internal_connector_count(), board.connectors);
            EXPECT_EQ(board_get_connector_name(board.connectors, false), nullptr);
            EXPECT_EQ(board_get_i2c_device_size(I2C_DEV_LOCAL_NVRAM), board.has_nvram ? 8192u : 0u);

            bytes buses(4);
            u32 count = buses.size();
            board_set_i2c_backplane_bus_nums(buses.data(), &count);
            EXPECT_EQ(part_of(buses, 0, count), board.buses);
        }
        become(boards[0].id, boards[0].secondaries);
    });
}

// Four phys in reverse order, a connector of each kind, an expander, two pins of which one is unused, and a sensor.
bytes configuration_block()
{
    bytes block = {'B', 'C', 0, 0};
    block.resize(28, 'x');
    const bytes sections[] = {
        {0, 0, 0, 0, 2, 0, 0, 8, 11, 0, 4, 1, 1, 1, 1, 0, 2, 1},
        {3, 2, 1, 0},
        {0, 1, 2},
        {'P', '1', 'I', 0, 0, 0, 0, 0, 0x03, 0, 0, 0, 1, 0, 0},
        {'P', '1', 'E', 0, 0, 0, 0, 0, 0x14, 0, 0, 0, 0, 9},
        {9, 1, 0x0C, 0, 0, 0},
        {0xFE, 0xFF, 0, 0, 0, 0, 5, 0, 6, 0, 0, 0},
        bytes(21),
    };
    for (const bytes &section : sections)
        block.insert(block.end(), section.begin(), section.end());
    return block;
}

TEST(BoardDescriptor, CanComeFromABlockInTheBootstrapNvram)
{
    with_started_board([](rig &r, machine::companion &board) {
        const bytes block = configuration_block();
        board.overwrite(machine::BOOTSTRAP_NVRAM, 1024, block);
        setup_board_configuration(&info, false);
        EXPECT_EQ(board_get_max_da_devices(), 2u);
        EXPECT_EQ(board_get_internal_connector_physical_phy_map(0), 0x0Cu);
        EXPECT_EQ(board_get_external_connector_physical_phy_map(0), 0x12u);
        EXPECT_EQ(board_physical_to_logical_phy(3), 0u);
        EXPECT_EQ(connector_number_to_id(0, true), 1);
        EXPECT_TRUE(board_external_connector_on_onboard_expander(1));
        EXPECT_FALSE(board_internal_connector_on_onboard_expander(0));
        EXPECT_EQ(board_get_gpio_handle_map()[0].value, 6u);
        EXPECT_EQ(board_get_gpio_handle_map()[1].id, GPIO_HANDLE_MAP_END);

        for (size_t length = 0; length < block.size(); length++)
            EXPECT_EQ(parse_board_configuration(&info, part_of(block, 0, length).data(), length, false), -1) << length;

        const struct {
            unsigned offset;
            u8 value;
            const char *report;
        } flaws[] = {{1, 'X', "Invalid signature"},
                     {35, 7, "Invalid min link rate of 0x7"},
                     {65, 3, "Invalid internal connector 0 mode of 0x3"},
                     {102, 6, "Invalid sensor 0 location of 0x6"},
                     {45, 200, "Unable to process board configuration"}};
        for (const auto &flaw : flaws) {
            r.clear_log();
            board.overwrite(machine::BOOTSTRAP_NVRAM, 1024, block);
            board.overwrite(machine::BOOTSTRAP_NVRAM, 1024 + flaw.offset, bytes{flaw.value});
            setup_board_configuration(&info, false);
            EXPECT_TRUE(r.logged(flaw.report)) << flaw.report;
            EXPECT_STREQ(board_vendor_id(), "Unknown");
            EXPECT_EQ(board_get_total_connector_count(), 0);
        }
    });
}

TEST(BoardDescriptor, ACapabilityListThatLoopsEnds)
{
    u8 config[PCI_CONFIG_BYTES] = {};
    config[PCI_STATUS] = PCI_STATUS_CAP_LIST;
    config[PCI_CAPABILITY_LIST] = config[0x51] = 0x40;
    config[0x41] = 0x50;
    config[0x50] = PCI_CAP_ID_MSI;
    EXPECT_EQ(pci_get_capability_offset(config, PCI_CAP_ID_MSI), 0x50u);
    EXPECT_EQ(pci_get_capability_offset(config, PCI_CAP_ID_EXP), 0u);
}

TEST(ControllerMode, ADualDomainDeviceIsNotSplitBetweenModes)
{
    with_started_board([](rig &r, machine::companion &) {
        interrupts_off lock;
        PALDeviceInfo &device = pal_device(2);
        device.DevPresStatus = 1;
        device.PathsPresent = 2;
        device.PathPresentMap = 0x5;
        device.Path[2].ConnID = 1;

        nvram_ctrlr_mode split = {CTRLR_MODE_MIXED, {CTRLR_MODE_RAID, CTRLR_MODE_HBA}};
        EXPECT_FALSE(check_and_set_ctrlr_and_connector_modes(&split, false));
        EXPECT_TRUE(r.logged("D002 is dual domain and connectors 1 and 0 have different modes."));
        EXPECT_EQ(get_persistent_controller_mode(), CTRLR_MODE_RAID);

        nvram_ctrlr_mode together = {CTRLR_MODE_MIXED, {CTRLR_MODE_HBA, CTRLR_MODE_HBA}};
        EXPECT_TRUE(check_and_set_ctrlr_and_connector_modes(&together, false));
        EXPECT_EQ(get_persistent_controller_mode(), CTRLR_MODE_MIXED);
        device.DevPresStatus = device.PathsPresent = device.PathPresentMap = 0;
    });
}

// Both signatures were made with the private key: the second over a message with one wrong byte of padding.
constexpr char DIGEST[] = "c3bf47ea1f4a4a605470313cacb3a44f4a461f68c6faeab07e737610cb5ac835";
constexpr char SIGNATURE[] =
    "d4d38cf928328fcdd6fb933390ea7e24ec6eb103c4134cd11d90e075f453b4074b60c2dbad7a6980048bf87979b54b9a85d778a8"
    "5d286b2143a1509077b47d33adf872848d9b898ec8369b08cee7d4eff2c01513d70c743321028dca60dafc788686e97244ece5fd"
    "5787e92d8380d1bea8e7d61280bb42d3693389d7dd784b01298726cc047e027c987fce1abcce59b73519b3f24f8d3ed8466f82a6"
    "3c354a04431170897191534cce8f437e13db8faa6a4cf14fa5709cdb8be44f8e6ee6821d8c8c66084bff57c8a17878d4d442f140"
    "57c5e52caef5d5e110d07ff41b1fb10461cedc3a5db054c5031a5061bd5d88ae9d70457aef188bf2f704e876eab1f040";
constexpr char BADLY_PADDED[] =
    "c19e71bd60f7263d82150c410e3d1d48a901d78d38c3d16014052dccdb4a6fbcc01877a62be209393880d279c036779cc87f5aea"
    "145d3a3dab3e23ecca9388b703f6dabf721ddbc487cec05a8218d59b00d4b60b8fb052a769e579ccbf78bea8effcba1d26319403"
    "19d3749904446f59e51bf5b6440a3971f637e3f5326f606aa54d8b422c26bed50120ac88fe483a5adeb7d79b1ceb92f19e128ff2"
    "5454e9d1f1fc9721b77e8058bff93e6b4016fc9f20dff2e13e5f5540bcbc697c9800950eb19c501293cd396e0a94a64b0ee69229"
    "057fce2fd5e003ae611e4a8ee2bc869b2a8ee5fc7651d6a9f0641c85398a36e854928bbf1db544eb1e31ed6a6598958f";

bytes from_hex(std::string_view text)
{
    bytes result;
    for (size_t i = 0; i < text.size(); i += 2)
        result.push_back(std::stoi(std::string(text.substr(i, 2)), nullptr, 16));
    return result;
}

bool verifies(const bytes &digest, const bytes &signature)
{
    u16 words[RSA_WORDS];
    RsaSignature_CopyConv(words, signature.data());
    return RsaSignature_Verify(digest.data(), words);
}

TEST(FirmwareSignature, OnlyTheKeysOwnVerifies)
{
    bytes digest = from_hex(DIGEST), signature = from_hex(SIGNATURE);
    EXPECT_TRUE(verifies(digest, signature));
    EXPECT_FALSE(verifies(digest, from_hex(BADLY_PADDED)));
    EXPECT_FALSE(verifies(digest, bytes(RSA_BYTES, 0xFF)));

    digest[0] ^= 1;
    EXPECT_FALSE(verifies(digest, signature));
    signature[100] ^= 1;
    EXPECT_FALSE(verifies(from_hex(DIGEST), signature));
}

}  // namespace
}  // namespace tarvo::test
