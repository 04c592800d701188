/*
 * Defines the command line and turns what was parsed into plain Options. The same set of
 * definitions serves both steps: command_tree describes the arguments to the parser, and
 * Options::of looks up their values in the invocation that results. An invocation therefore has to
 * come from this tree. The subcommand, if there is one, ends up as the alternative that the
 * command variant holds.
 */
#include "vayl_diag/options.h"

#include <filesystem>

#include "platform/users.h"
#include "product/version.h"

namespace vayl_diag {
namespace {

using command_line::Argument;
using command_line::flag;
template <class T>
using Parameter = command_line::Parameter<T>;

// The desktop of the user who runs the program, or where they are.
std::string default_output_directory() {
  // The real user id decides, not the effective one. A user without an entry or a home gets the
  // current directory.
  const auto user = platform::find_user(::getuid());
  if (!user || user->home.empty()) return "./";
  const std::string desktop = user->home + "/Desktop";
  // With an error code the check does not throw: a desktop that cannot be examined counts as
  // missing.
  std::error_code ignored;
  return std::filesystem::is_directory(desktop, ignored) ? desktop : "./";
}

// Built anew by command_tree and by Options::of, so both see the same names and types. An option
// added here must also be listed in the tree before it can be read from an invocation.
struct Definitions {
  // The default is worked out whenever Definitions is built, so the file system is asked once for
  // the tree and again when the options are read.
  Parameter<std::string> output{{.long_name = "output",
                                 .value_name = "OUTPUT",
                                 .help = "Where to store output diagnostics file",
                                 .defaults = {default_output_directory()}}};
  // The text may be missing, which leaves three cases: no option at all, "--comment" alone with
  // has_comment true and comment not set, and "-c text" with both.
  Parameter<std::string> comment{
      {.long_name = "comment",
       .short_name = 'c',
       .value_name = "COMMENT",
       .help = "Add a note to your logs to help our engineers debug faster by running: vayl-diag "
               "--comment \"your comment here\"",
       .takes = command_line::Takes::at_most_one}};
  Argument enable_all_routes =
      flag({.long_name = "enable-all-routes",
            .help = "Test an IP address for all included or excluded ranges. This option will make "
                    "diagnostics collection take longer, but will include more helpful "
                    "information"});
  // Repeats are counted, not just noticed: "-vv" gives 2.
  Argument verbose = flag({.long_name = "verbose",
                           .short_name = 'v',
                           .help = R"(Enable verbose output. Multiple "v"s add more verbosity)",
                           .repeats = true});
  Argument no_ansi =
      flag({.long_name = "no-ansi", .help = "Disable ANSI characters in standard outputs"});

  // Defaults are given as text, like words on the command line, though the value is a number.
  Parameter<std::uint64_t> packet_size{{.long_name = "packet-size",
                                        .short_name = 'p',
                                        .value_name = "PACKET_SIZE",
                                        .help = "Maximum number of bytes to save for each packet",
                                        .defaults = {"512"}}};
  Parameter<std::uint64_t> size_limit{{.long_name = "size-limit-mb",
                                       .short_name = 's',
                                       .value_name = "MB",
                                       .help = "Limit on the total size of the capture file in MB",
                                       .defaults = {"5"}}};
  Parameter<std::uint64_t> time_limit{{.long_name = "time-limit-seconds",
                                       .short_name = 't',
                                       .value_name = "SEC",
                                       .help = "Limit on capture duration in seconds",
                                       .defaults = {"60"}}};
  Argument accept_current_ssid =
      flag({.long_name = "accept-current-ssid",
            .help = "Automatically use the current SSID for captive portal diagnostics"});
};

// Used for the tree and for the comparison in Options::of, so the two cannot drift apart.
constexpr std::string_view feedback = "feedback", captive_portal = "captive-portal";

}  // namespace

// The capture's limits belong to the captive portal subcommand alone; the general options stand at
// the top. Nothing is required, so the program also runs without a subcommand.
command_line::Command Options::command_tree() {
  const Definitions all;
  return {.name = "vayl-diag",
          .about = "VAYL Diagnostics",
          .arguments = {all.output, all.comment, all.enable_all_routes, all.verbose, all.no_ansi},
          .subcommands = {{.name = feedback, .about = "Submit feedback to our team"},
                          {.name = captive_portal,
                           .about = "Automated captive portal debugging",
                           .arguments = {all.packet_size, all.size_limit, all.time_limit,
                                         all.accept_current_ssid}}},
          .needs = command_line::Needs::nothing,
          .version = product::version};
}

// Output and the three limits can be read as one value without a check because their definitions
// have defaults.
Options Options::of(const command_line::Invocation& invocation) {
  const Definitions all;
  Options options{.output = invocation.one(all.output),
                  .has_comment = invocation.has(all.comment),
                  .comment = invocation.optional(all.comment),
                  .enable_all_routes = invocation.has(all.enable_all_routes),
                  .verbose = invocation.count(all.verbose),
                  .no_ansi = invocation.has(all.no_ansi)};
  if (invocation.command().name == feedback) options.command = Feedback{};
  // Read just in this branch, because no other command declares these arguments. Without a
  // subcommand the variant keeps its monostate.
  if (invocation.command().name == captive_portal) {
    options.command = CaptivePortal{.packet_size = invocation.one(all.packet_size),
                                    .size_limit_mb = invocation.one(all.size_limit),
                                    .time_limit_sec = invocation.one(all.time_limit),
                                    .accept_current_ssid = invocation.has(all.accept_current_ssid)};
  }
  return options;
}

}  // namespace vayl_diag
