// The description of the health stream. The names are the ones that its readers look for, spelling and all.
#include "firmware/commands/bmic/management_processor/stream_descriptors.h"

#include <cstring>
#include <span>

namespace tarvo {
namespace {

// Of a record's code, or of a field.
struct description {
    u8 number;
    const char *name;
    u8 attribute;
    u8 size;
    u8 version = 1;
};

constexpr u8 BYTES = VALUE_BYTES | CLASS_CONFIGURATION;
constexpr u8 TEXT = VALUE_TEXT | CLASS_CONFIGURATION;
constexpr u8 NUMBER = VALUE_NUMBER | CLASS_CONFIGURATION;
constexpr u8 COUNTER = VALUE_NUMBER | CLASS_STATISTIC;

constexpr size_t described_bytes(std::span<const description> fields)
{
    size_t bytes = 0;
    for (const description &field : fields)
        bytes += field.size;
    return bytes;
}

// ---- The records

constexpr description VXFW_DescRecord_Codes[] = {
    {RECORD_CONTROLLER, "Controller Information", BYTES, 0},
    {RECORD_CACHE_MODULE, "Cache Module Information", BYTES, 0},
    {RECORD_CACHE_CONFIGURATION, "Cache Configuration Information", BYTES, 0},
    {RECORD_ENCRYPTION, "Encryption Information", BYTES, 0},
    {RECORD_VOLUME, "Logical Drive Information", BYTES, 0},
    {RECORD_DRIVE, "Physical Drive Information", BYTES, 0},
    {RECORD_ENCLOSURE, "Drive Enclosure Information", BYTES, 0},
    {RECORD_CABLE, "Managed Cable Information", BYTES, 0},
    {RECORD_BACKUP_EVENT, "Data Backup/Restore Event", VALUE_BYTES | CLASS_INFORMATIONAL, 0},
    {RECORD_BACKUP_ERROR, "Data Backup/Restore Event", VALUE_BYTES | CLASS_CRITICAL, 0},
    {RECORD_CRITICAL_EVENT, "Critical System Event", VALUE_BYTES | CLASS_CRITICAL, 0},
    {RECORD_NON_CRITICAL_EVENT, "Non Critical System Event", VALUE_BYTES | CLASS_NON_CRITICAL, 0},
    {RECORD_INFORMATIONAL_EVENT, "Informational System Event", VALUE_BYTES | CLASS_INFORMATIONAL, 0},
    {RECORD_POST_MESSAGE, "Post Message Event", VALUE_BYTES | CLASS_NON_CRITICAL, 0},
    {RECORD_CRITICAL_POST_MESSAGE, "Post Message Critical Event", VALUE_BYTES | CLASS_CRITICAL, 0},
    {RECORD_POWER_SETTINGS, "Configured Power Settings", BYTES, 0, 2},
    {RECORD_DRIVE_ERROR, "Drive Error Log", TEXT, 0, 2},
    {RECORD_LAST_LOCKUP, "Last Lockup Stack", VALUE_TEXT | CLASS_CRITICAL, 0, 2},
    {RECORD_CONSOLE_TEXT, "Serial Output Buffer Data", TEXT, 0, 2},
    {RECORD_CRASH_DUMP, "Crash Dump", BYTES, 0, 2},
};

constexpr description VXDC_DescRecord_Codes[] = {
    {POLLED_DRIVE, "Drive Information", VALUE_BYTES | CLASS_STATISTIC, 0},
    {POLLED_VOLUME, "Logical Unit Information", VALUE_BYTES | CLASS_STATISTIC, 0},
    {POLLED_PROCESSOR, "CPU Information", VALUE_BYTES | CLASS_STATISTIC, 0},
    {POLLED_CACHE, "Cache Information", VALUE_BYTES | CLASS_STATISTIC, 0},
    {POLLED_MEMORY_ERRORS, "Memory ECC Errors", COUNTER, 4, 2},
    {POLLED_TEMPERATURE, "Controller Temperature", COUNTER, 4},
};

// ---- Their fields, one to a line
// clang-format off

constexpr description VXFW_FieldDescRecord_CtrlInfo[] = {
    {0, "Controller ID", NUMBER, 2},
    {1, "Firmware Version", TEXT, 5},
    {2, "Bootblock Version", TEXT, 5},
    {3, "HAL-PL Version", TEXT, 14},
    {4, "Product ID", TEXT, 17},
    {5, "CPU Revision", NUMBER, 1},
    {6, "Board Serial Number", TEXT, 17},
    {7, "Controller WWID", BYTES, 17},
    {9, "PCI Revision", NUMBER, 1},
    {10, "PCI Lanes Used", NUMBER, 1},
    {11, "PCI Link Speed", TEXT, 10},
    {12, "Controller Memory Size", NUMBER, 4},
    {13, "Cache PIC Revision", NUMBER, 1},
    {14, "Backup Power Source Present", NUMBER, 2},
    {15, "Max Logical Drives Supported", NUMBER, 1},
    {16, "Max Drives Per Logical Unit", NUMBER, 1},
    {17, "Max Physical Drives Supported", NUMBER, 2},
    {18, "Number of Physical Drives", NUMBER, 1},
    {19, "Number of Logical Units", NUMBER, 1},
    {20, "Number of Enclosures", NUMBER, 1},
    {21, "Number of Expanders", NUMBER, 1},
    {22, "Configuration Signature", NUMBER, 4},
    {23, "Board ID", NUMBER, 4},
    {24, "Marketing Revision", NUMBER, 1},
    {25, "CPLD Revision", NUMBER, 1},
    {26, "PCI Device ID", NUMBER, 2},
    {27, "PCI Vender ID", NUMBER, 2},
    {28, "Build Number", NUMBER, 2},
    {29, "Incarnation Number", NUMBER, 2},
    {30, "NVRAM Flags", NUMBER, 1},
    {31, "Previous Host Serial Number 1", NUMBER, 16},
    {32, "Previous Host Serial Number 2", NUMBER, 16},
    {33, "Spare Part Number", TEXT, 16},
};
static_assert(described_bytes(VXFW_FieldDescRecord_CtrlInfo) ==
              sizeof(health_controller) - sizeof(health_controller::undescribed));

constexpr description VXFW_FieldDescRecord_CacheInfo[] = {
    {0, "Controller ID", NUMBER, 1},
    {1, "Serial Number", TEXT, 16},
    {2, "Transfer Rate Reason", TEXT, 32},
    {3, "Transfer Rate", NUMBER, 2},
    {4, "Data Width", NUMBER, 2},
    {5, "DRAM Manufacturer", NUMBER, 1},
    {6, "DRAM Die Revision", NUMBER, 1},
    {7, "Registered Buffer Manufacturer", NUMBER, 1},
    {8, "Registered Buffer Revision", NUMBER, 1},
    {9, "NAND Flash Manufacturer", NUMBER, 1},
    {10, "NAND Flash Revision", NUMBER, 1},
    {11, "NAND Flash Grade", NUMBER, 1},
    {12, "PCB Manufacturer", NUMBER, 1},
    {13, "Spare Part Number", TEXT, 16},
};
static_assert(described_bytes(VXFW_FieldDescRecord_CacheInfo) == sizeof(health_cache_module));

constexpr description VXFW_FieldDescRecord_CacheConfigInfo[] = {
    {0, "Controller ID", NUMBER, 1},
    {1, "Read Size", NUMBER, 2},
    {2, "Write Size", NUMBER, 2},
    {3, "Write Cache Percentage", NUMBER, 1},
    {4, "Disable Flag", NUMBER, 1},
    {5, "Cache Memory Size", NUMBER, 2},
};
static_assert(described_bytes(VXFW_FieldDescRecord_CacheConfigInfo) == sizeof(health_cache_configuration));

constexpr description VXFW_FieldDescRecord_EncryptionInfo[] = {
    {0, "Controller ID", NUMBER, 1},
    {1, "Encryption State", TEXT, 21},
    {2, "Local Key Cache Enabled", TEXT, 4},
    {3, "Crypto officer password set", TEXT, 4},
    {4, "User password set", TEXT, 4},
    {5, "Firmware locked", TEXT, 4},
    {6, "Crypto password recovery set", TEXT, 4},
    {7, "Master Key name set", TEXT, 4},
    {8, "Controller password set", TEXT, 4},
    {9, "Controller password suspended", TEXT, 4},
    {10, "Plaintext logical drive creation enabled", TEXT, 4},
    {11, "Reason for zeroizing CSP NVRAM", TEXT, 40},
    {12, "State of CSP NVRAM", TEXT, 12},
};

constexpr description VXFW_FieldDescRecord_LunInfo[] = {
    {0, "Controller ID", NUMBER, 1},
    {1, "Logical Unit Handle", NUMBER, 1},
    {2, "RAID Level", TEXT, 4},
    {3, "Strip Size in Bytes", NUMBER, 4},
    {4, "Logical Unit State", TEXT, 28},
    {5, "Number of Drives in Logical Unit", NUMBER, 2},
    {6, "Number of Data Drives in Logical Unit", NUMBER, 2},
    {7, "Number of Parity Drives in Logical Unit", NUMBER, 2},
    {8, "Number of Parity Groups", NUMBER, 1},
    {9, "Total Number of Spares", NUMBER, 1},
    {10, "Logical Unit Size in MiB", NUMBER, 8},
    {11, "Logical Unit Cache Attribute", TEXT, 9},
    {12, "Drive Map", BYTES, 32, 2},
    {13, "Spare Map", BYTES, 32, 2},
    {14, "Surface Scan Status", TEXT, 11},
    {15, "Consistency Check Failed During Surface Scan", NUMBER, 1, 2},
    {16, "Waiting for First Write During Surface Scan", NUMBER, 1, 2},
    {17, "Unrecoverable Blocks During Surface Scan", NUMBER, 1, 2},
    {18, "New Unrecoverable Blocks During Surface Scan", NUMBER, 1, 2},
    {19, "Data Security", TEXT, 10},
    {20, "Logical Unit Configuration Signature", NUMBER, 4},
    {21, "Block Size", NUMBER, 2},
    {22, "Blocks on Volume", NUMBER, 8},
    {24, "Cache Enabled", NUMBER, 1},
    {25, "Accelerator Status", TEXT, 9},
    {26, "Unique ID", BYTES, 16},
    {27, "Spare State", NUMBER, 1},
    {28, "Active Spare Map", NUMBER, 4},
};
static_assert(described_bytes(VXFW_FieldDescRecord_LunInfo) ==
              sizeof(health_volume) - sizeof(health_drive_map::further_drives));

constexpr description VXFW_FieldDescRecord_PhyDriveInfo[] = {
    {0, "Controller ID", NUMBER, 1},
    {1, "Drive Handle", NUMBER, 2},
    {2, "Port Number", NUMBER, 2},
    {3, "Box Number", NUMBER, 2},
    {4, "Bay Number", NUMBER, 2},
    {5, "Drive WWID", BYTES, 8},
    {6, "Drive Type", TEXT, 5},
    {7, "Drive Model", TEXT, 17},
    {8, "Drive Firmware", TEXT, 5},
    {9, "Drive Serial Number", TEXT, 21},
    {10, "Drive Authentication", NUMBER, 1},
    {11, "Vexal Carrier Authentication", NUMBER, 1},
    {12, "Vexal Carrier Firmware Version", NUMBER, 1},
    {13, "Vexal Carrier Bootloader Version", NUMBER, 1},
    {14, "Drive Negotiated Link Rate", NUMBER, 1},
    {15, "Drive Size", NUMBER, 8},
    {16, "Drive Extended Firmware", TEXT, 9},
    {17, "Drive RPM", NUMBER, 4},
    {18, "Max Link Rate", NUMBER, 1},
    {19, "Drive Form Factor", NUMBER, 1},
};
static_assert(described_bytes(VXFW_FieldDescRecord_PhyDriveInfo) == sizeof(health_drive));

constexpr description VXFW_FieldDescRecord_EnclosureInfo[] = {
    {0, "Controller ID", NUMBER, 1},
    {1, "Enclosure Handle", NUMBER, 2},
    {2, "Enclosure Port ID", NUMBER, 2},
    {3, "Enclosure Box Index", NUMBER, 2},
    {4, "Enclosure External", NUMBER, 1},
    {5, "Enclosure Model", TEXT, 21},
    {6, "Enclosure Firmware", TEXT, 5},
    {7, "Enclosure Serial Number", TEXT, 21},
    {8, "Enclosure Bay Count", NUMBER, 2},
    {9, "Enclosure WWID", BYTES, 8},
    {10, "Enclosure Protocol", NUMBER, 1},
};
static_assert(described_bytes(VXFW_FieldDescRecord_EnclosureInfo) == sizeof(health_enclosure));

constexpr description VXFW_FieldDescRecord_CableInfo[] = {
    {0, "Controller ID", NUMBER, 1},
    {1, "Cable Handle", NUMBER, 2},
    {2, "Cable State", NUMBER, 4},
    {3, "Vender Part Number", TEXT, 16},
    {4, "Vender Revision", TEXT, 2},
    {5, "Vender Serial", TEXT, 16},
    {6, "Cable Length", NUMBER, 2},
};
static_assert(described_bytes(VXFW_FieldDescRecord_CableInfo) == sizeof(health_cable));

constexpr description VXFW_FieldDescRecord_DataBackupInfo[] = {
    {0, "Type of Event", VALUE_NUMBER | CLASS_INFORMATIONAL, 1},
    {1, "Reason Event Happened", VALUE_TEXT | CLASS_INFORMATIONAL, 40},
    {2, "PIC Registers", VALUE_BYTES | CLASS_INFORMATIONAL, 40},
};

constexpr description VXFW_FieldDescRecord_DataBackupError[] = {
    {0, "Type of Event", VALUE_NUMBER | CLASS_CRITICAL, 1},
    {1, "Reason Event Happened", VALUE_TEXT | CLASS_CRITICAL, 40},
    {2, "PIC Registers", VALUE_BYTES | CLASS_CRITICAL, 40},
};

constexpr description VXFW_FieldDescRecord_CriticalEventInfo[] = {
    {0, "Event Code", VALUE_NUMBER | CLASS_CRITICAL, 1},
    {1, "Extended Code", VALUE_NUMBER | CLASS_CRITICAL, 2},
    {2, "Event Message", VALUE_TEXT | CLASS_CRITICAL, 0},
};

constexpr description VXFW_FieldDescRecord_NonCriticalEventInfo[] = {
    {0, "Event Code", VALUE_NUMBER | CLASS_NON_CRITICAL, 1},
    {1, "Extended Code", VALUE_NUMBER | CLASS_NON_CRITICAL, 2},
    {2, "Event Message", VALUE_TEXT | CLASS_NON_CRITICAL, 0},
};

constexpr description VXFW_FieldDescRecord_InformativeEventInfo[] = {
    {0, "Event Code", VALUE_NUMBER | CLASS_INFORMATIONAL, 1},
    {1, "Extended Code", VALUE_NUMBER | CLASS_INFORMATIONAL, 2},
    {2, "Event Message", VALUE_TEXT | CLASS_INFORMATIONAL, 0},
};

constexpr description VXFW_FieldDescRecord_PostInfo[] = {
    {0, "Message Size", VALUE_NUMBER | CLASS_NON_CRITICAL, 2},
    {1, "Post Message", VALUE_TEXT | CLASS_NON_CRITICAL, 0},
};

constexpr description VXFW_FieldDescRecord_CriticalPostInfo[] = {
    {0, "Message Size", VALUE_NUMBER | CLASS_CRITICAL, 2},
    {1, "Post Message", VALUE_TEXT | CLASS_CRITICAL, 0},
};

constexpr description VXFW_FieldDescRecord_DriveErrorLog[] = {
    {0, "Controller ID", NUMBER, 1, 2},
    {1, "Error Type", NUMBER, 1, 2},
    {2, "SCSI Operation", NUMBER, 1, 2},
    {3, "SCSI Status", NUMBER, 1, 2},
    {4, "CAM Status", NUMBER, 1, 2},
    {5, "Sense Key", NUMBER, 1, 2},
    {6, "Qualifier", NUMBER, 1, 2},
    {7, "Sense Code", NUMBER, 1, 2},
    {8, "Block Valid", NUMBER, 1, 2},
    {9, "Block", NUMBER, 4, 2},
    {10, "Time of Event", NUMBER, 4, 2},
    {11, "Additional Info", NUMBER, 2, 2},
    {12, "Current Reference Time", NUMBER, 4, 2},
    {13, "Total Errors Logged", NUMBER, 4, 2},
    {14, "WWID", NUMBER, 8, 2},
};
static_assert(described_bytes(VXFW_FieldDescRecord_DriveErrorLog) == sizeof(health_drive_error));

constexpr description VXFW_FieldDescRecord_PowerInfo[] = {
    {0, "Controller ID", NUMBER, 1, 2},
    {1, "DDR Frequency", NUMBER, 4, 2},
    {2, "PCI Lanes", NUMBER, 4, 2},
    {3, "PCI Speed", NUMBER, 4, 2},
};

constexpr description VXFW_FieldDescRecord_LockupData[] = {
    {0, "Last Lockup Stack", VALUE_TEXT | CLASS_CRITICAL, 0, 2},
};

constexpr description VXFW_FieldDescRecord_SOBData[] = {
    {0, "SOB Data", TEXT, 80, 2},
};

constexpr description VXFW_FieldDescRecord_CrashDumpData[] = {
    {0, "Total Size", NUMBER, 4, 2},
    {1, "Data Offset", NUMBER, 4, 2},
    {2, "Binary Packet", BYTES, 0, 2},
};

constexpr description VXDC_FieldDescRecord_HDPolledInfo[] = {
    {0, "Drive Number", NUMBER, 2},
    {1, "Sectors Read", COUNTER, 8},
    {2, "Sectors Written", COUNTER, 8},
    {3, "Service Time in minutes", COUNTER, 4},
    {4, "Hot Plug Count", COUNTER, 4},
    {5, "Total Drive Errors Logged", COUNTER, 4, 2},
    {6, "Current Temperature", COUNTER, 4},
    {7, "Unrecoverable Read Errors", COUNTER, 4, 2},
    {8, "Unrecoverable Write Errors", COUNTER, 4, 2},
    {9, "Media Errors", COUNTER, 2, 2},
    {10, "Port ID", NUMBER, 2},
    {11, "Box Number", NUMBER, 1},
    {12, "Bay Number", NUMBER, 1},
    {13, "Power on Hours", COUNTER, 2},
    {14, "SSD Percent Endurance Used", COUNTER, 2},
};
static_assert(described_bytes(VXDC_FieldDescRecord_HDPolledInfo) == sizeof(polled_drive));

constexpr description VXDC_FieldDescRecord_LUPolledInfo[] = {
    {0, "Logical Unit", NUMBER, 1},
    {1, "Number of Surface Scan Passes", COUNTER, 4},
    {2, "Surface Scan Pass Time", COUNTER, 4},
    {3, "Blocks Reassinged", COUNTER, 4},
    {4, "Inconsistencies Repaired", COUNTER, 4},
};
static_assert(described_bytes(VXDC_FieldDescRecord_LUPolledInfo) == sizeof(polled_volume));

constexpr description VXDC_FieldDescRecord_CPUPolledInfo[] = {
    {0, "Processor Number", NUMBER, 1},
    {1, "Percent Utilized", COUNTER, 4},
};
static_assert(described_bytes(VXDC_FieldDescRecord_CPUPolledInfo) == sizeof(polled_processor));

constexpr description VXDC_FieldDescRecord_CachePolledInfo[] = {
    {0, "Cache Module Temperature", COUNTER, 4},
    {1, "Supercap Temperature", COUNTER, 4},
};
static_assert(described_bytes(VXDC_FieldDescRecord_CachePolledInfo) == sizeof(polled_cache));

constexpr description VXDC_FieldDescRecord_MEMPolledInfo[] = {
    {0, "Memory ECC Errors", COUNTER, 4, 2},
};

constexpr description VXDC_FieldDescRecord_CtrlPolledInfo[] = {
    {0, "Controller Temperature", COUNTER, 4},
};

// clang-format on

// ---- The order in which they are sent

struct description_table {
    stream_group group;
    u8 kind;
    std::span<const description> rows;
    u8 code;  // of the record whose fields these are
};

constexpr description_table tables[] = {
    {stream_group::firmware, DESCRIBES_CODE, VXFW_DescRecord_Codes},
    {stream_group::data_collection, DESCRIBES_CODE, VXDC_DescRecord_Codes},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_CtrlInfo, RECORD_CONTROLLER},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_CacheInfo, RECORD_CACHE_MODULE},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_CacheConfigInfo, RECORD_CACHE_CONFIGURATION},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_EncryptionInfo, RECORD_ENCRYPTION},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_LunInfo, RECORD_VOLUME},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_PhyDriveInfo, RECORD_DRIVE},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_EnclosureInfo, RECORD_ENCLOSURE},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_CableInfo, RECORD_CABLE},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_DataBackupInfo, RECORD_BACKUP_EVENT},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_DataBackupError, RECORD_BACKUP_ERROR},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_CriticalEventInfo, RECORD_CRITICAL_EVENT},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_NonCriticalEventInfo, RECORD_NON_CRITICAL_EVENT},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_InformativeEventInfo, RECORD_INFORMATIONAL_EVENT},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_PostInfo, RECORD_POST_MESSAGE},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_CriticalPostInfo, RECORD_CRITICAL_POST_MESSAGE},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_DriveErrorLog, RECORD_DRIVE_ERROR},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_PowerInfo, RECORD_POWER_SETTINGS},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_LockupData, RECORD_LAST_LOCKUP},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_SOBData, RECORD_CONSOLE_TEXT},
    {stream_group::firmware, DESCRIBES_FIELD, VXFW_FieldDescRecord_CrashDumpData, RECORD_CRASH_DUMP},
    {stream_group::data_collection, DESCRIBES_FIELD, VXDC_FieldDescRecord_HDPolledInfo, POLLED_DRIVE},
    {stream_group::data_collection, DESCRIBES_FIELD, VXDC_FieldDescRecord_LUPolledInfo, POLLED_VOLUME},
    {stream_group::data_collection, DESCRIBES_FIELD, VXDC_FieldDescRecord_CPUPolledInfo, POLLED_PROCESSOR},
    {stream_group::data_collection, DESCRIBES_FIELD, VXDC_FieldDescRecord_CachePolledInfo, POLLED_CACHE},
    {stream_group::data_collection, DESCRIBES_FIELD, VXDC_FieldDescRecord_MEMPolledInfo, POLLED_MEMORY_ERRORS},
    {stream_group::data_collection, DESCRIBES_FIELD, VXDC_FieldDescRecord_CtrlPolledInfo, POLLED_TEMPERATURE},
};

u32 next_table;
u32 next_row;

stream_descriptor descriptor_of(const description_table &table, const description &row, u8 pci_slot)
{
    const bool of_field = table.kind == DESCRIBES_FIELD;
    stream_descriptor descriptor = {.kind = table.kind,
                                    .group = table.group,
                                    .code = of_field ? table.code : row.number,
                                    .field = of_field ? row.number : u8{0},
                                    .attribute = row.attribute,
                                    .size = row.size,
                                    .version = row.version,
                                    .pci_slot = pci_slot};
    memcpy(descriptor.name, row.name, strnlen(row.name, sizeof(descriptor.name) - 1));
    return descriptor;
}

bool send_table(stream_section &section, const description_table &table)
{
    const bool complete = send_each(next_row, static_cast<u32>(table.rows.size()), [&](u32 row) {
        return bb_com_send_descriptor(section, descriptor_of(table, table.rows[row], section.pci_slot));
    });
    if (complete)
        next_row = 0;
    return complete;
}

}  // namespace

bool fill_bb_desc_records(stream_section &section)
{
    const description_table &first = tables[next_table];
    return send_each(next_table, count_of(tables), [&](u32 index) {
        const description_table &table = tables[index];
        return table.group == first.group && table.kind == first.kind && send_table(section, table);
    });
}

}  // namespace tarvo
