/*
 * Answers a question from the hosts table, then from the cache, then from servers, and stops at
 * the first that knows. The lookups of `Resolver` forward to static coroutines of `Core`, whose
 * `self` argument keeps pool and cache alive while they run. For one full name, `resolve` tries
 * the cache and then `ask_servers`, which goes on asking for as long as aliases lead to new names.
 * An error with a response code means that a server has answered; that lets a search go on to
 * another name or address family, while silence ends it.
 */
#include "dns_resolver/resolver.h"

#include <algorithm>

#include "async/join.h"
#include "dns_resolver/cache.h"
#include "dns_resolver/system_files.h"
#include "error/try.h"

namespace dns_resolver {
namespace {

using async::Task;
using dns::Message;
using dns::Name;
using dns::Question;
using dns::Record;
using dns::RecordType;
using Addresses = std::vector<ip::Address>;

// Counted over a whole lookup, not for one response: 26 aliases are followed and the 27th is an
// error, so circles end too.
constexpr int most_aliases = 26;

std::unexpected<NetError> no_data(Question question) {
  return std::unexpected<NetError>(NoRecords{std::move(question), dns::ResponseCode::NoError, {}});
}

// The records are good together for as long as the shortest-lived: 5 seconds for an alias with 5
// before an address with 60. `records` must not be empty, or there is no minimum; both callers
// have at least one.
async::Instant expiry_of(const std::vector<Record>& records) {
  return async::after(std::chrono::seconds(std::ranges::min(records, {}, &Record::ttl).ttl));
}

// Follows the aliases among `records`; `name` is where they end. True if the records that were
// asked for stand there.
Result<bool> follow_aliases(const std::vector<Record>& records, RecordType type, Name& name,
                            int& aliases) {
  for (; aliases <= most_aliases; ++aliases) {
    std::optional<Name> target;
    for (const Record& record : records) {
      if (record.name != name) continue;
      // Compared before CNAME is considered, so that a question for CNAME gets the alias itself
      // and is not led past it.
      if (record.type == type || type == RecordType::ANY) return true;
      if (record.type == RecordType::CNAME) target = record.target();
    }
    if (!target) return false;
    name = *std::move(target);
  }
  return std::unexpected(NetError(NetError::Kind::fixed_message, "CNAME chain too long"));
}

// A negative answer about the end of `aliases`, as one to the question that they began with. It
// holds no longer than they do, which its authorities have to say for them.
std::unexpected<NetError> behind_aliases(NoRecords negative, Question question,
                                         const std::vector<Record>& aliases) {
  negative.question = std::move(question);
  if (!aliases.empty()) {
    // With aliases of 5 and 300 seconds, an authority record of 3600 is cut to 5, and one of 2
    // keeps its 2.
    const std::uint32_t ttl = std::ranges::min(aliases, {}, &Record::ttl).ttl;
    for (Record& record : negative.authorities) record.ttl = std::min(record.ttl, ttl);
  }
  return std::unexpected<NetError>(std::move(negative));
}

// Without what a server has added about other names.
std::vector<Record> records_asked_for(Lookup lookup) {
  auto& [name, type, record_class] = lookup.question;
  int aliases = 0;
  // `name` refers into the question, so this moves it to the end of the aliases, and the filter
  // below compares with that end.
  std::ignore = follow_aliases(lookup.answers, type, name, aliases);
  std::erase_if(lookup.answers,
                [&](const Record& record) { return record.type != type || record.name != name; });
  return std::move(lookup.answers);
}

void add_addresses(const std::vector<Record>& records, Addresses& addresses) {
  for (const Record& record : records)
    if (auto address = record.address()) addresses.push_back(*address);
}

}  // namespace

class Resolver::Core {
 public:
  // Members are initialised in the order of their declaration. `config_` has to stay declared
  // after `pool`, which would otherwise read the servers from a config that has been moved from.
  Core(ResolverConfig config, const ResolverOptions& options,
       const std::shared_ptr<ConnectionProvider>& provider)
      : pool(config.servers, options, provider),
        cache(options.cache_size, options.negative_max_ttl),
        config_(std::move(config)),
        options_(options) {}

  static Task<Result<Lookup>> lookup(std::shared_ptr<Core> self, Name name, RecordType type) {
    Question question{name.fully_qualified(), type};
    if (auto records = self->in_hosts(question); !records.empty())
      co_return Lookup{.question = question,
                       .answers = records,
                       .valid_until = expiry_of(records),
                       .from_memory = true};
    if (name.is_fully_qualified()) co_return co_await self->resolve(std::move(question));

    Result<Lookup> found = no_data(question);
    for (const Name& candidate : self->candidates(name)) {
      // The last error replaces those before it: if "x" fails under each suffix, the caller hears
      // about "x." itself.
      found = co_await self->resolve({candidate, type});
      if (found || !found.error().response_code()) break;
    }
    co_return found;
  }

  static Task<Result<Addresses>> lookup_ip(std::shared_ptr<Core> self, std::string host) {
    if (auto literal = ip::Address::from_text(host)) co_return Addresses{*literal};
    auto name = Name::from_text(host);
    if (!name) {
      co_return std::unexpected(
          NetError(NetError::Kind::protocol, std::string(to_text(name.error()))));
    }

    Addresses listed;
    // Both types are looked up before any server is asked, so a host listed with just an IPv4
    // address causes no AAAA query.
    for (RecordType type : {RecordType::A, RecordType::AAAA})
      add_addresses(self->in_hosts({name->fully_qualified(), type}), listed);
    if (!listed.empty()) co_return listed;

    Result<Addresses> found;
    for (const Name& candidate : self->candidates(*name)) {
      found = co_await self->addresses_of(candidate);
      if (found || !found.error().response_code()) break;
    }
    co_return found;
  }

  static Task<Result<std::vector<Name>>> reverse_lookup(std::shared_ptr<Core> self,
                                                        ip::Address address) {
    Lookup found = CO_TRY(co_await lookup(self, Name::reverse_of(address), RecordType::PTR));
    std::vector<Name> names;
    for (const Record& record : records_asked_for(std::move(found)))
      names.push_back(record.target().value());
    if (names.empty()) co_return no_data({Name::reverse_of(address), RecordType::PTR});
    co_return names;
  }

  const ServerPool pool;
  Cache cache;

 private:
  std::vector<Record> in_hosts(const Question& question) const {
    return config_.hosts ? config_.hosts->find(question) : std::vector<Record>();
  }

  // The full names that `name` may stand for, in the order of asking. The search goes on only past
  // names that a server has answered for: silence would be the same for all of them.
  std::vector<Name> candidates(const Name& name) const {
    if (name.is_fully_qualified()) return {name};
    std::vector<Name> names;
    auto add = [&](const Name& suffix) {
      auto joined = name.followed_by(suffix.fully_qualified());
      if (joined && std::ranges::find(names, *joined) == names.end()) names.push_back(*joined);
    };
    // A name of n labels has n - 1 dots, so this asks for at least `ndots` dots. With `ndots` 1
    // and the search list "a b", "x.y" gives x.y., x.y.a., x.y.b., but "x" gives x.a., x.b., x.
    if (name.label_count() > options_.ndots) add(Name());
    if (config_.domain) add(*config_.domain);
    std::ranges::for_each(config_.search, add);
    add(Name());
    return names;
  }

  Task<Result<Addresses>> addresses_of(Name name) {
    // Both start as successes without records. If AAAA is not asked below, `v6` stays one, and the
    // outcome depends on `v4` alone.
    Result<Lookup> v4, v6;
    if (options_.ip_strategy == IpStrategy::ipv4_and_ipv6) {
      std::tie(v4, v6) =
          co_await async::join(resolve({name, RecordType::A}), resolve({name, RecordType::AAAA}));
    } else {
      v4 = co_await resolve({name, RecordType::A});
      if (!v4 && v4.error().response_code()) v6 = co_await resolve({name, RecordType::AAAA});
    }

    Addresses addresses;
    if (v4) add_addresses(records_asked_for(*v4), addresses);
    if (v6) add_addresses(records_asked_for(*v6), addresses);
    if (!addresses.empty()) co_return addresses;
    // "No records" would be wrong while one of the two is unknown.
    if (!v6 && !v6.error().no_records()) co_return std::unexpected(v6.error());
    // Reached, for example, when AAAA has no records but A timed out: the timeout is reported, as
    // addresses may exist.
    if (!v4) co_return std::unexpected(v4.error());
    co_return no_data({name, RecordType::A});
  }

  Task<Result<Lookup>> resolve(Question question) {
    if (auto known = cache.find(question)) co_return *std::move(known);
    auto answer = co_await ask_servers(question);
    // Failures are handed over too, and the cache decides what to keep. Tasks that miss at the
    // same time each ask the servers.
    cache.insert(question, answer);
    co_return answer;
  }

  // `name` moves along the aliases while `question` stays as it was asked. If start. leads to end.
  // in a second response, the result is still for start. and holds the records of both.
  Task<Result<Lookup>> ask_servers(Question question) {
    std::vector<Record> answers;
    Name name = question.name;
    for (int aliases = 0;;) {
      auto answered = co_await ask({name, question.type});
      if (!answered && answered.error().no_records())
        co_return behind_aliases(*answered.error().no_records(), std::move(question), answers);
      Message response = CO_TRY(std::move(answered));
      int aliases_before = aliases;
      bool found = CO_TRY(follow_aliases(response.answers, question.type, name, aliases));
      std::ranges::move(response.answers, std::back_inserter(answers));
      if (found) {
        auto expiry = expiry_of(answers);
        co_return Lookup{std::move(question), std::move(answers), std::move(response.authorities),
                         std::move(response.additionals), expiry};
      }

      // An alias may end in another zone, of which this server has said nothing.
      NoRecords negative{question, response.header.code, std::move(response.authorities),
                         response.header.authentic_data};
      // Without a new alias, the next round would repeat the same question endlessly. An error
      // code or a SOA record already settles what stands at the end of the aliases.
      if (aliases == aliases_before || negative.code != dns::ResponseCode::NoError ||
          negative.soa())
        co_return behind_aliases(std::move(negative), std::move(question), answers);
    }
  }

  Task<Result<Message>> ask(Question question) {
    Message query = Message::query(std::move(question));
    if (options_.edns) {
      // A copy, so that the plain query is left for the second try. The outcome is not remembered:
      // the next question starts with EDNS again.
      Message extended = query;
      extended.edns.emplace();
      auto response = co_await pool.send(std::move(extended));
      // A server that knows no EDNS answers with FORMERR (RFC 6891, 7).
      if (response || response.error().response_code() != dns::ResponseCode::FormErr)
        co_return response;
    }
    co_return co_await pool.send(std::move(query));
  }

  const ResolverConfig config_;
  const ResolverOptions options_;
};

Resolver::Resolver(ResolverConfig config, const ResolverOptions& options,
                   const std::shared_ptr<ConnectionProvider>& provider)
    : core_(std::make_shared<Core>(std::move(config), options, provider)) {}

Task<Result<Lookup>> Resolver::lookup(Name name, RecordType type) const {
  return Core::lookup(core_, std::move(name), type);
}

Task<Result<Addresses>> Resolver::lookup_ip(std::string host) const {
  return Core::lookup_ip(core_, std::move(host));
}

Task<Result<std::vector<Name>>> Resolver::reverse_lookup(ip::Address address) const {
  return Core::reverse_lookup(core_, address);
}

// Records of other types stay cached, and an entry in the hosts table still answers first.
void Resolver::forget(const Name& name, RecordType type) const {
  core_->cache.remove({name, type});
}

const ServerPool& Resolver::servers() const { return core_->pool; }

}  // namespace dns_resolver
