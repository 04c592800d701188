#include "vayl_cli/options.h"

namespace vayl_cli {
namespace {

using command_line::Argument;
using command_line::flag;

struct Definitions {
  Argument listen = flag({.long_name = "listen",
                          .short_name = 'l',
                          .help = "Listen for status changes and DNS logs (if enabled)"});
  command_line::Parameter<std::uint64_t> timeout{
      {.long_name = "timeout",
       .short_name = 't',
       .value_name = "IPCTIMEOUT",
       .help = "Timeout (in seconds) before IPC channel is considered hung",
       .hidden = true,
       .defaults = {"35"}}};
  // Scripts pass it; nothing depends on it.
  Argument accept_tos =
      flag({.long_name = "accept-tos", .help = "Accept the Terms of Service agreement"});
  Argument verbose = flag({.long_name = "verbose",
                           .short_name = 'v',
                           .help = R"(Enable verbose output. Multiple "v"s adds more verbosity)",
                           .repeats = true});
  Argument json =
      flag({.long_name = "json", .short_name = 'j', .help = "Pretty print output as json"});
  Argument no_paginate = flag({.long_name = "no-paginate", .help = "Disable automatic pagination"});
  Argument no_ansi =
      flag({.long_name = "no-ansi", .help = "Disable ANSI characters in standard outputs"});
};

// More than the clock can count is for ever.
async::Duration seconds(std::uint64_t count) {
  constexpr std::uint64_t most = async::Duration::max() / std::chrono::seconds(1);
  return count > most ? async::Duration::max() : std::chrono::seconds(count);
}

}  // namespace

std::vector<Argument> GlobalOptions::arguments() {
  const Definitions all;
  return {all.listen, all.timeout,     all.accept_tos, all.verbose,
          all.json,   all.no_paginate, all.no_ansi};
}

GlobalOptions GlobalOptions::of(const command_line::Invocation& invocation) {
  const Definitions all;
  return {.listen = invocation.has(all.listen),
          .ipctimeout = seconds(invocation.one(all.timeout)),
          .verbose = invocation.count(all.verbose),
          .json = invocation.has(all.json),
          .no_paginate = invocation.has(all.no_paginate),
          .no_ansi = invocation.has(all.no_ansi)};
}

}  // namespace vayl_cli
