// The daemon's records of the experience tests hold far more than is described and shown here.

#include "connection_quality/dex_data.h"

#include "record/describe.h"

namespace connection_quality {

namespace {

// Both fields are required. A target without a host, such as {"kind": "new"}, cannot be read as a
// whole.
struct Target {
  std::string kind;
  std::string host;
  RECORD(Target);
};
DESCRIBE_RECORD(Target) {
  record.field("kind", kind);
  record.field("host", host);
}

struct Definition {
  std::string test_id;
  std::string name;
  bool enabled = false;
  std::optional<Target> data;  // not set for kinds that came later
  RECORD(Definition);
};
DESCRIBE_RECORD(Definition) {
  record.field("test_id", test_id);
  record.field("name", name);
  record.field("enabled", enabled);
  // A target that cannot be read is left unset, so a test of an unfamiliar kind does not spoil the
  // whole list.
  record.field("data", data).lenient();
}

struct HttpError {
  std::string error_message;
  RECORD(HttpError);
};
DESCRIBE_RECORD(HttpError) { record.field("error_message", error_message); }

// Milliseconds since the start of the test.
struct HttpAnswer {
  int status_code = 0;
  std::int64_t domain_lookup_start = 0, domain_lookup_end = 0;
  std::int64_t connect_start = 0, secure_connection_start = 0;
  std::int64_t request_start = 0, response_start = 0, response_end = 0;
  RECORD(HttpAnswer);
};
DESCRIBE_RECORD(HttpAnswer) {
  record.field("status_code", status_code);
  record.field("domain_lookup_start", domain_lookup_start);
  record.field("domain_lookup_end", domain_lookup_end);
  record.field("connect_start", connect_start);
  record.field("secure_connection_start", secure_connection_start);
  record.field("request_start", request_start);
  record.field("response_start", response_start);
  record.field("response_end", response_end);
}

// Derives from the variant and takes over its constructors, so that it can carry a description and
// still be used with std::visit.
struct HttpResponse : std::variant<HttpError, HttpAnswer> {
  using variant::variant;
  UNION(HttpResponse);
};
DESCRIBE_UNION(HttpResponse) {
  // The tag stands among the fields of the answer itself, next to status_code, and not around
  // them.
  choice.tagged_by("type");
  choice.variant<HttpError>("Error");
  choice.variant<HttpAnswer>("Response");
}

struct HttpRun {
  HttpResponse response;
  RECORD(HttpRun);
};
DESCRIBE_RECORD(HttpRun) { record.field("response", response); }

struct Hop {
  int ttl = 0;
  std::optional<ip::Address> ip;
  std::optional<std::string> name;
  std::int64_t sent = 0;
  // Holds one time per reply, so it may be shorter than sent: 3 sent with the single time 12 means
  // that two got no reply.
  std::vector<std::int64_t> rtts;
  RECORD(Hop);
};
DESCRIBE_RECORD(Hop) {
  record.field("ttl", ttl);
  record.field("ip", ip);
  record.field("name", name);
  record.field("sent", sent);
  record.field("rtts", rtts);
}

struct Prelude {
  std::vector<Hop> hops;
  RECORD(Prelude);
};
// The hops are required here: null in their place fails the prelude, and the lenient field in
// TraceRun then drops it.
DESCRIBE_RECORD(Prelude) { record.field("hops", hops); }

struct TraceRun {
  std::string status;
  std::vector<Hop> hops;
  std::optional<Prelude> prelude_context;
  RECORD(TraceRun);
};
DESCRIBE_RECORD(TraceRun) {
  // A missing status becomes an empty string, which result_of treats as a destination that was not
  // reached.
  record.field("status", status).or_default();
  record.field("hops", hops);
  record.field("prelude_context", prelude_context).lenient();
}

struct Run : std::variant<HttpRun, TraceRun> {
  using variant::variant;
  UNION(Run);
};
DESCRIBE_UNION(Run) {
  // Here the content lies under a key of its own, "data", beside the tag, unlike in HttpResponse.
  choice.tagged_by("type", "data");
  choice.variant<HttpRun>("http");
  choice.variant<TraceRun>("traceroute");
}

struct Entry {
  Definition definition;
  std::optional<Run> result;
  std::optional<timing::DateTime> last_run;
  RECORD(Entry);
};
DESCRIBE_RECORD(Entry) {
  record.field("definition", definition);
  // A result of an unknown type is dropped and the entry stays, as a test without a result.
  record.field("result", result).lenient();
  record.field("last_run", last_run);
}

// ---- As the app has them ----

DexHttpResult result_of(const HttpError& failed) { return {{}, {}, failed.error_message}; }
DexHttpResult result_of(const HttpAnswer& answer) {
  // Each phase is the gap between two marks: connecting from 6 to 26 takes 20 ms, and TLS from 26
  // to the request at 56 takes 30. Time between the end of the lookup and the start of the
  // connection belongs to no phase.
  const DexHttpTiming timing{.dns = answer.domain_lookup_end - answer.domain_lookup_start,
                             .connect = answer.secure_connection_start - answer.connect_start,
                             .tls = answer.request_start - answer.secure_connection_start,
                             .server = answer.response_start - answer.request_start,
                             .download = answer.response_end - answer.response_start};
  return {answer.status_code, timing, {}};
}
DexHttpResult result_of(const HttpRun& run) {
  // The type of the response picks the overload, so a further alternative needs a result_of of its
  // own to compile.
  return std::visit([](const auto& response) { return result_of(response); }, run.response);
}

std::vector<DexHop> hops_of(const std::vector<Hop>& told) {
  std::vector<DexHop> hops;
  for (const Hop& hop : told) hops.push_back({hop.ttl, hop.ip, hop.name, hop.sent, hop.rtts});
  return hops;
}
DexTracerouteResult result_of(const TraceRun& run) {
  // Only this exact status counts as reached; any other text means that the trace ended early.
  DexTracerouteResult result{run.status == "DestinationReached", hops_of(run.hops), {}};
  if (run.prelude_context) result.prelude_hops = hops_of(run.prelude_context->hops);
  return result;
}

DexTest test_of(const Entry& entry) {
  DexTest test{.test_id = entry.definition.test_id, .name = entry.definition.name};
  // The kind stays unknown, and the host empty, when there is no target or its kind is neither of
  // these two.
  if (const auto& target = entry.definition.data) {
    if (target->kind == "http") test.kind = DexTestKind::http;
    if (target->kind == "traceroute") test.kind = DexTestKind::traceroute;
    if (test.kind != DexTestKind::unknown) test.host = target->host;
  }
  // Left unset for a test that has never run, which is not the same as a time of zero.
  if (entry.last_run) test.last_run = entry.last_run->time();
  // The result is chosen by its own tag and not by the kind in the definition; nothing here checks
  // that the two agree.
  if (entry.result)
    std::visit([&](const auto& run) { test.result = result_of(run); }, *entry.result);
  return test;
}

}  // namespace

std::expected<std::vector<DexTest>, std::string> read_dex_tests(std::string_view json) {
  const auto entries = record::from_json<std::vector<Entry>>(json);
  if (!entries) return std::unexpected(entries.error().to_text());
  std::vector<DexTest> tests;
  // Tests that are switched off are still parsed, so a malformed one fails the reading before it
  // could be left out here.
  for (const Entry& entry : *entries)
    if (entry.definition.enabled) tests.push_back(test_of(entry));
  return tests;
}

}  // namespace connection_quality
