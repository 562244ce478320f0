#include "tests/support/health_reader.h"

#include <cstring>

namespace tarvo::test {

u64 health_record::number(const std::string &field) const
{
    u64 value = 0;
    std::memcpy(&value, fields.at(field).data(), std::min(fields.at(field).size(), sizeof(value)));
    return value;
}

std::string health_record::text(const std::string &field) const
{
    const std::string all(fields.at(field).begin(), fields.at(field).end());
    return all.substr(0, all.find_last_not_of(std::string(" \0", 2)) + 1);
}

size_t health_reader::take(const bytes &reply)
{
    size_t at = 16;
    for (unsigned section = 0; section < 4 && at + 4 <= reply.size(); section++)
        at += load_le32(&reply[at]);
    if (at + 4 > reply.size())
        return 0;

    const size_t length = load_le32(&reply[at]), end = at + length;
    EXPECT_EQ(end, load_le32(&reply[8]));
    EXPECT_LE(end, reply.size());
    for (at += 4; at < end && end <= reply.size(); at += 4 + load_le16(&reply[at + 2]))
        take_record({&reply[at], 4u + load_le16(&reply[at + 2])});
    EXPECT_EQ(at, end);
    return length;
}

size_t health_reader::read(size_t buffer_bytes)
{
    const host::reply answer = host::ciss(host::CONTROLLER_LUN, obel_init(SAMPLE_HEALTH_STREAM, buffer_bytes));
    EXPECT_TRUE(ok(answer));
    return take(answer.data);
}

void health_reader::catch_up()
{
    for (unsigned replies = 0; read() > 4 || announced.empty(); replies++)
        ASSERT_LT(replies, 200u);
}

void health_reader::take_record(std::span<const u8> record)
{
    EXPECT_EQ(record[0], 1);
    switch (load_le32(&record[4])) {
    case 17:
        EXPECT_EQ(load_le32(&record[16]), record.size() - 20);
        for (size_t at = 20; at < record.size(); at += 44)
            take_descriptor(&record[at]);
        break;
    case 3:
        announced.push_back(kinds_.at({record[16], record[20]}).name);
        break;
    case 18:
        EXPECT_EQ(load_le32(&record[16]), record.size() - 68);
        take_data(kinds_.at({record[1] == 9 ? 8 : record[1], record[24]}), record.subspan(68));
        break;
    default:
        ADD_FAILURE() << "a record of unknown type";
    }
}

void health_reader::take_descriptor(const u8 *descriptor)
{
    const std::pair<u8, u8> key = {descriptor[1], descriptor[2]};
    const std::string name = reinterpret_cast<const char *>(descriptor + 12);
    if (descriptor[0] == 0x86) {
        EXPECT_TRUE(kinds_.emplace(key, kind{name}).second) << name;
        return;
    }
    std::vector<field> &fields = kinds_.at(key).fields;
    EXPECT_TRUE(fields.empty() || fields.back().number < descriptor[3]) << name;
    fields.push_back({descriptor[3], name, descriptor[9]});
}

// The last field takes what is left. One record has a field without a descriptor, which takes what the others leave.
void health_reader::take_data(const kind &described, std::span<const u8> payload)
{
    size_t undescribed = payload.size();
    for (const field &it : described.fields)
        undescribed -= it.size;

    health_record record{described.name, {}, double(clock_ns()) / NS_PER_SECOND};
    for (const field &it : described.fields) {
        if (it.name == "PCI Revision")
            payload = payload.subspan(undescribed);
        const size_t size = &it == &described.fields.back() ? payload.size() : it.size;
        ASSERT_LE(size, payload.size()) << it.name;
        record.fields[it.name].assign(payload.begin(), payload.begin() + size);
        payload = payload.subspan(size);
    }
    records.push_back(record);
}

std::vector<health_record> health_reader::named(const std::string &name) const
{
    std::vector<health_record> found;
    std::ranges::copy_if(records, std::back_inserter(found), [&](const auto &it) { return it.name == name; });
    return found;
}

std::vector<health_record> health_reader::events() const
{
    std::vector<health_record> found;
    std::ranges::copy_if(records, std::back_inserter(found),
                         [](const auto &it) { return it.fields.contains("Event Message"); });
    return found;
}

std::string health_reader::console_text() const
{
    std::string text;
    for (const health_record &record : named("Serial Output Buffer Data"))
        text.append(record.fields.at("SOB Data").begin(), record.fields.at("SOB Data").end() - 1);
    return text;
}

}  // namespace tarvo::test
