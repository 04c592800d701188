// The machines that the user may reach.

#include <fmt/format.h>

#include "product/service_addresses.h"
#include "table_printer/table.h"
#include "text/base64.h"
#include "text/trim.h"
#include "vayl_cli/commands.h"

namespace vayl_cli {
namespace {

using command_line::Read;
using command_line::Takes;
using table_printer::comma_separated;
using table_printer::newline_separated;
using vayl_ipc::Target;

// ---- The table ----

constexpr std::size_t most_tags_shown = 10;

std::string tags_cell(const Target& target) {
  std::vector<std::string> lines;
  for (const auto& [name, values] : target.attributes)
    lines.push_back(name + ": " + comma_separated(values));
  if (const std::size_t count = lines.size(); count > most_tags_shown) {
    lines.resize(most_tags_shown);
    lines.push_back(fmt::format("... {} more", count - most_tags_shown));
  }
  return newline_separated(lines);
}

table_printer::Row row_of(const Target& target) {
  std::vector<std::string> addresses;
  for (const auto& [ip, vnet] : target.ips) addresses.push_back(ip.to_text() + " (" + vnet + ")");
  return {target.id.to_text(),
          target.hostname,
          target.protocol,
          std::to_string(target.port),
          tags_cell(target),
          newline_separated(addresses),
          comma_separated(target.usernames),
          target.jit_required ? "True" : "False"};
}

CliOutput page_output(const vayl_ipc::TargetPage& page, bool styled) {
  std::vector<table_printer::Row> rows;
  for (const Target& target : page.result) rows.push_back(row_of(target));
  const std::string table =
      table_printer::draw({"Target ID", "Hostname", "Protocol", "Port", "Tags",
                           "IP (Virtual Network)", "Usernames", "Temporary Access"},
                          rows, styled);
  const auto next = page.info.page_id.transform(&api_request::PageId::encode);
  const json::Object info{{"per_page", page.info.per_page}, {"page_id", json_of(next)}};
  return {fmt::format("{}\n\nDisplaying {} results. {}", table, rows.size(),
                      next ? "For next batch of results, include the flag: --page-id " + *next
                           : "No results left."),
          json::Object{{"result_info", info}, {"result", json_of(page.result, wire_form<Target>)}}};
}

// ---- The filters ----

using KeyValue = std::pair<std::string, std::string>;

Read<KeyValue> parse_key_value(std::string_view word) {
  const std::size_t sign = word.find('=');
  const std::string_view key = text::trim(word.substr(0, sign));
  const std::string_view rest = sign == word.npos ? "" : word.substr(sign + 1);
  const std::string_view value = text::trim(rest.substr(0, rest.find('=')));
  if (key.empty()) return std::unexpected("expected a key before '='");
  if (value.empty()) return std::unexpected("expected a value after '='");
  if (rest.contains('=')) return std::unexpected("invalid key value pair");
  return KeyValue(key, value);
}

Read<std::string> parse_base64(std::string_view word) {
  if (text::from_base64(word, text::Base64::optional_padding)) return std::string(word);
  return std::unexpected("Failed to decode value");
}

Read<std::string> parse_non_empty_string(std::string_view word) {
  if (word.empty()) return std::unexpected("value cannot be empty");
  return std::string(word);
}

// An option whose values stand after it, between commas, or after each of its repetitions.
Argument list_of(Argument option, Takes takes = Takes::any_number) {
  option.takes = takes;
  option.repeats = option.splits_at_commas = true;
  return option;
}

std::string_view protocol_help() {
  static const std::string help = fmt::format(
      "Filter targets that matches any of the protocol(s) e.g. SSH. \n\n"
      "For a complete list of supported protocols, refer to the dev docs:\n\n"
      "https://{}/infrastructure-applications",
      product::help_link_host);
  return help;
}

struct TargetListArgs {
  Parameter<KeyValue> attribute{
      {.long_name = "tag",
       .short_name = 'a',
       .alias = "attribute",
       .value_name = "KEY=COMMA_SEPARATED_VALUE",
       .help = "Filter targets that match exactly the tag key and comma-separated values specified",
       .long_help =
           "Filter targets that match exactly the tag key and comma-separated values specified.\n\n"
           "Example: colo=ams,yyz\n\n"
           "To filter by multiple tag key-value pairs, explicitly specify multiple `-a` or `--tag` "
           "flags. `--attribute` is retained as an alias for `--tag`.",
       .repeats = true},
      parse_key_value};
  Parameter<std::string> hostname{
      list_of({.long_name = "hostname",
               .value_name = "HOSTNAME",
               .help = "Filter targets by one or more comma-separated hostnames"},
              Takes::one_or_more),
      parse_non_empty_string};
  Parameter<uuid::Uuid> id{list_of({.long_name = "id",
                                    .short_name = 'i',
                                    .value_name = "ID",
                                    .help = "Filter targets that matches any of the ID(s)"})};
  Parameter<ip::Address> ip{
      {.long_name = "ip",
       .value_name = "ADDR",
       .help = "Filter targets whose IPv4 or IPv6 exactly matches the value provided"}};
  Parameter<std::string> ip_begins{
      {.long_name = "ip-begins",
       .value_name = "PATTERN",
       .help = "Filter targets whose IPv4 or IPv6 addresses begin with the value provided"}};
  Parameter<std::string> protocol{
      list_of({.long_name = "protocol",
               .short_name = 'p',
               .value_name = "PROTOCOL",
               .help = "Filter targets that matches any of the protocol(s)",
               .long_help = protocol_help()})};
  Parameter<std::string> username{
      list_of({.long_name = "username",
               .short_name = 'u',
               .value_name = "USERNAME",
               .help = "Filter targets that matches any of the username(s)"})};
  Parameter<std::string> vnet{list_of(
      {.long_name = "vnet",
       .short_name = 'n',
       .value_name = "VNET",
       .help = "Filter targets that matches any of the VNet(s). VNet names are case-sensitive"})};
  Argument desc = flag({.long_name = "desc", .help = "Order targets in descending order by port"});
  Parameter<std::uint64_t> max_items{
      {.long_name = "max-items",
       .value_name = "MAX",
       .help = "Maximum items to fetch. If `--no-paginate` is present, it takes precedence",
       .defaults = {"250"}}};
  Parameter<std::string> page_id{{.long_name = "page-id",
                                  .value_name = "PAGE",
                                  .help = "Pagination ID received from last call"},
                                 parse_base64};
  Parameter<std::uint64_t> per_page{
      {.long_name = "per-page",
       .value_name = "PAGE",
       .help = "Maximum results to include per page",
       .long_help =
           "Maximum results to include per page.\n\n"
           "Adjust this to a lower value if frequently running into API timeouts.\n"
           "However, a smaller value combined with --max-items will result in more\n"
           "underlying API calls.\n\n"
           "Using the same value when combined with --page-id or --max-items is recommended\n"
           "to avoid the possibility of duplicate or missing entries in the result.",
       .defaults = {"25"}}};

  std::vector<Argument> all() const {
    return {attribute, hostname, id,   ip,        ip_begins, protocol,
            username,  vnet,     desc, max_items, page_id,   per_page};
  }
};

vayl_ipc::ListTargetsPayload filters(const TargetListArgs& args,
                                     const command_line::Invocation& given) {
  auto set_of = [&](const auto& parameter) {
    const auto values = given.all(parameter);
    return std::set(values.begin(), values.end());
  };
  vayl_ipc::ListTargetsPayload payload{.hostnames = set_of(args.hostname),
                                       .ip = given.optional(args.ip),
                                       .ip_begins = given.optional(args.ip_begins),
                                       .protocol = set_of(args.protocol),
                                       .username = set_of(args.username),
                                       .ids = set_of(args.id),
                                       .vnets = set_of(args.vnet),
                                       .order_desc = given.has(args.desc)};
  for (const auto& [key, value] : given.all(args.attribute)) payload.attributes[key] = value;
  return payload;
}

Task<CliResult> list_targets(Run* run) {
  const TargetListArgs args;
  api_request::PageQuery query{.per_page = run->given.one(args.per_page),
                               .strategy = api_request::MaxItems{run->given.one(args.max_items)}};
  if (run->options.no_paginate) query.strategy = api_request::NoPaginate{};
  if (auto text = run->given.optional(args.page_id)) {
    auto page = api_request::PageId::decode(*text);
    if (!page) return fails_with(CliError::invalid_page_id());
    query.page_id = *page;
  }
  return run->ask(
      request::ListTargets{{query, filters(args, run->given)}},
      [styled = run->console.ansi.output](const auto& page) { return page_output(page, styled); });
}

}  // namespace

Command target_command() {
  return group("target", "Manage targets",
               {explained(command("list", "List available targets accessible by the current user",
                                  TargetListArgs().all(), list_targets),
                          "List available targets accessible by the current user.\n\n"
                          "Returns up to `--max-items` targets (250 by default). Human-readable "
                          "output displays up to ten tags per target and summarizes the "
                          "remainder.")});
}

}  // namespace vayl_cli
