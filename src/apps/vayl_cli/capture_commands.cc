/*
 * Builds the commands for packet captures, speed tests, qlogs, the log filter and extra logging. A
 * builder pairs words and options with a handler, which receives a Run, reads the given values
 * from it and sends a request through it. An option object serves twice: it declares the option
 * when the command is built, and it is the key to the option's values when the handler runs.
 * Handlers with a fixed request come from shows and orders, while those that depend on options are
 * written out here.
 */
#include "vayl_cli/capture_commands.h"

#include <fmt/format.h>

#include "dex_commands/pcap_options.h"
#include "product/service_addresses.h"
#include "vayl_cli/speed_test_run.h"

namespace vayl_cli {
namespace {

using namespace std::chrono_literals;

// Shared by pcap start and speed-test, which differ only in their help and defaults. The defaults
// are text, in the form that a user would type after -i.
Parameter<std::string> interfaces_option(std::string_view help, std::string_view long_help,
                                         std::vector<std::string> defaults) {
  return Parameter<std::string>({.long_name = "interface",
                                 .short_name = 'i',
                                 .value_name = "INTERFACE",
                                 .help = help,
                                 .long_help = long_help,
                                 .repeats = true,
                                 .defaults = std::move(defaults)});
}

// ---- Packets ----

std::vector<std::string> default_pcap_interfaces() {
  std::vector<std::string> names;
  // An interface that has no form as an argument is left out, since a default must be something
  // that could be typed.
  for (const auto& interface : dex_commands::PcapOptions().interfaces)
    if (auto name = interface.to_arg_value()) names.push_back(*name);
  return names;
}

// Made twice: by pcap_command to declare the options, and by start_capture to look up their
// values. That works because both are built the same way.
struct CaptureArgs {
  // Must stay the first field: the defaults of the options below are computed from it.
  dex_commands::PcapOptions usual;
  // Has no option name, so it takes a bare word, as in `start en0`.
  Parameter<std::string> legacy_interface{
      {.value_name = "INTERFACE",
       .help = "The soon-to-be-deprecated way of specifying the network interface to capture "
               "packets from",
       .hidden = true}};
  Parameter<std::string> interfaces = interfaces_option(
      "Network interfaces to capture packets from. Specify this option multiple times to capture "
      "from multiple interfaces",
      "Network interfaces to capture packets from. Specify this option multiple times to capture "
      "from multiple interfaces.\n\n"
      "Use \"_tun\" as a shortcut for the tunnel interface and \"_default\" for the default "
      "network interface.",
      default_pcap_interfaces());
  Parameter<std::uint64_t> packet_size{{.long_name = "packet-size",
                                        .value_name = "PACKET_SIZE",
                                        .help = "Maximum number of bytes to save for each packet",
                                        .defaults = {std::to_string(usual.packet_size)}}};
  Parameter<std::uint64_t> size_limit_mb{
      {.long_name = "size-limit-mb",
       .value_name = "MB",
       .help = "Limit on the total size of the capture file in MB",
       .long_help = "Limit on the total size of the capture file in MB\n\n"
                    "Note the limit specifies the combined size of capture files from all the "
                    "specified interfaces.",
       .defaults = {std::to_string(usual.size_limit_mb)}}};
  // Dividing one duration by another gives a plain count, so a limit of 10min becomes "10".
  Parameter<std::uint64_t> time_limit_min{{.long_name = "time-limit-min",
                                           .value_name = "MIN",
                                           .help = "Limit on capture duration in minutes",
                                           .defaults = {std::to_string(usual.time_limit / 1min)}}};

  // What is missing from this list is not declared to the command, and start_capture could not
  // look it up.
  std::vector<Argument> all() const {
    return {legacy_interface, interfaces, packet_size, size_limit_mb, time_limit_min};
  }
};

// The returned function keeps its own copy of the verb, as it runs when the answer arrives.
// "Started" and "/tmp/a.pcap" give the text "Started capture to /tmp/a.pcap" and the JSON {"pcap":
// "/tmp/a.pcap"}.
auto capture_file(std::string verb) {
  return [verb](const std::string& path) {
    return CliOutput{verb + " capture to " + path, json::Object{{"pcap", path}}};
  };
}

Task<CliResult> start_capture(Run* run) {
  const CaptureArgs args;
  std::vector<std::string> names = run->given.all(args.interfaces);
  // The old positional word replaces the list and is not added to it: `start en0 -i en1` captures
  // from en0 alone.
  if (auto only = run->given.optional(args.legacy_interface)) {
    run->console.error(
        "Warning: Please use '-i / --interface' to specify the interface(s). The legacy positional "
        "argument will be deprecated in a future release.\n\n");
    names = {*only};
  }

  // The most whole minutes that fit into 64-bit nanoseconds, which is 153722867. One more would
  // overflow as soon as the limit is converted to nanoseconds, so the check stands before the
  // duration is made.
  constexpr std::uint64_t most_minutes = std::chrono::nanoseconds::max() / 1min;
  const std::uint64_t minutes = run->given.one(args.time_limit_min);
  if (minutes > most_minutes) {
    return fails_with(
        CliError::invalid_input(fmt::format("The time limit is at most {} minutes", most_minutes)));
  }

  vayl_ipc::PacketCaptureOrder order{.packet_size = run->given.one(args.packet_size),
                                     .time_limit = std::chrono::minutes(minutes),
                                     .size_limit_mb = run->given.one(args.size_limit_mb)};
  // One entry for each name given, repeated names included.
  for (const auto& name : names) order.interfaces.emplace_back(dex_commands::InterfaceName{name});
  return run->ask(request::StartPacketCapture{order}, capture_file("Started"));
}

// ---- Extra logging ----

Command reconnect_command() {
  // The handler outlives this function, so it captures both arguments by value and later asks with
  // them whether the flags were given.
  const Argument force = flag({.long_name = "force",
                               .help = "Reconnect regardless of whether extra logging is enabled",
                               .hidden = true});
  const Argument keep_state = flag({.long_name = "keep-state",
                                    .help = "Preserve connection state while reconnecting",
                                    .hidden = true});
  auto reconnect = [=](Run* run) {
    // The answer comes when the tunnel is up again.
    run->client.set_timeout(std::max<async::Duration>(run->options.ipctimeout, 30s));
    // The two values are told apart by their order alone: force comes first, then keep_state.
    // Swapped, they would still compile.
    return run->order(
        request::ReconnectExtraLogging{{run->given.has(force), run->given.has(keep_state)}});
  };
  return explained(command("reconnect", "Reconnect the tunnel", {force, keep_state}, reconnect),
                   "Reconnect the tunnel\n\n"
                   "This will disconnect and reconnect the tunnel connection. This command is only "
                   "available while extra logging information is being collected.");
}

}  // namespace

Command pcap_command() {
  // start has a handler of its own because its order is put together from options. The request of
  // stop is always the same, so it needs only a way to show the path in the answer.
  return group("pcap", "Run a packet capture on the device",
               {command("start", "Start packet capture", CaptureArgs().all(), start_capture),
                command("stop", "Stop packet capture",
                        shows(request::StopPacketCapture{}, capture_file("Finished")))});
}

Command speed_test_command() {
  const auto interfaces = interfaces_option(
      "Network interfaces to speed test over. Specify this option multiple times to capture from "
      "multiple interfaces",
      "Network interfaces to speed test over. Specify this option multiple times to capture from "
      "multiple interfaces.\n\n"
      "Use \"_tun\" as a shortcut for the tunnel interface and \"_default\" for the default "
      "network interface.",
      {"_default", "_tun"});
  // Captures the option by value, so the handler looks up the very one that was declared. The
  // names are passed on as they were given, and the run itself is left to run_speed_test.
  return command("speed-test", "Run a speed test on the device", {interfaces},
                 [=](Run* run) { return run_speed_test(run, run->given.all(interfaces)); });
}

Command qlog_command() {
  using enum vayl_ipc::QlogLoggingSetting;
  // Accepted so that old command lines still parse. No handler reads it: enable sends the same
  // request with or without it, and disable and flush do not take it.
  const Argument ignored =
      flag({.long_name = "current-connection-only",
            .help = "Kept for compatibility",
            .long_help = "Kept for compatibility.\n\n"
                         "The previous implementation required the tunnel to be restarted when "
                         "enabling/disabling qlogs: this flag enabled qlogs on the existing "
                         "connection, rather than any new connections.",
            .hidden = true});
  return group("qlog", "Enable qlog logging on the tunnel, if supported by the tunnel protocol",
               {command("enable", "Enable QLOGs", {ignored}, orders(request::SetQlog{Enabled})),
                command("disable", "Disable QLOGs", orders(request::SetQlog{Disabled})),
                command("flush", "Flush always-on QLOGs to disk", orders(request::FlushQlog{}))});
}

Command log_filter_command() {
  constexpr std::string_view about =
      "Modify the dynamic log filter, a list of directives such as \"info,dns_proxy=trace\"";
  // Static, so it is put together once and stays valid for as long as a command may refer to it.
  static const std::string long_about = fmt::format(
      "{}\n\nThe syntax of the filter is defined in the documentation of the daemon's logs: "
      "<https://{}/log-filter#directives>",
      about, product::help_link_host);
  // The request of set is made from the positional word, while that of reset is fixed when the
  // command is built.
  return explained(group("log-filter", about,
                         {command("set", "Set the dynamic log filter", positional("FILTER"),
                                  sends<request::SetDynamicLogFilter>),
                          command("reset", "Reset the dynamic log filter",
                                  orders(request::SetDynamicLogFilter{""}))}),
                   long_about);
}

Command extra_command() {
  // start and stop send a request without any details. What the long texts promise, such as the
  // end after 10 minutes, is not set here, so a change to that behaviour must be carried over into
  // the text by hand.
  return group(
      "extra", "Enable extra logging and system tracing",
      {explained(
           command("start", "Start logging extra information",
                   orders(request::StartExtraLogging{})),
           "Start logging extra information\n\n"
           "This will - Enable pcaps for all interfaces - Enable qlogging (if using MASQUE) - "
           "Enable DNS logs - On Windows, start ETW and WFP traces - Start traceroutes to edge IPs "
           "- Run connectivity checks (if the tunnel is connected)\n\n"
           "Extra logging information will be automatically stopped after 10 minutes.\n\n"
           "On Windows, this can use up to 600 MB of space in the ProgramData\\Quorvane directory, "
           "depending on network usage patterns. Most of this space (500 MB) is taken by TCP/IP "
           "(ETW) traces\n\n"
           "Dynamic logs and ETW/WFP traces require administrator privileges. They will be skipped "
           "if this command is run as a regular user. Other operations do not require privileges."),
       explained(
           command("stop", "Stop logging extra information", orders(request::StopExtraLogging{})),
           "Stop logging extra information\n\n"
           "This will disable everything that was enabled by `vayl-cli debug extra start`."),
       reconnect_command()});
}

}  // namespace vayl_cli
