// The Mac of a test bed.

#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>

#include "async/runtime.h"
#include "bed/bed.h"
#include "bed/process.h"
#include "platform/network_visit.h"

namespace bed {

// Runs the test's own code, tools and the real programs in the Mac's network. It must not outlive
// its bed. For one thread at a time; its functions block, and throw what they cannot do.
class Mac {
 public:
  explicit Mac(const Bed& bed) : bed_(bed) {}
  ~Mac();

  // ---- The test's own code ----

  // While the result lives, this thread and those that it starts are in the Mac's network. Its C
  // library still has the computer's resolvers, which cannot be reached from there.
  [[nodiscard]] platform::NetworkVisit enter() const;
  // Calls `work` on a new thread that has the Mac's network and its resolver, and waits for it.
  void inside(const std::function<void()>& work) const;
  // The same for a task, on a runtime of its own.
  template <class T>
  T block_on(async::Task<T> task) const {
    std::optional<T> result;
    inside([&] { result = async::Runtime({.threads = 2}).block_on(std::move(task)); });
    return *std::move(result);
  }

  // ---- Tools: a path, or the name of one of the computer's ----

  Outcome run(const Words& words) const { return start(words).wait(); }
  Outcome run_as_nobody(const Words& words) const;
  Process start(const Words& words, int input = -1) const;
  // The page, by curl with further options; nothing if it fails. https://site.example says how it
  // was reached: "Hello from site.example. Your way here: direct.", or "tunnel", or "proxy".
  std::optional<std::string> fetch(const std::string& url, const Words& options = {}) const;
  // Whether so many bytes arrive from site.example with the right checksum.
  bool downloads(std::size_t bytes, const Words& options = {}) const;
  bool uploads(std::size_t bytes, const Words& options = {}) const;  // the same, to it
  // Addresses, routes, routing rules, filter and resolver as text, to compare before and after.
  std::string network_state() const;

  // ---- The real programs. The test's CMakeLists.txt has it depend on `programs`. ----

  // Installs them if that has not been done, and returns at once.
  void start_daemon();
  // For a Mac that has not started anything: its launchd starts the daemon, now and whenever that
  // ends, and the test only waits for it.
  void leave_daemon_to_launchd() { daemon_is_job_ = true; }
  // Expects it to end well: with status 0 after SIGTERM, and not before the signal.
  void stop_daemon(int signal = SIGTERM);
  // Puts the Mac's clock ahead of this computer's, or behind it, for a daemon that is started after
  // the first call. That daemon sees each later call at once.
  void set_clock(std::chrono::seconds ahead) const;
  bool daemon_started() const { return daemon_.has_value(); }
  int daemon_id() const { return daemon_.value().id(); }
  std::string daemon_log() const;
  void wait_for_log(const std::string& text);

  // Starts launchd, which runs the packet-tunnel extension, if that has not been done, and answers
  // as the user or the administrator: "approve", "deny-configuration", "deny", "allow", "block",
  // "manage".
  void answer_for_extension(const std::string& answer);
  // Expects that neither it nor an extension has crashed.
  void stop_launchd();
  // Kills all programs of the system and of the client at once. start_daemon() then starts the Mac.
  void cut_power();
  // The id of the extension's process, while there is one.
  std::optional<int> extension_id() const;

  // vayl-cli, as root or as nobody, once the daemon that has been started answers.
  Outcome run_cli(const Words& words);
  Outcome run_cli_as_nobody(const Words& words);
  // Returns what vayl-cli prints for root, without the last line feed. Throws when it fails.
  std::string cli(const Words& words);
  // Until `vayl-cli status` says this: "Connected", "Disconnected", or words of a reason.
  void wait_for_status(const std::string& text);

  // The path of a program of the installation, "vayl-cli" for one.
  std::string program(const std::string& name);
  // `keys` is what stands in its <dict>. A change is taken up after a second, rather than ten.
  void write_managed_policy(const std::string& keys) const;
  // The keys by which a Mac enrols in "acme" unattended.
  std::string service_token_keys() const;

 private:
  void install();
  void start_launchd();
  void throw_if_daemon_ended();
  Outcome ask_daemon(const Words& command);

  const Bed& bed_;
  bool installed_ = false;
  bool daemon_is_job_ = false;
  std::optional<Process> launchd_;
  std::optional<Process> daemon_;
};

}  // namespace bed
