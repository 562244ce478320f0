// The commands by which a shelf's enclosure processor is asked to reach a carrier, byte for byte.
#include "firmware/drives/encl/carrier/carrier_access.h"
#include "firmware/drives/encl/carrier/carrier_authentication.h"
#include "firmware/drives/encl/carrier/tray_save.h"
#include "firmware/records/drives/boxes.h"
#include "tests/inside/sas_rig.h"

namespace tarvo::test {
namespace {

constexpr u8 BOX = 9, BAY = 7, PROCESSOR = 2;

// Any SAS device will do for the processor. The box exists only while the background task does the work.
void with_relaying_shelf(const std::function<sas_answer(const sas_command &)> &relay, const std::function<void()> &work)
{
    sas_disk processor;
    processor.script = [&](const sas_command &command) {
        return command.opcode() == 0x26 || command.opcode() == 0x27 ? std::optional(relay(command)) : std::nullopt;
    };
    sas_port port;
    port.attach(processor, PROCESSOR);
    rig r(NO_SATA_DISKS);

    in_task([&] {
        box_record &box = sas_enclosure[BOX];
        drive_params[PROCESSOR].inquiry_data.vendor_specific[SEP_FEATURE_BYTE] = SEP_FEATURE_CARRIERS;
        box.drive = box.io_module[0].sep_index = PROCESSOR;
        box.io_module_present_map = 1;
        box.active_io_module = 0;
        box.protocol = BOX_SES;
        box.present = 1;
        work();
        box.present = 0;
    });
}

TEST(CarrierRelay, ReplacesTheRecordOfABayWithoutALinkAndKeepsWhatTheShelfLogs)
{
    for (const u8 log_type : {1, 3}) {
        in_own_process([=] {
            std::vector<bytes> cdbs;
            VC_TRAY_DATA tray = {
                .ctrl_info = {.save_reason = TRAY_SAVE_FAILURE, .drive_failure_reason_code = FAIL_NO_LINK}};
            const auto relay = [&](const sas_command &command) {
                cdbs.emplace_back(command.cdb.begin(), command.cdb.begin() + 10);
                sas_answer answer = {bytes(command.room)};
                if (command.cdb[6] == 0x23)
                    answer.data[11] = 1;
                else if (command.cdb[6] == 0x21)
                    memcpy(answer.data.data(), &tray, sizeof tray);
                else if (command.cdb[6] == 0x25)
                    answer.data[0] = log_type, answer.data[28] = 45;
                else if (command.cdb[6] == 0x20)
                    memcpy(&tray, command.data.data(), sizeof tray);
                return answer;
            };
            with_relaying_shelf(relay, [] {
                save_vc_tray_data_inst_not_found(BOX, BAY);
                for (const auto &[box, bay] : {std::pair<u32, u32>(BOX, 256 + BAY), {BOX + 1, BAY}, {255, BAY}})
                    EXPECT_FALSE(vexal_carrier_write_protect(carrier_in_bay(box, bay), false));
            });

            EXPECT_EQ(cdbs, (std::vector<bytes>{{0x26, 0, BAY, 0, 0, 0, 0x23, 0, 16, 0},
                                                {0x26, 0, BAY, 0, 0, 0, 0x21, 0, 250, 0},
                                                {0x26, 0, BAY, 0, 0, 0, 0x25, 0, 32, 0},
                                                {0x27, 0, BAY, 11, 0, 0, 0x22, 0, 0, 0},
                                                {0x27, 0, BAY, 0, 0, 0, 0x20, 0, 250, 0},
                                                {0x27, 0, BAY, 11, 1, 0, 0x22, 0, 0, 0}}));
            EXPECT_EQ(tray.target_info.bay_number, BAY);
            EXPECT_EQ(tray.encl_info.info_type, log_type);
            EXPECT_EQ(tray.encl_info.shelf.highest_temperature, log_type == 3 ? 45 : 0);
            EXPECT_EQ(tray.encl_info.shelf.pid[0] != 0, log_type == 1) << "the processor's name stands in for a log";
        });
    }
}

TEST(CarrierRelay, HasAShelfAnswerTheChallengeForADriveThatIsNotThere)
{
    in_own_process([] {
        bytes asked;
        const auto relay = [&](const sas_command &command) {
            if (command.cdb[6] == 0x30)
                asked = command.data;
            sas_answer answer = {command.room ? asked : bytes{}};
            answer.data.resize(command.room, 0x77);
            return answer;
        };
        authentication_values values = {.key_index = 5, .challenge = {0x10}};
        with_relaying_shelf(relay, [&] { generate_authentication_response(0, &values); });

        ASSERT_EQ(asked.size(), 17u);
        EXPECT_EQ(std::pair(asked.front(), asked.back()), (std::pair<u8, u8>(0x10, 5)));
        EXPECT_EQ(values.response[15], 0x77);
    });
}

}  // namespace
}  // namespace tarvo::test
