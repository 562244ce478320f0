// The folder in which a machine keeps its NVRAMs, its kernel log and, unless others are named, its disks.
#pragma once
#include <cstdio>
#include <map>
#include <set>
#include <string>
#include <string_view>

namespace tarvo::host {

// What a bay holds, or held until its disk was pulled.
struct kept_bay {
    std::string image;
    bool pulled = false;
};
using kept_bays = std::map<unsigned, kept_bay>;

constexpr char BAYS_FILE[] = "bays";

// What can't be done is thrown as a user_error.
class machine_folder {
public:
    // Makes it if need be, and keeps every other program out of it.
    explicit machine_folder(std::string path);
    ~machine_folder();
    machine_folder(const machine_folder &) = delete;

    const std::string &path() const { return path_; }
    int descriptor() const { return lock_; }
    std::string file(const std::string &name) const;
    std::string own_image(unsigned bay) const;  // its image of that number

    // The bays that don't simply hold the folder's image of their number. They are kept whole, whenever the program is
    // killed or the power goes.
    kept_bays load_bays() const;
    void save_bays(const kept_bays &bays) const;

    // What is in the folder is moved and copied with it. So an image that is plugged in gets a name there, which is
    // returned. On another file system it can have none: it stays where it is, if that keeps notes.
    std::string take_in(const std::string &image, unsigned bay) const;
    std::set<std::string> images() const;  // in a bay or not

    // An image can be in two machines, as when it was lent, or the folder copied and the image lies elsewhere. Then it
    // belongs to the one that took it last, which notes that down on it. The folder of that machine, if it is another.
    std::string other_owner(const std::string &image) const;
    void claim(const std::string &image) const;
    void keep_identity() const;  // once the images are claimed

    // The log goes on from start to start. When it has grown long, another is begun, and the one before is kept.
    void open_log();
    void log(std::string_view line);  // any thread, one at a time

private:
    std::string path_;
    int lock_ = -1;
    std::string identity_;
    std::string last_identity_;  // none before the first start
    FILE *log_ = nullptr;
};

}  // namespace tarvo::host
