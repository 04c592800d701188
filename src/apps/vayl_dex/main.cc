// Captures packets and measures the speed of the network. The daemon starts it: captures need its
// rights, speed tests run as "nobody".

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <iostream>

#include "async/runtime.h"
#include "command_line/parse.h"
#include "dex_commands/speed_test_parameters.h"
#include "platform/descriptor.h"
#include "record/describe.h"
#include "vayl_dex/capture.h"
#include "vayl_dex/measurement.h"

namespace {

using namespace command_line;

struct CaptureArguments {
  Parameter<std::uint64_t> packet_size{
      {.long_name = "len", .value_name = "BYTES", .help = "Bytes kept of each packet"}};
  Parameter<std::uint64_t> size_limit{
      {.long_name = "size-limit-mb", .value_name = "MB", .help = "Limit for all files together"}};
  Parameter<std::uint64_t> time_limit{
      {.long_name = "time-limit-min", .value_name = "MIN", .help = "Limit on the duration"}};
  Parameter<std::string> output{
      {.long_name = "output", .value_name = "DIRECTORY", .help = "Where the files go"}};
  Parameter<std::string> names{
      {.long_name = "interface",
       .short_name = 'i',
       .value_name = "NAME",
       .help = "An interface; \"_default\" and \"_tun\" are the default one and the tunnel's",
       .repeats = true}};
  Parameter<std::uint32_t> indexes{{.long_name = "index",
                                    .short_name = 'd',
                                    .value_name = "INDEX",
                                    .help = "An interface by its number",
                                    .repeats = true}};
  Argument all = flag({.long_name = "all", .short_name = 'a', .help = "All interfaces in use"});
  Parameter<std::uint32_t> owner{{.long_name = "owner",
                                  .value_name = "USER",
                                  .help = "Who gets the files, by number",
                                  .defaults = {"0"}}};
  Parameter<std::uint32_t> whole{{.long_name = "whole-packets-sec",
                                  .value_name = "SEC",
                                  .help = "How long that user gets more than headers",
                                  .defaults = {"0"}}};

  CaptureArguments() {
    for (Argument* needed :
         std::initializer_list<Argument*>{&packet_size, &size_limit, &time_limit, &output})
      needed->required = true;
  }
  std::vector<Argument> list() const {
    return {packet_size, size_limit, time_limit, output, names, indexes, all, owner, whole};
  }
};

struct SpeedArguments {
  Parameter<std::string> base_url{{.long_name = "base-url",
                                   .short_name = 'b',
                                   .value_name = "URL",
                                   .help = "The throughput servers",
                                   .required = true}};
  Parameter<std::string> turn_server{{.long_name = "turn-server",
                                      .short_name = 't',
                                      .value_name = "HOST:PORT",
                                      .help = "The server that relays datagrams",
                                      .required = true}};
  Parameter<std::uint64_t> probe_timeout{{.long_name = "latency-probe-timeout-ms",
                                          .value_name = "MS",
                                          .help = "Limit for each small request",
                                          .defaults = {"5000"}}};
  Parameter<std::string> credentials{
      {.long_name = "credentials",
       .short_name = 'c',
       .value_name = "-",
       .help = "user:password for that server, always from the standard input"},
      {{"-", "-"}}};
  Parameter<std::string> credentials_url{{.long_name = "credentials-url",
                                          .short_name = 'u',
                                          .value_name = "URL",
                                          .help = "Where to ask for them instead"}};
  Argument single_connection =
      flag({.long_name = "single-connection", .help = "Load the path with one connection only"});

  std::vector<Argument> list() const {
    return {base_url, turn_server, probe_timeout, credentials, credentials_url, single_connection};
  }
};

int capture(const Invocation& given) {
  const CaptureArguments arguments;
  vayl_dex::CaptureOptions options{.packet_size = given.one(arguments.packet_size),
                                   .size_limit_mb = given.one(arguments.size_limit),
                                   .time_limit_min = given.one(arguments.time_limit),
                                   .directory = given.one(arguments.output),
                                   .owner = given.one(arguments.owner),
                                   .whole_for = std::chrono::seconds(given.one(arguments.whole))};
  for (std::string& name : given.all(arguments.names))
    options.interfaces.emplace_back(dex_commands::InterfaceName{std::move(name)});
  for (std::uint32_t index : given.all(arguments.indexes))
    options.interfaces.emplace_back(dex_commands::InterfaceIndex{index});
  if (given.has(arguments.all)) options.interfaces.emplace_back(dex_commands::AllInterfaces{});

  auto results = vayl_dex::capture_packets(options, STDIN_FILENO);
  const std::string report =
      results ? record::to_json(*results)
              : record::to_json(api_dex::CaptureResult(api_dex::CaptureFailure{results.error()}));
  std::puts(report.c_str());
  const bool captured = results && std::ranges::any_of(*results, [](const auto& result) {
                          return std::holds_alternative<api_dex::CaptureOutput>(result);
                        });
  return captured ? EXIT_SUCCESS : EXIT_FAILURE;
}

int fail(const char* why) {
  std::fprintf(stderr, "vayl-dex: %s\n", why);
  return EXIT_FAILURE;
}

int speed_test(const Invocation& given) {
  const SpeedArguments arguments;
  vayl_dex::SpeedTestOptions options{
      .base_url = given.one(arguments.base_url),
      .turn_server = given.one(arguments.turn_server),
      .latency_probe_timeout = std::chrono::milliseconds(given.one(arguments.probe_timeout)),
      .single_connection = given.has(arguments.single_connection)};
  if (auto url = given.optional(arguments.credentials_url)) {
    options.credentials = *std::move(url);
  } else {
    std::string line;
    std::getline(std::cin, line);
    auto read = dex_commands::SpeedTestTURNCredParam::parse_turn_credentials(line);
    secret::wipe(line);
    if (!read) return fail(std::string(to_text(read.error())).c_str());
    options.credentials = turn::Credentials{read->username, read->credential};
  }
  async::Runtime runtime({.threads = 2});
  const auto output = runtime.block_on(vayl_dex::run_speed_test(
      std::move(options), [](const speed_results::SpeedTestStepReport& report) {
        std::fprintf(stderr, "vayl-dex-progress: %s\n", record::to_json(report).c_str());
      }));
  std::puts(record::to_json(output).c_str());
  return output.status == speed_results::SpeedTestStatus::TestFailure ? EXIT_FAILURE : EXIT_SUCCESS;
}

using Action = int (*)(const Invocation&);

}  // namespace

int main(int count, char** arguments) {
  platform::replace_closed_standard_streams();
  const Command tree{
      .name = "vayl-dex",
      .about = "Captures packets and measures the speed of the network",
      .subcommands = {{.name = "pcap",
                       .about = "Capture packets; the line \"quit\" ends it, and the "
                                "end of the input",
                       .arguments = CaptureArguments().list(),
                       .action = Action(capture)},
                      {.name = "speed-test",
                       .about = "Measure latency, loss, download and upload",
                       .arguments = SpeedArguments().list(),
                       .action = Action(speed_test)}}};
  const std::vector<std::string> words(arguments + std::min(count, 1), arguments + count);
  auto invocation = parse(tree, words);
  if (!invocation) return invocation.error().print(terminal::Console::current_process());
  return std::any_cast<Action>(invocation->command().action)(*invocation);
}
