/*
 * Answers a request for a diagnostic archive, from admission to handover. A request is admitted
 * first, then waits for the single turn, starts the collections its scope allows, writes their
 * results as they arrive, and at last gives the finished file to the requester. What requests
 * share lies in requests(), behind a mutex that is held only briefly. Three points in time follow
 * one another: commands end first, then the collecting, then the writing, so that a slow
 * collection costs its own entry and not the archive.
 */
#include "privileged_collection/privileged_collection.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <mutex>
#include <set>

#include "async/blocking.h"
#include "async/semaphore.h"
#include "diagnostic_provider/archive.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/directory.h"
#include "fs/status.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "privileged_collection/collections.h"
#include "privileged_collection/homes.h"

namespace privileged_collection {

namespace {

using namespace std::chrono_literals;
using Writer = std::shared_ptr<zip::Writer>;
template <class T = void>
using Task = async::Task<error::Result<T>>;

constexpr std::uint64_t largest_archive = std::uint64_t{1} << 30;
constexpr std::size_t most_archives = 8;  // of one user, who has them until the clients go
// For compressing what came last.
constexpr async::Duration time_to_write = 3s;
// Between the end of the commands and that of the collection: what a command has printed until its
// limit is kept.
constexpr async::Duration time_to_report = 2s;

struct Collector {
  users::UserId user;  // as whom it runs
  Scope scope;         // of whoever wanted it
};

// What the requests of this process share.
struct Requests {
  async::Semaphore turn{1};
  std::mutex mutex;
  std::set<users::UserId> users = {};                  // who wait or have their turn
  std::map<std::uint32_t, Collector> collectors = {};  // by process
};
// Made at the first use and shared by all requests until the process ends.
Requests& requests() {
  static Requests all;
  return all;
}

// The scope of the user for whom the process asks; nothing for a process that asks for itself.
std::optional<Scope> behalf_of(const Requester& requester) {
  std::lock_guard lock(requests().mutex);
  auto found = requests().collectors.find(requester.process);
  // The number alone is not enough: another user's process may have been given it since, and must
  // not inherit the scope.
  if (found == requests().collectors.end() || found->second.user != requester.user)
    return std::nullopt;
  return found->second.scope;
}

// Refuses a second request of a user until the first is answered. Root may ask again, and so may a
// process that asks on behalf of others.
class Admission {
 public:
  static std::optional<Admission> of(const Requester& requester) {
    // These are admitted without being entered in the set, so the destructor has nothing to
    // remove. behalf_of() locks the same mutex, which is not recursive, so it has to be called
    // before the lock below.
    if (requester.user.value == 0 || behalf_of(requester)) return Admission(std::nullopt);
    std::lock_guard lock(requests().mutex);
    if (!requests().users.insert(requester.user).second) return std::nullopt;
    return Admission(requester.user);
  }
  // Empties the source, whose destructor would otherwise remove the user while the request still
  // runs.
  Admission(Admission&& other) noexcept : user_(std::exchange(other.user_, std::nullopt)) {}
  ~Admission() {
    if (!user_) return;
    std::lock_guard lock(requests().mutex);
    requests().users.erase(*user_);
  }

 private:
  explicit Admission(std::optional<users::UserId> user) : user_(user) {}
  std::optional<users::UserId> user_;
};

Scope scope_of(const Requester& requester) {
  const Scope own = requester.user.value == 0 ? Scope::all_users() : Scope::of(requester.user);
  // A scope registered for the collector takes precedence over that of its own user, even over
  // root's.
  return behalf_of(requester).value_or(own);
}

std::vector<users::User> users_in(Scope scope) {
  auto all = users::get_all_users();
  // Done before the others are removed, so that a user's entries have the same names in each
  // scope: "jdoe-502" keeps its number when it is the only one left.
  handle_duplicate_sanitized_usernames(all);
  if (scope.user)
    std::erase_if(all, [&](const users::User& user) { return user.uid != scope.user; });
  return all;
}

std::size_t archives_of(users::UserId user, const std::string& directory) {
  // A directory that cannot be read counts as holding no archives.
  auto names = fs::read_dir(directory).value_or(std::vector<std::string>());
  return std::ranges::count_if(names, [&](const std::string& name) {
    auto file = fs::open_nofollow(directory + '/' + name);
    auto status = file ? fs::status_of(*file) : std::unexpected(file.error());
    // Archives handed over earlier belong to their requester, which is how they are told apart
    // here.
    return status && status->owner == user.value;
  });
}

// The directory is root's, so nobody can put anything there.
error::Result<Writer> create_archive(const Requester& requester) {
  std::string directory = TRY(fs::create_dir_all_safe(paths::vayl_diag_partials_dir()));
  // With eight archives there the ninth request fails. Root has no such limit.
  if (requester.user.value != 0 && archives_of(requester.user, directory) >= most_archives)
    return std::unexpected("Too many archives of this user are still in use");
  return std::make_shared<zip::Writer>(TRY(zip::Writer::create(directory, largest_archive)));
}

error::Result<std::string> hand_over(Writer archive, Requester requester) {
  auto file = std::move(*archive).finish();
  if (!file) {
    LOG_ERROR("Privileged info zip could not be finished.").with("e", file.error());
    return std::unexpected(file.error());
  }
  std::string path = paths::privileged_archive_path(requester.process);
  LOG_INFO("Writing {} from the daemon for vayl-diag", platform::unresolve(path));
  // The owner is set before the rename, so that the file already belongs to the requester when it
  // appears under its final name.
  TRY(fs::set_owner(file->file(), requester.user.value));
  // Takes the place of an archive that the same process number may have left there.
  if (std::rename(file->path().c_str(), path.c_str()) != 0) return platform::last_error();
  // Reached only when the file is in its final place; the error returns above leave without it.
  file->keep();
  return path;
}

zip::Writer::Time now() {
  auto seconds = std::chrono::floor<std::chrono::seconds>(async::wall_now());
  return zip::Writer::Time(seconds.time_since_epoch());  // in UTC
}

// Fails only when the archive does.
Task<> write(Writer archive, std::string name, LogItem item) {
  // The lambda shares the ownership of the writer, so the writer stays alive while the thread uses
  // it, even if the waiting coroutine is gone. The time is that of the request to write, not of
  // the writing.
  co_return co_await async::blocking(
      [archive, name, item = std::move(item), modified = now()]() -> error::Result<> {
        return write_zip(*archive, name, item, modified);
      });
}

Task<> write_all(Writer archive, Directory entries) {
  // One after another; the first failure of the archive ends the loop.
  for (auto& [name, item] : entries) CO_TRY(co_await write(archive, name, std::move(item)));
  co_return {};
}

// Results arrive in the order in which they end. next() takes each from the pending names, so what
// remains there after the loop is what was not ready by the deadline. A collection that fails is
// noted and the loop goes on; only an error in writing the archive ends it early.
Task<> collect_and_package_privileged_info(Writer archive, Collections collections,
                                           async::Instant deadline) {
  std::string missing;
  // Writes each result as soon as it is ready: after the deadline there is little time for writing.
  while (!collections.pending().empty() && async::now() < deadline) {
    auto ended = co_await async::timeout_at(deadline, collections.next());
    if (!ended) break;
    if (ended->outcome) {
      CO_TRY(co_await write_all(archive, *std::move(ended->outcome)));
    } else {
      LOG_WARN("At least one of the collection commands panicked. Error: {}",
               ended->outcome.error());
      missing += ended->key + ": its collection has failed\n";
    }
  }
  for (const std::string& entry : collections.pending()) missing += entry + ": it took too long\n";
  if (!missing.empty()) CO_TRY(co_await write(archive, "not-collected.txt", std::move(missing)));
  co_return {};
}

Task<std::string> make_archive(Requester requester, async::Instant deadline) {
  // The turn is held until this coroutine ends. Waiting for it uses up the request's own time.
  auto turn = co_await async::timeout_at(deadline, requests().turn.acquire());
  if (!turn) co_return std::unexpected("Other collections have taken too long");
  auto archive =
      CO_TRY(co_await async::blocking([requester] { return create_archive(requester); }));
  const Scope scope = scope_of(requester);
  const auto users = co_await async::blocking([scope] { return users_in(scope); });
  // Measured from now, after the wait for the turn. With the default of 28s the deadline is 25s
  // after the start, so commands get about 23s, or 13s if the turn took 10s.
  Collections collections = start_collections(deadline - time_to_report - async::now());
  start_homes(collections, users);
  // A scope without a user covers all users.
  if (!scope.user) start_dns_logs(collections);
  if (behalf_of(requester)) start_captures(collections, scope);
  // The collections are moved in and end with that call, so no command of this request is still
  // running when the archive is finished.
  CO_TRY(co_await collect_and_package_privileged_info(archive, std::move(collections), deadline));
  co_return co_await async::blocking(
      [archive, requester] { return hand_over(archive, requester); });
}

}  // namespace

OnBehalf::OnBehalf(Requester collector, Scope scope) : process_(collector.process) {
  std::lock_guard lock(requests().mutex);
  // A process has one entry at most; a newer scope replaces the older one.
  requests().collectors.insert_or_assign(process_, Collector{collector.user, scope});
}

OnBehalf::~OnBehalf() {
  std::lock_guard lock(requests().mutex);
  requests().collectors.erase(process_);
}

users::UserId user_behind(const Requester& requester) {
  return scope_of(requester).user.value_or(users::UserId());
}

Task<std::string> handle_daemon_info_collection(Requester requester, async::Duration limit) {
  auto start = async::now();
  // Lives until the coroutine returns, and with it the refusal of the user's further requests.
  auto admission = Admission::of(requester);
  if (!admission) co_return std::unexpected("A collection of this user is already running");
  // The inner deadline leaves 3s for the last writing and the handover: 25s and 28s after the
  // start by default. The outer timeout ends the request if even that is not enough.
  auto archive = co_await async::timeout_at(start + limit,
                                            make_archive(requester, start + limit - time_to_write));
  LOG_DEBUG("Executed in {}ms", (async::now() - start) / 1ms)
      .with("context", "Collect daemon info as deferred task");
  if (!archive) co_return std::unexpected("The collection has taken too long");
  co_return *std::move(archive);
}

}  // namespace privileged_collection
