// Each anchor is a table of nftables. Its script is kept in a file as well: a table that has lost
// rules counts as a filter that was stopped, and starting it loads the script again.

#include <arpa/inet.h>
#include <fcntl.h>
#include <linux/netfilter.h>
#include <linux/netfilter/nf_tables.h>
#include <linux/netfilter/nfnetlink.h>
#include <linux/netlink.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <sstream>

#include "packet_filter/control.h"
#include "packet_filter/nft_script.h"
#include "platform/own_network.h"
#include "platform/paths.h"
#include "platform/spawn.h"
#include "routing/netlink.h"

namespace packet_filter {

namespace {

namespace fs = std::filesystem;
namespace netlink = routing::netlink;

constexpr const char* nft_program = "/usr/sbin/nft";

std::unexpected<Error> failure(std::error_code code) {
  return std::unexpected(Error{code.message()});
}
std::unexpected<Error> last_failure() { return failure(platform::last_error().error()); }
std::unexpected<Error> no_such_anchor() { return std::unexpected(Error{"Anchor does not exist"}); }

fs::path scripts_directory() { return platform::resolve("/var/db/platform/packet_filter"); }
fs::path script_path(const std::string& anchor) { return scripts_directory() / (anchor + ".nft"); }

std::string read(const fs::path& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

Result<> run_nft(const std::string& script) {
  platform::Descriptor input(memfd_create("nft script", MFD_CLOEXEC));
  platform::Descriptor complaint(memfd_create("nft complaint", MFD_CLOEXEC));
  if (!input || !complaint ||
      pwrite(input.get(), script.data(), script.size(), 0) != std::ssize(script)) {
    return last_failure();
  }
  auto child = platform::spawn({.program = nft_program,
                                .arguments = {"-f", "-"},
                                .input = input.get(),
                                .error = complaint.get()});
  if (!child) return failure(child.error());
  int status = 0;
  while (waitpid(*child, &status, 0) < 0) {
    if (errno != EINTR) return last_failure();
  }
  if (WIFEXITED(status) && WEXITSTATUS(status) == 0) return {};

  std::string text(256, '\0');
  text.resize(std::max<ssize_t>(pread(complaint.get(), text.data(), text.size(), 0), 0));
  return std::unexpected(
      Error{.text = "nft failed: " + text.substr(0, text.find('\n')), .of_control_call = true});
}

// How many messages the kernel answers a question about a table with.
platform::Result<std::size_t> count_answers(std::uint16_t question, std::uint16_t flags,
                                            std::uint16_t name_attribute,
                                            const std::string& table) {
  auto socket = netlink::Socket::open(NETLINK_NETFILTER);
  if (!socket) return std::unexpected(socket.error());
  netlink::Request request(NFNL_SUBSYS_NFTABLES << 8 | question, flags,
                           netlink::bytes_of(nfgenmsg{.nfgen_family = NFPROTO_INET}));
  std::size_t count = 0;
  auto answered = socket->ask(request.with(name_attribute, table), [&](const auto&) { ++count; });
  if (!answered && answered.error() != std::errc::no_such_file_or_directory) {
    return std::unexpected(answered.error());
  }
  return count;
}

// The kernel's count of all changes to rules in this network, whoever makes them. Nothing when it
// cannot be read.
std::optional<std::uint32_t> count_changes() {
  auto socket = netlink::Socket::open(NETLINK_NETFILTER);
  if (!socket) return std::nullopt;
  std::optional<std::uint32_t> count;
  netlink::Request question(NFNL_SUBSYS_NFTABLES << 8 | NFT_MSG_GETGEN, 0,
                            netlink::bytes_of(nfgenmsg()));
  std::ignore = socket->ask(std::move(question), [&](const netlink::Message& answer) {
    count = ntohl(netlink::read_as<std::uint32_t>(answer.attribute<nfgenmsg>(NFTA_GEN_ID)));
  });
  return count;
}

// The scripts of the anchors whose tables no longer have their rules.
Result<std::vector<std::string>> damaged_scripts() {
  std::vector<std::string> damaged;
  std::error_code none_yet;
  for (const auto& entry : fs::directory_iterator(scripts_directory(), none_yet)) {
    if (entry.path().extension() != ".nft") continue;
    std::ifstream file(entry.path());
    std::string script;
    std::size_t rules = 0;
    for (std::string line; std::getline(file, line); script += line + '\n') {
      rules += line.starts_with("add rule");
    }
    auto loaded = count_answers(NFT_MSG_GETRULE, NLM_F_DUMP, NFTA_RULE_TABLE, entry.path().stem());
    if (!loaded) return failure(loaded.error());
    if (*loaded != rules) damaged.push_back(std::move(script));
  }
  return damaged;
}

// Whoever looks at tables and scripts together holds this, in whatever process.
Result<platform::Descriptor> lock_scripts() {
  std::error_code code;
  fs::create_directories(scripts_directory(), code);
  if (code) return failure(code);
  // Not the directory itself, which every user could lock.
  platform::Descriptor lock(
      ::open((scripts_directory() / "lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  if (!lock || flock(lock.get(), LOCK_EX) != 0) return last_failure();
  return lock;
}

Result<platform::Descriptor> begin_change() {
  if (auto own = platform::check_own_network(); !own) return failure(own.error());
  return lock_scripts();
}

class Nftables final : public Control {
 public:
  Result<bool> is_running() override {
    std::error_code none_yet;
    if (!fs::exists(scripts_directory(), none_yet)) return true;
    auto lock = lock_scripts();
    if (!lock) return std::unexpected(lock.error());
    auto damaged = damaged_scripts();
    if (!damaged) return std::unexpected(damaged.error());
    return damaged->empty();
  }

  Result<> start() override {
    auto lock = begin_change();
    if (!lock) return std::unexpected(lock.error());
    auto damaged = damaged_scripts();
    if (!damaged) return std::unexpected(damaged.error());
    for (const std::string& script : *damaged) {
      if (auto loaded = run_nft(script); !loaded) return loaded;
    }
    return {};
  }

  // The table comes with its first rules. Marks are drawn at random, so that those of an earlier
  // anchor, which the kernel keeps on their connections, mean nothing.
  Result<> add_anchor(const std::string& anchor) override {
    if (!is_plain_name(anchor)) return std::unexpected(Error{"invalid anchor name: " + anchor});
    if (!anchors_.contains(anchor)) anchors_[anchor].first_mark = draw_marks();
    return {};
  }

  Result<> replace_rules(const std::string& anchor, std::span<const Rule> rules) override {
    auto known = anchors_.find(anchor);
    if (known == anchors_.end()) return no_such_anchor();
    auto script = nft_script(anchor, rules, known->second.first_mark);
    if (!script) return std::unexpected(script.error());
    auto lock = begin_change();
    if (!lock) return std::unexpected(lock.error());

    const std::string add_table = "add table inet " + anchor + '\n';
    const std::string whole = add_table + script->sets + script->rules;
    const std::string before = read(script_path(anchor));
    const auto changes = count_changes();
    if (changes && changes == known->second.changes && whole == before) return {};
    known->second.changes.reset();

    fs::path next = scripts_directory() / "next";
    if (!(std::ofstream(next) << whole << std::flush)) return last_failure();

    std::uint32_t own_changes = 1;
    if (std::string sets = add_new_sets(script->sets, before); !sets.empty()) {
      if (auto loaded = run_nft(add_table + sets); !loaded) return loaded;
      ++own_changes;
    }
    if (auto loaded = run_nft(script->rules + remove_old_sets(script->sets, before)); !loaded) {
      // Somebody may have removed the sets that were there.
      if (loaded = run_nft(whole); !loaded) return loaded;
    }
    if (::rename(next.c_str(), script_path(anchor).c_str()) != 0) return last_failure();
    // If the count has risen by more than our own changes, somebody else may have changed the rules
    // too.
    if (changes && count_changes() == *changes + own_changes)
      known->second.changes = *changes + own_changes;
    return {};
  }

  Result<> flush_rules(const std::string& anchor) override { return unload("flush", anchor); }

  Result<> clear_states(const std::string& anchor) override {
    auto known = anchors_.find(anchor);
    if (known == anchors_.end()) return no_such_anchor();
    known->second.first_mark = draw_marks();
    return {};
  }

  Result<> remove_anchor(const std::string& anchor) override {
    anchors_.erase(anchor);
    return unload("delete", anchor);
  }

 private:
  struct Anchor {
    std::uint32_t first_mark = 0;
    // The kernel's count after the last load. While it stays, the table holds what was loaded.
    std::optional<std::uint32_t> changes = {};
  };

  static std::uint32_t draw_marks() {
    return (std::random_device()() | 1u << 31) / marks_of_anchor * marks_of_anchor;
  }

  // Unloads an anchor, also one that an earlier process has left.
  static Result<> unload(const std::string& verb, const std::string& anchor) {
    if (!is_plain_name(anchor)) return no_such_anchor();
    auto lock = begin_change();
    if (!lock) return std::unexpected(lock.error());
    unlink(script_path(anchor).c_str());
    auto tables = count_answers(NFT_MSG_GETTABLE, 0, NFTA_TABLE_NAME, anchor);
    if (!tables) return failure(tables.error());
    if (*tables == 0) return no_such_anchor();
    return run_nft(verb + " table inet " + anchor + "\n");
  }

  std::map<std::string, Anchor> anchors_;  // by name
};

}  // namespace

Result<std::unique_ptr<Control>> open() {
  if (access(nft_program, X_OK) != 0) {
    return std::unexpected(Error{std::string(nft_program) + ": " + last_failure().error().text});
  }
  return std::make_unique<Nftables>();
}

// nftables has no switch: the filter is on once it has been used, while its rules are in force.
bool is_enabled() {
  std::error_code never_used;
  return fs::exists(scripts_directory(), never_used) && Nftables().is_running().value_or(false);
}

}  // namespace packet_filter
