// The files in which the stand-in keeps what the kernel does not know. README.md lists them.

#pragma once

#include "config_store/store.h"

namespace config_store {

std::string store_directory();    // the keys that were set, a file each
std::string network_directory();  // what the network has told each interface

std::optional<std::string> read_file(const std::string& path);
// Atomically, for everybody to read.
platform::Result<> replace_file(const std::string& path, std::string_view content);

std::optional<Dictionary> read_key(const std::string& key);
platform::Result<> write_key(const std::string& key, const Dictionary& value);
platform::Result<> remove_key(const std::string& key);
Texts written_keys();

// The file <interface>.<topic>, whole or its first line.
std::optional<std::string> interface_file(const std::string& interface, const std::string& topic);
std::optional<std::string> interface_line(const std::string& interface, const std::string& topic);

}  // namespace config_store
