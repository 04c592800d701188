/*
 * Tests how described enumerations and unions are read from JSON, written back and printed. Most
 * expectations pass a text through rewritten(), which gives the JSON written from the value or
 * else the error text, or through shown(), which gives the debug text; one string comparison thus
 * covers the result or the message with its column. The types before each test are small models of
 * one layout: a tag around the content, inside it, beside it, or none at all. Later types reuse
 * earlier ones to check unions that are flattened into records.
 */
#include <gtest/gtest.h>

#include <map>

#include "json/value.h"
#include "record/describe.h"
#include "record/outcome.h"

namespace record {
namespace {

// ---- Enumerations ----

enum class HttpVersion : std::uint8_t { H2Only, H3Only, H3WithH2Fallback };
ENUMERATION(HttpVersion);
DESCRIBE_ENUMERATION(HttpVersion) {
  // The first text is the one read and written, the second is for display, and the debug text is
  // the enumerator's own name.
  enumeration.value<HttpVersion::H2Only>("h2_only", "HTTP/2");
  enumeration.value<HttpVersion::H3Only>("h3_only", "HTTP/3");
  enumeration.value<HttpVersion::H3WithH2Fallback>("h3_with_h2_fallback",
                                                   "HTTP/3 with HTTP/2 fallback");
}

// The negative number checks that from_number() works with signed values and not with positions.
enum class Protocol { Masque, Wireguard = -5 };
ENUMERATION(Protocol);
DESCRIBE_ENUMERATION(Protocol) {
  // "quic" is accepted but never written: it comes back as "masque". "MASQUE" matches neither
  // text, since case counts, and so falls to Wireguard.
  enumeration.value<Protocol::Masque>("masque").also("quic");
  enumeration.value<Protocol::Wireguard>("wireguard").or_any_other();
}

TEST(Enumeration, ReadsItsTextsExactly) {
  EXPECT_EQ(shown<HttpVersion>(R"("h3_only")"), "H3Only");
  // An enumerator may also be given as the single key of an object whose value is null, the form
  // of a variant without content.
  EXPECT_EQ(rewritten<HttpVersion>(R"({"h3_only": null})"), R"("h3_only")");
  EXPECT_EQ(
      rewritten<HttpVersion>(R"("H3_only")"),
      "unknown variant `H3_only`, expected one of `h2_only`, `h3_only`, `h3_with_h2_fallback` "
      "at line 1 column 9");
  EXPECT_EQ(rewritten<HttpVersion>(R"({"h3_only": 1})"),
            "invalid type: integer `1`, expected unit at line 1 column 13");
  // The column is that of the closing brace, as the number of keys is known only there.
  EXPECT_EQ(rewritten<HttpVersion>(R"({"h3_only": null, "h2_only": null})"),
            "invalid value: map, expected map with a single key at line 1 column 34");
  EXPECT_EQ(rewritten<HttpVersion>("1"),
            "invalid type: integer `1`, expected string or map at line 1 column 1");
  EXPECT_EQ(text_of(HttpVersion::H2Only), "h2_only");
  EXPECT_EQ(display_of(HttpVersion::H2Only), "HTTP/2");
  EXPECT_EQ(from_number<Protocol>(-5), Protocol::Wireguard);
  EXPECT_EQ(from_number<Protocol>(1), std::nullopt);
  EXPECT_EQ(from_text<HttpVersion>("h3_only"), HttpVersion::H3Only);
  EXPECT_EQ(from_text<HttpVersion>("H3_only"), std::nullopt);
}

TEST(Enumeration, MayTakeOtherTexts) {
  EXPECT_EQ(rewritten<std::vector<Protocol>>(R"(["masque","quic","MASQUE","wireguard",""])"),
            R"(["masque","masque","wireguard","wireguard","wireguard"])");
}

TEST(Enumeration, MayBeTheKeyOfAMap) {
  using Limits = std::map<HttpVersion, std::optional<int>>;
  // Of two equal keys the later one wins, so the 1 is replaced by null. The output follows the
  // order of the enumerators because std::map sorts its keys.
  EXPECT_EQ(rewritten<Limits>(R"({"h3_only":1,"h2_only":2,"h3_only":null})"),
            R"({"h2_only":2,"h3_only":null})");
  EXPECT_EQ(shown<Limits>(R"({"h2_only":2})"), "{H2Only: Some(2)}");
  EXPECT_EQ(rewritten<Limits>(R"({"h4":1})"),
            "unknown variant `h4`, expected one of `h2_only`, `h3_only`, `h3_with_h2_fallback` "
            "at line 1 column 5");
}

// ---- Unions that name their variant ----

struct NoNetwork {};
struct PortBound {
  std::vector<std::string> processes;
  RECORD(PortBound);
};
DESCRIBE_RECORD(PortBound) { record.field("processes", processes); }
struct Proxy {
  std::optional<std::uint16_t> port;
};
struct Racing {
  std::string first, second;
};

struct Status : std::variant<NoNetwork, PortBound, Proxy, Racing> {
  using variant::variant;
  UNION(Status);
};
// One variant for each shape: nothing, a record that is the variant itself, one member, and two
// members. Proxy is no record, so its port is written bare and not as an object.
DESCRIBE_UNION(Status) {
  choice.variant<NoNetwork>("NoNetwork");
  choice.variant<PortBound>("port_bound");
  choice.variant<Proxy>("Proxy", &Proxy::port);
  choice.variant<Racing>("Racing", &Racing::first, &Racing::second);
}

TEST(Union, NamesItsVariantAroundTheContent) {
  // These are the forms that write() itself produces, so they must come back unchanged.
  // {"Proxy":null} is a Proxy with its port unset, which differs from a Proxy without content.
  for (std::string_view text :
       {R"("NoNetwork")", R"({"port_bound":{"processes":["a","b"]}})", R"({"Proxy":40000})",
        R"({"Proxy":null})", R"({"Racing":["x","y"]})"}) {
    EXPECT_EQ(rewritten<Status>(text), text);
  }
  // Other accepted forms: null for a variant that carries nothing, and a record given as an array
  // of its fields, where the inner ["a"] is the list of processes.
  EXPECT_EQ(shown<std::vector<Status>>(
                R"([{"NoNetwork":null},{"port_bound":[["a"]]},{"Proxy":1},{"Racing":["x","y"]}])"),
            R"([NoNetwork, PortBound { processes: ["a"] }, Proxy(Some(1)), Racing("x", "y")])");
}

TEST(Union, SaysWhatIsWrong) {
  struct Case {
    std::string_view text, error;
  };
  // Columns count from 1 and usually mark the last character of what is wrong: 65536 fills columns
  // 10 to 14. For an object in place of null it is the column before its opening brace, hence 13
  // for NoNetwork.
  for (auto [text, error] : {
           Case{R"("Proxy")",
                "invalid type: unit variant, expected newtype variant at line 1 column 7"},
           Case{R"("port_bound")",
                "invalid type: unit variant, expected struct variant at line 1 column 12"},
           Case{R"({"Proxy":65536})",
                "invalid value: integer `65536`, expected u16 at line 1 column 14"},
           Case{R"({"Racing":["x"]})",
                "invalid length 1, expected tuple variant Status::Racing with 2 elements at line 1 "
                "column 15"},
           Case{R"({"port_bound":5})",
                "invalid type: integer `5`, expected struct variant Status::PortBound at line 1 "
                "column 15"},
           Case{R"({"NoNetwork":{}})", "invalid type: map, expected unit at line 1 column 13"},
           Case{R"("x")",
                "unknown variant `x`, expected one of `NoNetwork`, `port_bound`, `Proxy`, `Racing` "
                "at line 1 column 3"},
           Case{R"({"Proxy":1)", "EOF while parsing an object at line 1 column 10"},
           Case{R"({"Proxy" 1})", "expected `:` at line 1 column 10"},
           Case{R"({"Proxy")", "EOF while parsing an object at line 1 column 8"},
           Case{R"({})", "invalid value: map, expected map with a single key at line 1 column 2"},
       }) {
    EXPECT_EQ(rewritten<Status>(text), error) << text;
  }
}

TEST(Union, ComparesVariantAndContent) {
  EXPECT_EQ(Status(Proxy{.port = 1}), Status(Proxy{.port = 1}));
  EXPECT_NE(Status(Proxy{.port = 1}), Status(Proxy{}));
  // Neither side carries a set value, so only the variant's index tells them apart.
  EXPECT_NE(Status(NoNetwork()), Status(Proxy{}));
  Status status = Racing{.first = "x"};
  // The standard functions for std::variant must work on a struct derived from it.
  ASSERT_NE(std::get_if<Racing>(&status), nullptr);
  EXPECT_EQ(std::visit([](const auto& variant) { return sizeof(variant); }, status),
            sizeof(Racing));
}

// ---- A tag inside the object, and variants without a tag ----

struct PreLogin {
  std::optional<std::uint64_t> delay;
  RECORD(PreLogin);
};
// An unset delay is left out when written, so {"type":"pre_login"} comes back without a null.
DESCRIBE_RECORD(PreLogin) { record.field("delay", delay).omit_unset(); }
struct Single {};
struct Named {
  std::string name;
};

struct Config : std::variant<PreLogin, Single, Named> {
  using variant::variant;
  UNION(Config);
};
// Mixes both kinds: PreLogin and Single are told by "type" inside the object, while Named has no
// tag and is a bare string.
DESCRIBE_UNION(Config) {
  choice.tagged_by("type");
  choice.variant<PreLogin>("pre_login");
  choice.variant<Single>("single");
  choice.untagged<Named>(&Named::name);
}

TEST(Union, MayTellVariantsByATagOrTheirContent) {
  EXPECT_EQ(rewritten<Config>(R"("single")"), R"("single")");
  // With a tag key a bare string cannot name a variant, so "single" is the content of Named and
  // not the variant Single. The expectation before this one could not tell the two apart.
  EXPECT_EQ(shown<Config>(R"("single")"), R"(Named("single"))");
  // The tag need not come first, and members unknown to the variant are ignored.
  EXPECT_EQ(shown<Config>(R"({"x":1,"type":"single"})"), "Single");
  EXPECT_EQ(rewritten<Config>(R"({"type":"single"})"), R"({"type":"single"})");
  EXPECT_EQ(rewritten<Config>(R"({"delay":30,"type":"pre_login"})"),
            R"({"type":"pre_login","delay":30})");
  EXPECT_EQ(rewritten<Config>(R"({"type":"pre_login"})"), R"({"type":"pre_login"})");
  // In an array the tag comes first and the fields follow in order; for Single the tag alone is
  // enough.
  EXPECT_EQ(rewritten<Config>(R"(["pre_login",30])"), R"({"type":"pre_login","delay":30})");
  EXPECT_EQ(rewritten<Config>(R"(["single"])"), R"({"type":"single"})");
  // Each text fails as a tagged variant and then as Named. The specific error, such as the
  // duplicate "type", gives way to the general one, whose column is the end of the text.
  for (std::string_view text : {R"({"type":"pre_login","delay":-1})", R"({"type":"x"})", "{}", "5",
                                R"({"type":"single","type":"single"})"}) {
    EXPECT_EQ(rewritten<Config>(text),
              "data did not match any variant of untagged enum Config at line 1 column " +
                  std::to_string(text.size()));
  }
}

struct AddressRoute {
  std::pair<std::uint8_t, std::uint8_t> address;
  std::optional<std::string> description;
  RECORD(AddressRoute);
};
DESCRIBE_RECORD(AddressRoute) {
  // Without this, the array ["h",null] tested below could pass for a HostRoute by the position of
  // its fields.
  record.objects_only();
  record.field("address", address);
  record.field("description", description);
}
struct HostRoute {
  std::string host;
  std::optional<std::string> description;
  RECORD(HostRoute);
};
DESCRIBE_RECORD(HostRoute) {
  record.objects_only();
  record.field("host", host);
  record.field("description", description);
}
struct Route : std::variant<AddressRoute, HostRoute> {
  using variant::variant;
  UNION(Route);
};
// The order decides: an object with both "address" and "host" is an Address if its address can be
// read. named() gives the names that the debug text shows.
DESCRIBE_UNION(Route) {
  choice.untagged<AddressRoute>().named("Address");
  choice.untagged<HostRoute>().named("Host");
}

struct Exclude {
  std::optional<std::vector<Route>> routes;
};
struct Include {
  std::optional<std::vector<Route>> routes;
};
struct Split : std::variant<Exclude, Include> {
  using variant::variant;
  UNION(Split);
};
DESCRIBE_UNION(Split) {
  choice.variant<Exclude>("exclude", &Exclude::routes);
  choice.variant<Include>("include", &Include::routes);
}

TEST(Union, TriesVariantsWithoutATagInOrder) {
  // The second route has one number where the pair needs two, so the first variant fails and the
  // same object is read as a Host.
  EXPECT_EQ(
      shown<std::vector<Route>>(
          R"([{"host":"h","address":[1,2]},{"host":"h","address":[1]},{"description":null,"host":"h"}])"),
      R"([Address { address: (1, 2), description: None }, Host { host: "h", description: None }, )"
      R"(Host { host: "h", description: None }])");
  EXPECT_EQ(rewritten<Route>(R"(["h",null])"),
            "data did not match any variant of untagged enum Route at line 1 column 10");
  // A syntax error is reported as it is and not as a failed match.
  EXPECT_EQ(rewritten<Route>(R"({"host":x})"), "expected value at line 1 column 9");
}

// The same, held as a plain list that is always written.
using Hosts = std::optional<std::vector<std::string>>;

Split to_split(const Hosts& hosts) {
  Exclude exclude;
  // An empty list must stay distinct from an unset one, so the routes are set before the loop. For
  // unset hosts the loop runs zero times and never touches the unset routes.
  if (hosts) exclude.routes.emplace();
  for (const std::string& host : hosts.value_or(std::vector<std::string>())) {
    exclude.routes->push_back(HostRoute{.host = host});
  }
  return exclude;
}
// Loses what a list of hosts cannot hold: an Include gives unset hosts, and address routes are
// skipped.
Hosts from_split(Split split) {
  Exclude* exclude = std::get_if<Exclude>(&split);
  if (!exclude || !exclude->routes) return std::nullopt;
  std::vector<std::string> hosts;
  for (const Route& route : *exclude->routes) {
    if (const auto* host = std::get_if<HostRoute>(&route)) hosts.push_back(host->host);
  }
  return hosts;
}

struct HostPolicy {
  Hosts hosts;
  RECORD(HostPolicy);
};
DESCRIBE_RECORD(HostPolicy) {
  // Converts through Split in both directions, so the JSON has the union's form while the struct
  // holds a plain list. As the field is lenient, content that cannot be read leaves it unset
  // instead of failing the record.
  record.field("hosts", hosts).as(to_split, from_split).flattened().lenient();
}

struct Policy {
  std::optional<Split> split;
  std::optional<Config> config;
  bool locked = false;
  RECORD(Policy);
};
// Two optional unions share the object with an ordinary field; each picks out its own members.
DESCRIBE_RECORD(Policy) {
  record.field("split", split).flattened();
  record.field("config", config).flattened();
  record.field("locked", locked).or_default();
}

TEST(Union, StandsFlattenedInARecord) {
  // The first key that names a variant counts.
  EXPECT_EQ(rewritten<Policy>(R"({"x":1,"include":[{"host":"h"}],"exclude":null})"),
            R"({"include":[{"host":"h","description":null}],"locked":false})");
  // Split takes "exclude", Config takes "type" and "delay", and the record adds its default for
  // "locked".
  EXPECT_EQ(rewritten<Policy>(R"({"exclude":null,"type":"pre_login","delay":3})"),
            R"({"exclude":null,"type":"pre_login","delay":3,"locked":false})");
  // The route fits neither variant: its address is too short and it has no host. The optional
  // union is then unset, not an error, and is left out when written.
  EXPECT_EQ(rewritten<Policy>(R"({"exclude":[{"address":[1]}]})"), R"({"locked":false})");

  EXPECT_EQ(rewritten<HostPolicy>(R"({"exclude":[{"host":"h"}]})"),
            R"({"exclude":[{"host":"h","description":null}]})");
  // No key, a null and an unreadable list all end as unset hosts, which to_split() turns into an
  // Exclude without routes.
  for (std::string_view text : {"{}", R"({"exclude":null})", R"({"exclude":[5]})"}) {
    EXPECT_EQ(rewritten<HostPolicy>(text), R"({"exclude":null})") << text;
  }
}

// ---- The content under a key of its own; numbered tags; a variant for all other tags ----

struct File {
  std::string path;
  bool exists = false;
  RECORD(File);
};
DESCRIBE_RECORD(File) {
  record.field("path", path);
  record.field("exists", exists);
}
struct Firewall {
  bool on = false;
};
struct Unknown {};

struct Check : std::variant<Unknown, File, Firewall> {
  using variant::variant;
  UNION(Check);
};
// The order of these lines gives the numbers that are accepted as tags: 0 is file, 1 is firewall
// and 2 is unknown. It differs from the order in the std::variant, where Unknown comes first and
// is thus the default.
DESCRIBE_UNION(Check) {
  choice.tagged_by("type", "check");
  choice.variant<File>("file");
  choice.variant<Firewall>("firewall", &Firewall::on);
  // A tag that is not known here is read as Unknown and written back as "unknown"; the original
  // tag and its content are not kept.
  choice.variant<Unknown>("unknown").or_any_other();
}

struct Rule {
  std::string name;
  Check check;
  RECORD(Rule);
};
DESCRIBE_RECORD(Rule) {
  record.field("name", name);
  record.field("check", check).flattened();
}

TEST(Union, MayHoldItsContentBesideTheTag) {
  // The content stands before its tag here, so it must be held back until the variant is known.
  // Written back, the tag comes first.
  EXPECT_EQ(rewritten<Rule>(R"({"check":{"exists":true,"path":"/x"},"name":"n","type":"file"})"),
            R"({"name":"n","type":"file","check":{"path":"/x","exists":true}})");
  // The number 1 selects Firewall, the second one described, although its index in the
  // std::variant is 2.
  EXPECT_EQ(rewritten<Rule>(R"({"name":"n","type":1,"check":true})"),
            R"({"name":"n","type":"firewall","check":true})");
  EXPECT_EQ(rewritten<Rule>(R"({"name":"n","type":"later","check":{}})"),
            R"({"name":"n","type":"unknown"})");

  // Errors in what is flattened stand after the record.
  EXPECT_EQ(rewritten<Rule>(R"({"name":"n","type":"file"})"),
            "missing field `check` at line 1 column 26");
  EXPECT_EQ(rewritten<Rule>(R"({"name":"n"})"), "missing field `type` at line 1 column 12");
  // With three variants, 3 is the first number out of range. The column is 21, the end of the
  // record, although the number itself stands in column 20.
  EXPECT_EQ(rewritten<Rule>(R"({"name":"n","type":3})"),
            "invalid value: integer `3`, expected variant index 0 <= i < 3 at line 1 column 21");
  EXPECT_EQ(rewritten<Rule>(R"({"name":"n","type":null})"),
            "invalid type: null, expected variant identifier at line 1 column 24");
  // The content may also be an array of the record's fields, and its length must then match: File
  // has two.
  EXPECT_EQ(rewritten<Rule>(R"({"name":"n","type":"file","check":["/x",true,1]})"),
            "invalid length 3, expected 2 elements in sequence at line 1 column 48");
}

struct Capture {
  std::pair<std::uint32_t, std::string> args;
  RECORD(Capture);
};
DESCRIBE_RECORD(Capture) { record.field("args", args); }
// Accepts any JSON as its args, so it catches what Capture cannot read.
struct Other {
  json::Value args;
  RECORD(Other);
};
DESCRIBE_RECORD(Other) { record.field("args", args); }

struct Task : std::variant<Capture, Other> {
  using variant::variant;
  UNION(Task);
};
DESCRIBE_UNION(Task) {
  choice.tagged_by("name");
  choice.variant<Capture>("capture");
  choice.untagged<Other>();
}

struct Command {
  int id = 0;
  Task task;
  RECORD(Command);
};
DESCRIBE_RECORD(Command) {
  record.field("id", id);
  record.field("task", task).flattened();
}

TEST(Union, FallsBackToVariantsWithoutATagAlsoWhenFlattened) {
  EXPECT_EQ(rewritten<Command>(R"({"id":1,"args":[5,"en0"],"name":"capture"})"),
            R"({"id":1,"name":"capture","args":[5,"en0"]})");
  // The tag matches, but a pair needs two elements and [5] has one. The failed Capture is then
  // replaced by Other, which takes the same args as they are.
  EXPECT_EQ(shown<Command>(R"({"id":1,"args":[5],"name":"capture"})"),
            "Command { id: 1, task: Other { args: [5] } }");
  // Other has no field for the name, so "reboot" is gone after rewriting. A null still counts as
  // given args.
  EXPECT_EQ(rewritten<Command>(R"({"id":1,"args":null,"name":"reboot"})"),
            R"({"id":1,"args":null})");
  // Without args even Other fails, and the union is not optional in this record, so the whole
  // record is refused.
  EXPECT_EQ(rewritten<Command>(R"({"id":1,"name":"reboot"})"),
            "data did not match any variant of untagged enum Task at line 1 column 24");
}

}  // namespace
}  // namespace record
