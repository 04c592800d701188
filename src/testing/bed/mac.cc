/*
 * Runs programs in the Mac's network by putting "testbed mac" before their words, and keeps two
 * that stay: launchd and the daemon. What needs an installed program calls install() first, which
 * does its work once. The daemon is either held in daemon_ or, with daemon_is_job_ set, left to
 * launchd; the waiting functions look at this to decide whether its end is a failure. Client
 * commands pass through ask_daemon(), which repeats them until the daemon listens.
 */
#include "bed/mac.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <future>

#include "bed/mac_clock.h"
#include "bed/waiting.h"
#include "fs/atomic_write.h"
#include "fs/file.h"
#include "fs/lock.h"
#include "paths/paths.h"
#include "platform/paths.h"

namespace bed {

namespace {

Words operator+(Words words, const Words& more) {
  words.insert(words.end(), more.begin(), more.end());
  return words;
}

std::string output_of(const Outcome& outcome) {
  if (outcome.status != 0) throw std::runtime_error(outcome.errors);
  return outcome.output;
}

}  // namespace

Mac::~Mac() { stop_launchd(); }

platform::NetworkVisit Mac::enter() const {
  return platform::NetworkVisit(bed_({"namespace", "mac"}));
}

void Mac::inside(const std::function<void()>& work) const {
  // A thread of its own leaves the caller's network as it is. get() waits for it and throws in the
  // caller what `work` has thrown.
  std::async(std::launch::async, [&] {
    auto visit = enter();
    platform::adopt_resolver_of_root();
    work();
  }).get();
}

Process Mac::start(const Words& words, int input) const {
  return Process(Words{testbed_program(), "mac"} + words, input);
}

// --nobody is an option of "testbed mac", so it must stand before the program's name.
Outcome Mac::run_as_nobody(const Words& words) const { return run(Words{"--nobody"} + words); }

std::optional<std::string> Mac::fetch(const std::string& url, const Words& options) const {
  // --fail turns an HTTP status of 400 or more into a failure of curl, so an error page gives
  // nothing rather than its text.
  Outcome curl = run(Words{"curl", "--fail", "--silent", "--max-time", "60", url} + options);
  return curl.status == 0 ? std::optional(curl.output) : std::nullopt;
}

bool Mac::downloads(std::size_t bytes, const Words& options) const {
  const std::string file = platform::resolve("/var/log/download");
  const std::string size = std::to_string(bytes);
  auto wanted = fetch("https://site.example/sha256/" + size, options);
  // A SHA-256 sum has 64 hex digits; sha256sum prints the file's name after them, so only these
  // are compared. If the second fetch fails, && stops before a file of an earlier download could
  // be checked.
  return wanted && fetch("https://site.example/bytes/" + size, options + Words{"--output", file}) &&
         run({"sha256sum", file}).output.starts_with(wanted->substr(0, 64));
}

bool Mac::uploads(std::size_t bytes, const Words& options) const {
  const std::string file = platform::resolve("/var/log/upload");
  // tee writes the random bytes to the file, $0, while the same bytes go on to sha256sum. The sum
  // is thus of what will be sent.
  std::string sent = output_of(run({"sh", "-c", R"(head -c $1 /dev/urandom | tee "$0" | sha256sum)",
                                    file, std::to_string(bytes)}));
  auto arrived = fetch("https://site.example/sha256", options + Words{"--data-binary", "@" + file});
  return arrived && arrived->starts_with(sent.substr(0, 64));
}

// Without link-local addresses, which the kernel adds when it pleases.
std::string Mac::network_state() const {
  // --stateless leaves out counters, which traffic would change between two calls. The first sed
  // rule cuts a link-local address out of a line that may hold others, the second drops whole
  // routes.
  return output_of(run({"sh", "-ec", R"(
      for family in -4 -6; do
        ip $family -brief address; ip $family route show table all; ip $family rule
      done | sed -E 's| fe80::[0-9a-f:]+/64||; /^(local )?fe80:/d'
      nft --stateless list ruleset
      cat /etc/resolv.conf)"}));
}

// Hard links are tried first, as they copy no data, but they work only within one file system; a
// plain copy follows if they fail. --remove-destination replaces a file that is there. Writing
// into it could change the build's own file through a link.
void Mac::install() {
  if (std::exchange(installed_, true)) return;
  // Nobody writes into installed files; a new version takes their place.
  output_of(run({"sh", "-c", R"(
      cp --archive --remove-destination --link "$0/." "$1" 2>/dev/null ||
        cp --archive --remove-destination "$0/." "$1")",
                 build_folder() + "/installation", platform::root()}));
  bed_({"trust"});
}

std::string Mac::program(const std::string& name) {
  install();
  return platform::resolve("/Applications/Quorvane Vayl.app/Contents/Resources/" + name);
}

void Mac::start_daemon() {
  if (daemon_is_job_) return start_launchd();
  if (daemon_) throw std::logic_error("the daemon has been started already");
  Words words = {program("QuorvaneVayl")};
  const std::string clock = platform::resolve(clock_file);
  // Without a clock file the daemon runs on the computer's time. env comes before the program, so
  // the variables hold for the daemon and not for launchd or the tools.
  if (std::filesystem::exists(clock))
    words = Words{"env", "LD_PRELOAD=" + build_folder() + "/mac_clock.so", "MAC_CLOCK=" + clock} +
            words;
  daemon_.emplace(start(words));
}

void Mac::set_clock(std::chrono::seconds ahead) const { write_clock(ClockNumber::ahead, ahead); }

void Mac::stop_daemon(int signal) {
  // Taken out of daemon_ first, so that start_daemon() can be called again whatever the checks
  // below find. value() throws if no daemon was started here.
  Process daemon = std::move(daemon_.value());
  daemon_.reset();
  EXPECT_TRUE(daemon.running()) << "the daemon has ended by itself";
  Outcome end = daemon.stop(signal);
  // No program can handle SIGKILL, so 128 + 9 = 137 is expected then; after another signal the
  // daemon must end with 0.
  EXPECT_EQ(end.status, signal == SIGKILL ? 128 + SIGKILL : 0) << end.errors;
}

std::string Mac::daemon_log() const {
  // A log that cannot be read counts as empty, so waiting may begin before the daemon has made it.
  return fs::read_to_string_nofollow(paths::app_log_path()).value_or("");
}

void Mac::wait_for_log(const std::string& text) {
  wait_until("the daemon to log " + text, [&] {
    // Asked before the log is read. The other way round, a daemon that logs the text and ends in
    // between would be reported as ended without it.
    const bool ended = !daemon_is_job_ && !daemon_.value().running();
    if (daemon_log().contains(text)) return true;
    if (ended) throw_if_daemon_ended();
    return false;
  });
}

void Mac::start_launchd() {
  install();
  if (launchd_) return;
  Words words = {platform::resolve("/sbin/launchd")};
  // When the test starts the daemon itself, launchd must not start a second one.
  if (!daemon_is_job_) words.push_back("--without-jobs");
  launchd_.emplace(start(words));
}

void Mac::answer_for_extension(const std::string& answer) {
  start_launchd();
  bed_({"extension", answer});
}

// Killed, it could not take the extension and the jobs along. An extension that has crashed is
// launched again and the story goes on, so the sanitizer's report is all that shows it.
void Mac::stop_launchd() {
  if (!launchd_) return;
  EXPECT_EQ(launchd_->stop().errors, "") << "launchd or the extension has crashed";
  launchd_.reset();
}

void Mac::cut_power() {
  launchd_.value().stop(SIGKILL);
  launchd_.reset();
  // launchd is dead and can end nothing any more, so the rest is killed by path. The paths lie
  // below the bed's root, which keeps the computer's own programs out of the match.
  for (const char* folder :
       {"/usr/sbin/installer", "/var/db/platform/installer", "/Library", "/Applications"})
    run({"pkill", "-KILL", "--full", platform::resolve(folder)});
  // The next daemon refuses to start while the system still takes the killed one apart.
  wait_until("the end of the daemon", [] {
    // A lock that is won is released on return, free for the next daemon. Any error but
    // would_block, such as a missing file, also means that nobody holds it.
    const auto lock = fs::try_lock_exclusive(paths::daemon_lock_path());
    return lock || lock.error().kind() != error::IoKind::would_block;
  });
}

std::optional<int> Mac::extension_id() const {
  if (!launchd_) return std::nullopt;
  // Only children of this launchd count. pgrep fails when it finds none, and stoi stops at the
  // line's end: "412\n" gives 412.
  Outcome extensions = run({"pgrep", "--parent", std::to_string(launchd_->id()), "--full",
                            platform::resolve("/Applications/.*/SystemExtensions/")});
  return extensions.status == 0 ? std::optional(std::stoi(extensions.output)) : std::nullopt;
}

void Mac::throw_if_daemon_ended() {
  if (daemon_.value().running()) return;
  throw std::runtime_error("the daemon has ended: " + daemon_->wait().errors);
}

// A client that could not connect has sent nothing, and can be run again.
Outcome Mac::ask_daemon(const Words& command) {
  Outcome outcome;
  wait_until("the daemon to listen", [&] {
    outcome = run(command);
    const bool unheard = outcome.errors.contains("Maybe the daemon is not running?") ||
                         outcome.errors.contains("FailedToConnectToDaemon");
    // Any other outcome, a failure too, is the answer. If no daemon was started, there is nothing
    // to wait for and the failed connection is returned.
    if (!unheard || !(daemon_ || daemon_is_job_)) return true;
    // Only a daemon of the test's own is checked; launchd would start its job again.
    if (daemon_) throw_if_daemon_ended();
    return false;
  });
  return outcome;
}

Outcome Mac::run_cli(const Words& words) { return ask_daemon(Words{program("vayl-cli")} + words); }

Outcome Mac::run_cli_as_nobody(const Words& words) {
  return ask_daemon(Words{"--nobody", program("vayl-cli")} + words);
}

std::string Mac::cli(const Words& words) {
  std::string output = output_of(run_cli(words));
  if (output.ends_with('\n')) output.pop_back();
  return output;
}

void Mac::wait_for_status(const std::string& text) {
  std::string status;
  try {
    // status lives outside the lambda, so that the message after a timeout can show what was seen
    // last.
    wait_until("the status " + text, [&] { return (status = cli({"status"})).contains(text); });
  } catch (const std::runtime_error& error) {
    throw std::runtime_error(std::string(error.what()) + "; last seen:\n" + status);
  }
}

void Mac::write_managed_policy(const std::string& keys) const {
  // The file is written into a folder that may not exist before the first daemon has run.
  paths::create_data_dir().value();
  fs::atomic_write_with(
      paths::mdm_path_override(),
      "<dict><key>mdm_file_debounce_secs</key><integer>1</integer>" + keys + "</dict>")
      .value();
}

std::string Mac::service_token_keys() const {
  const std::string policy = bed_({"managed-policy"});
  const std::size_t first = policy.find("<key>");
  // Cuts from the first key to the last </dict>, so that inner ones stay whole:
  // "<dict><key>a</key><true/></dict>" gives "<key>a</key><true/>". This is the form that
  // write_managed_policy() takes.
  return policy.substr(first, policy.rfind("</dict>") - first);
}

}  // namespace bed
