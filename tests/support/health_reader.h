// A reader of the health stream that knows its framing and nothing else: it learns the records from the descriptors.
#pragma once
#include <map>

#include "tests/support/window_calls.h"

namespace tarvo::test {

struct health_record {
    std::string name;
    std::map<std::string, bytes> fields;
    double time_s;

    u64 number(const std::string &field) const;
    std::string text(const std::string &field) const;  // without its padding
};

class health_reader {
public:
    // `take` reads a reply that has come already, and `read` asks for one as the host. Both return the length of the
    // stream's section.
    size_t take(const bytes &reply);
    size_t read(size_t buffer_bytes = ROOMY);

    // Reads until the inventory has passed and nothing is left.
    void catch_up();

    std::vector<health_record> named(const std::string &name) const;

    // Of all three severities, in their order.
    std::vector<health_record> events() const;
    std::string console_text() const;

    std::vector<health_record> records;
    std::vector<std::string> announced;

    static constexpr size_t ROOMY = 4200;

private:
    struct field {
        u8 number;
        std::string name;
        size_t size;
    };
    struct kind {
        std::string name;
        std::vector<field> fields;
    };

    void take_record(std::span<const u8> record);
    void take_descriptor(const u8 *descriptor);
    void take_data(const kind &described, std::span<const u8> payload);

    std::map<std::pair<u8, u8>, kind> kinds_;  // by group and code
};

}  // namespace tarvo::test
