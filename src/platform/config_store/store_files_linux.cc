/*
 * Keeps each key as a small text file and reads the files about each interface. A key becomes a
 * file name through path_of(), and key_of() turns it back when the directory is listed. Values
 * pass through escaped() and unescaped(), so that spaces and line ends can separate words and
 * properties. Writing goes by way of replace_file(), so a reader meets either the old content or
 * the new.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "config_store/store_files.h"
#include "platform/descriptor.h"
#include "platform/paths.h"

namespace config_store {

namespace {

namespace fs = std::filesystem;

// A text as one word: "%20" for a space, and "%" alone for the empty text.
std::string escaped(std::string_view text, std::string_view further = "") {
  if (text.empty()) return "%";
  std::string word;
  for (char c : text) {
    // Unsigned, so that the bytes of UTF-8 text compare above the space and stay as they are, and
    // the shifts below give valid indexes. A space is 0x20 and becomes "%20".
    auto byte = static_cast<unsigned char>(c);
    if (byte > ' ' && c != '%' && !further.contains(c)) {
      word += c;
    } else {
      word += {'%', "0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    }
  }
  return word;
}

std::string unescaped(std::string_view word) {
  std::string text;
  for (std::size_t at = 0; at < word.size(); ++at) {
    unsigned char byte = 0;
    if (word[at] != '%') {
      // A "%" with fewer than two characters after it adds nothing, which is how the lone "%"
      // turns back into the empty text.
      text += word[at];
    } else if (at + 2 < word.size()) {
      std::from_chars(&word[at + 1], &word[at + 1] + 2, byte, 16);
      text += static_cast<char>(byte);
      at += 2;
    }
  }
  return text;
}

// "Setup:/Network/Service/en0/DNS" lies in "Setup.Network.Service.en0.DNS".
std::string path_of(std::string key) {
  if (auto domain_end = key.find(":/"); domain_end != key.npos) key.erase(domain_end, 1);
  // Dots of the key itself are escaped before slashes become dots, or the two could not be told
  // apart: "en0.5" is stored as "en0%2E5".
  std::string name = escaped(key, ".");
  std::ranges::replace(name, '/', '.');
  return store_directory() + "/" + name;
}

std::string key_of(std::string name) {
  std::ranges::replace(name, '.', '/');
  if (auto domain_end = name.find('/'); domain_end != name.npos) name.insert(domain_end, ":");
  // Unescaping comes last. Done earlier, a "%2E" would already be a dot and be turned into a
  // slash.
  return unescaped(name);
}

}  // namespace

std::string store_directory() { return platform::resolve("/var/db/platform/config_store"); }
std::string network_directory() { return platform::resolve("/var/db/platform/network"); }

// Nothing means that the file could not be opened; an empty file gives an empty text.
std::optional<std::string> read_file(const std::string& path) {
  std::ifstream file(path);
  if (!file) return std::nullopt;
  std::ostringstream content;
  content << file.rdbuf();
  return std::move(content).str();
}

platform::Result<> replace_file(const std::string& path, std::string_view content) {
  fs::path directory = fs::path(path).parent_path();
  std::error_code failure;
  fs::create_directories(directory, failure);
  if (failure) return std::unexpected(failure);

  // In the target's own directory, because rename() replaces atomically only within one file
  // system. The name matches neither prefix in written_keys(), so a leftover is not listed as a
  // key.
  std::string temporary = directory / ".tmpXXXXXX";
  platform::Descriptor file(mkostemp(temporary.data(), O_CLOEXEC));
  if (!file) return platform::last_error();
  errno = ENOSPC;  // what a short write means
  if (write(file.get(), content.data(), content.size()) == std::ssize(content) &&
      fchmod(file.get(), 0644) == 0 && rename(temporary.c_str(), path.c_str()) == 0) {
    return {};
  }
  // Taken before unlink(), which may change errno.
  auto failed = platform::last_error();
  unlink(temporary.c_str());
  return failed;
}

// A line for each property: "DomainName example.org", "ServerAddresses[] 10.0.0.1 10.0.0.2".
std::optional<Dictionary> read_key(const std::string& key) {
  auto content = read_file(path_of(key));
  if (!content) return std::nullopt;
  Dictionary value;
  std::istringstream lines(*content);
  for (std::string line; std::getline(lines, line);) {
    std::istringstream words(line);
    std::string property;
    // Blank lines are skipped. A list without words is kept as an empty list, while a single value
    // without a word is left out.
    if (!(words >> property)) continue;
    Texts texts;
    for (std::string word; words >> word;) texts.push_back(unescaped(word));
    if (property.ends_with("[]")) {
      value[unescaped(property.substr(0, property.size() - 2))] = std::move(texts);
    } else if (!texts.empty()) {
      value[unescaped(property)] = texts.front();
    }
  }
  return value;
}

platform::Result<> write_key(const std::string& key, const Dictionary& value) {
  std::string content;
  for (const auto& [property, held] : value) {
    // With "[" escaped in the name, a "[]" at its end can only be the mark of a list.
    content += escaped(property, "[");
    if (const auto* texts = std::get_if<Texts>(&held)) {
      content += "[]";
      for (const std::string& text : *texts) content += " " + escaped(text);
    } else {
      content += " " + escaped(std::get<std::string>(held));
    }
    content += '\n';
  }
  return replace_file(path_of(key), content);
}

platform::Result<> remove_key(const std::string& key) {
  // Removing a key that was not set is an error, as unlink() finds no file.
  if (unlink(path_of(key).c_str()) != 0) return platform::last_error();
  return {};
}

Texts written_keys() {
  Texts keys;
  std::error_code none_yet;
  // A directory that does not exist yet gives an empty range and so no keys. The prefixes below
  // leave out the other files kept here, such as the lock.
  for (const auto& entry : fs::directory_iterator(store_directory(), none_yet)) {
    std::string name = entry.path().filename();
    if (name.starts_with("Setup.") || name.starts_with("State.")) keys.push_back(key_of(name));
  }
  std::ranges::sort(keys);
  return keys;
}

std::optional<std::string> interface_file(const std::string& interface, const std::string& topic) {
  // A slash would lead the path out of the network directory.
  if (interface.contains('/')) return std::nullopt;
  return read_file(network_directory() + "/" + interface + "." + topic);
}

std::optional<std::string> interface_line(const std::string& interface, const std::string& topic) {
  auto content = interface_file(interface, topic);
  if (!content) return std::nullopt;
  // Without a line end, find() gives npos and substr() the whole text.
  return content->substr(0, content->find('\n'));
}

}  // namespace config_store
