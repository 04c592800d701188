/*
 * Merges two kinds of source into one stream of changes: the kernel's routing messages and the
 * events of three directories. start() gathers their descriptors in one epoll instance, so that a
 * caller waits for a single descriptor. read_changes() then reads each source in turn and folds
 * what it finds into the flags of Changes. refresh_resolver() keeps no state: it collects the live
 * keys anew and renders resolv.conf from them.
 */
#include <sys/epoll.h>

#include "config_store/live_keys.h"
#include "config_store/resolv_conf.h"
#include "config_store/store_files.h"
#include "config_store/watch.h"
#include "platform/own_network.h"
#include "platform/paths.h"

namespace config_store {

namespace {

void note(Changes& changes, const routing::Change& change) {
  if (change.kind != routing::Change::route_added &&
      change.kind != routing::Change::route_deleted) {
    changes.keys = true;
  } else if (change.subject->length == 0) {
    (change.subject->is_v6 ? changes.v6_reachability : changes.v4_reachability) = true;
  }
}

bool matters(const platform::FileEvent& event) {
  for (auto end : {".IPv4", ".IPv6", ".DNS", ".dns", ".ssid", ".captive"}) {
    if (event.name.ends_with(end)) return true;
  }
  return event.kind == platform::FileEvent::unknown || event.name == "resolv.conf";
}

}  // namespace

platform::Result<Watch> Watch::start() {
  auto kernel = routing::ChangeWatch::start();
  if (!kernel) return std::unexpected(kernel.error());
  Watch watch(std::move(*kernel));
  std::vector<int> sources{watch.kernel_.descriptor()};
  for (const auto& path : {store_directory(), network_directory(), platform::resolve("/etc")}) {
    auto directory = platform::DirectoryWatch::start(path);
    if (!directory) return std::unexpected(directory.error());
    sources.push_back(directory->descriptor());
    watch.directories_.push_back(std::move(*directory));
  }

  watch.any_ = platform::Descriptor(epoll_create1(EPOLL_CLOEXEC));
  if (!watch.any_) return platform::last_error();
  for (int source : sources) {
    epoll_event readable{.events = EPOLLIN};
    // The registration is level-triggered, so descriptor() stays readable as long as one of the
    // sources is.
    if (epoll_ctl(watch.any_.get(), EPOLL_CTL_ADD, source, &readable) != 0) {
      return platform::last_error();
    }
  }
  return watch;
}

platform::Result<Changes> Watch::read_changes() {
  Changes changes;
  auto of_kernel = kernel_.read_changes();
  if (!of_kernel) return std::unexpected(of_kernel.error());
  for (const routing::Change& change : *of_kernel) note(changes, change);
  // Each directory is read even once keys is true: one left unread would keep descriptor()
  // readable, and its events would turn up in the next call.
  for (platform::DirectoryWatch& directory : directories_) {
    auto events = directory.read_events();
    if (!events) return std::unexpected(events.error());
    changes.keys |= std::ranges::any_of(*events, matters);
  }
  return changes;
}

platform::Result<> refresh_resolver() {
  if (!platform::check_own_network()) return {};  // then the resolver is not this store's
  auto live = LiveKeys::collect();
  if (!live) return std::unexpected(live.error());
  return render_resolv_conf(*live);
}

}  // namespace config_store
