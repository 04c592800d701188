#include "api_transport/client_factory.h"

#include <algorithm>
#include <list>

#include "api_transport/vayl_access_client.h"
#include "api_transport/vayl_api_client.h"
#include "events/log.h"

namespace api_transport {
namespace {

class ClientCache {
 public:
  std::shared_ptr<Client> find(const ClientContext& context) {
    std::lock_guard lock(mutex_);
    return find_locked(context);
  }

  // Keeps the client, unless another task has made an equal one in the meantime. Returns the one
  // that is kept.
  std::shared_ptr<Client> keep(ClientContext context, std::shared_ptr<Client> client) {
    std::list<Entry> evicted;  // its connections end without the lock
    std::lock_guard lock(mutex_);
    if (auto kept = find_locked(context)) return kept;
    if (entries_.size() == capacity)
      evicted.splice(evicted.end(), entries_, std::prev(entries_.end()));
    return entries_.emplace_front(std::move(context), std::move(client)).client;
  }

  void forget_connections() {
    std::lock_guard lock(mutex_);
    for (const Entry& entry : entries_) entry.client->forget_connections();
  }

 private:
  static constexpr std::size_t capacity = 10;

  struct Entry {
    ClientContext context;
    std::shared_ptr<Client> client;
  };

  std::shared_ptr<Client> find_locked(const ClientContext& context) {
    auto entry = std::ranges::find(entries_, context, &Entry::context);
    if (entry == entries_.end()) return nullptr;
    entries_.splice(entries_.begin(), entries_, entry);
    return entry->client;
  }

  std::mutex mutex_;
  std::list<Entry> entries_;  // the one that was used last comes first
};

async::Task<ApiClientFactory::Made> get_client(std::shared_ptr<ClientCache> cache,
                                               api_endpoints::ApiRequest request) {
  if (request.is_access()) co_return std::make_shared<VaylAccessClient>();
  ClientContext context = co_await ClientContext::of(request);
  if (auto kept = cache->find(context)) co_return kept;

  LOG_DEBUG("Creating new API Client").with("ctx", context);
  auto client = co_await VaylApiClient::create(context);
  if (!client) co_return std::unexpected(client.error().to_request_error());
  co_return cache->keep(std::move(context), std::move(*client));
}

}  // namespace

ApiClientFactory default_client_factory() {
  auto cache = std::make_shared<ClientCache>();
  return {[cache](api_endpoints::ApiRequest request) { return get_client(cache, request); },
          [cache] { cache->forget_connections(); }};
}

}  // namespace api_transport
