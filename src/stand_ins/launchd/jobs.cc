/*
 * Loads the daemons' property lists and carries out what launchctl asks for over a Unix socket.
 * run() binds the socket, loads the folder and then accepts clients, each served by a task of its
 * own in clients_. serve() reads one request, lets check_process() or execute() answer it, and
 * writes the status, a line break and the text. Tasks share jobs_ without a lock, which holds only
 * on one thread. A job is in that map from bootstrap() until boot_out() takes it out or stop()
 * clears it.
 */
#include "launchd/jobs.h"

#include <signal.h>
#include <sys/stat.h>

#include <algorithm>
#include <sstream>

#include "async/select.h"
#include "error/try.h"
#include "fs/directory.h"
#include "fs/path.h"
#include "fs/remove.h"
#include "launchd/job.h"
#include "platform/code_signature.h"
#include "platform/paths.h"
#include "platform/peer.h"
#include "platform/system_log.h"

namespace launchd {

using async::Task;

namespace {

constexpr platform::SystemLog system_log{"launchd", "jobs"};
constexpr std::string_view system_domain = "system/";
constexpr std::size_t longest_request = 64 << 10;

}  // namespace

Jobs::Jobs() = default;
Jobs::~Jobs() = default;

Task<error::Error> Jobs::run() {
  const std::string socket = platform::resolve("/var/run/launchd.sock");
  std::ignore = fs::create_dir_all_safe(platform::resolve("/var/run"));
  // Binding fails while a file lies at that path.
  std::ignore = fs::remove_file_nofollow(socket);  // of the last start
  auto listener = async::UnixListener::bind(socket);
  if (!listener) co_return error::Error(listener.error()).context("failed to listen to launchctl");
  ::chmod(socket.c_str(), 0666);

  // Loading comes after the socket is bound, so no program has been started if that fails.
  const std::string folder = platform::resolve("/Library/LaunchDaemons");
  // A folder that cannot be read counts as empty. Sorting makes the order of the starts
  // independent of the file system.
  auto names = fs::read_dir(folder).value_or(Words());
  std::ranges::sort(names);
  for (const std::string& name : names) {
    if (!name.ends_with(".plist")) continue;
    // A job that cannot be loaded is logged and does not keep the others from loading.
    if (auto loaded = bootstrap(folder + "/" + name); loaded.status != 0)
      system_log.error(name + ": " + loaded.text);
  }

  while (true) {
    // Waiting for the clients as well collects the tasks that have finished; their end needs no
    // further action.
    co_await async::select(async::on(listener->accept(),
                                     [this](auto client) {
                                       if (client)
                                         clients_.spawn_local("launchctl",
                                                              serve(std::move(*client)));
                                     }),
                           async::on(clients_.next(), [](auto) {}));
  }
}

Task<> Jobs::stop() {
  // Nobody is served any more who could load others.
  clients_ = {};
  async::TaskSet<> leaving;
  // The jobs end side by side, so their time limits overlap instead of adding up. The tasks work
  // on jobs that jobs_ owns, so the map is cleared only after the last of them.
  for (const auto& [label, job] : jobs_) leaving.spawn_local(label, job->boot_out());
  while (!leaving.empty()) co_await leaving.next();
  jobs_.clear();
}

Task<> Jobs::serve(async::UnixStream client) {
  // The request ends where the client stops writing, so a client must close that direction before
  // it waits for the answer. One that is too long or cannot be read gets none.
  auto request = co_await client.read_to_end(longest_request);
  if (!request) co_return;
  Words words;
  std::istringstream lines(*request);
  // A line break at the end adds no empty word: "list\nb\n" gives the two words "list" and "b".
  for (std::string word; std::getline(lines, word);) words.push_back(word);
  if (words.empty()) co_return;
  // The socket is open to all users, so the right is checked for each request. Anybody may use
  // check; the rest needs user 0, and a peer whose credentials cannot be read is refused.
  auto peer = platform::peer_credentials(client.descriptor().get());
  auto [status, text] = words[0] == "check"       ? check_process(words)
                        : peer && peer->user == 0 ? co_await execute(std::move(words))
                                                  : Answer{1, "Operation not permitted"};
  std::ignore = co_await client.write_all(std::to_string(status) + "\n" + text);
}

// For users who may not look at the process themselves (platform/code_signature.h).
Jobs::Answer Jobs::check_process(const Words& words) {
  if (words.size() != 4) return {64, "check PROCESS IDENTIFIER TEAM"};
  const int process = std::atoi(words[1].c_str());
  return {platform::check_process(process, {words[2], words[3]}) ? 0 : 1, ""};
}

// Takes the words by value, since the references into them must outlast the waits of this
// coroutine. There must be at least one word, which serve() has made sure of.
Task<Jobs::Answer> Jobs::execute(Words words) {
  const std::string& command = words[0];
  if (words.size() == 3 && command == "bootstrap" && words[1] == "system")
    co_return bootstrap(words[2]);

  // bootstrap and list take no target with a domain in front, so they are dealt with before that
  // is demanded.
  if (words.size() == 2 && command == "list") {
    auto job = jobs_.find(words[1]);
    if (job != jobs_.end()) co_return Answer{0, job->second->describe()};
    co_return Answer{113, "Could not find service \"" + words[1] + "\" in domain for system"};
  }

  const std::string& target = words.back();
  if (!target.starts_with(system_domain)) co_return Answer{64, "Unrecognized target specifier."};
  const std::string label = target.substr(system_domain.size());
  // Comes before the common search, because booting out an unknown job has a status of its own, 3
  // instead of 113.
  if (words.size() == 2 && command == "bootout") co_return co_await boot_out(label);

  auto job = jobs_.find(label);
  if (job == jobs_.end())
    co_return Answer{113, "Could not find service \"" + label + "\" in domain for system"};
  if (words.size() == 2 && command == "kickstart") {
    job->second->kickstart();
    co_return Answer{};
  }
  if (words.size() == 3 && command == "kill" && words[1] == "SIGKILL") {
    co_return job->second->signal(SIGKILL) ? Answer{} : Answer{3, "No process to signal."};
  }
  co_return Answer{64, "Unrecognized subcommand."};
}

Jobs::Answer Jobs::bootstrap(const std::string& path) {
  auto description = JobDescription::read(platform::resolve(path));
  if (!description) return {5, "Bootstrap failed: 5: " + description.error().to_text()};
  std::string label = description->label;
  // Looked up before the Job is made, since its constructor may already start the program.
  if (jobs_.contains(label)) return {5, "Bootstrap failed: 5: Input/output error"};
  jobs_.emplace(label, std::make_shared<Job>(*std::move(description)));
  return {};
}

Task<Jobs::Answer> Jobs::boot_out(std::string label) {
  // Taken out of the map before the wait, so a second bootout finds nothing and the label is free
  // at once. The extracted node keeps the job alive until its program has ended.
  auto found = jobs_.extract(label);
  if (!found) co_return Answer{3, "Boot-out failed: 3: No such process"};
  co_await found.mapped()->boot_out();
  co_return Answer{};
}

}  // namespace launchd
