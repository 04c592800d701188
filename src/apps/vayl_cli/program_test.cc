// The tree of commands as a whole, and the shells that complete it.

#include <cstdio>
#include <fstream>

#include "platform/paths.h"
#include "vayl_cli/commands.h"
#include "vayl_cli/test_daemon.h"

namespace vayl_cli {
namespace {

using testing::HasSubstr;
using testing::StartsWith;
using Words = std::vector<std::string>;

void check(const Command& tree, const Command& command, Words path, Words& hidden_ones) {
  SCOPED_TRACE(testing::PrintToString(path));
  if (command.hidden) hidden_ones.emplace_back(command.name);
  const bool runs = command.subcommands.empty() || command.needs != command_line::Needs::subcommand;
  EXPECT_EQ(std::any_cast<Action>(&command.action) != nullptr, runs);
  EXPECT_NE(command.about, "");

  path.emplace_back("-h");
  const auto help = command_line::parse(tree, path);
  ASSERT_FALSE(help);
  EXPECT_EQ(help.error().status, 0);
  EXPECT_THAT(help.error().text, StartsWith(std::string(command.about) + "\n"));
  for (const Command& inner : command.subcommands) {
    EXPECT_EQ(help.error().text.contains("  " + terminal::bold(inner.name)), !inner.hidden);
    path.back() = inner.name;
    check(tree, inner, path, hidden_ones);
  }
}

TEST(Tree, EveryCommandHasItsHelpAndSomethingToDo) {
  const Command tree = command_tree();
  Words hidden_ones;
  check(tree, tree, {}, hidden_ones);
  EXPECT_EQ(hidden_ones, (Words{"panic", "task-dump", "log-filter", "upload-stats",
                                "in-flight-requests", "print-db", "power-state", "generate",
                                "delete-all", "token", "mtu", "pmtud", "doh-mss-clamp"}));
}

// Runs the script in the shell, and returns what that prints.
std::string in_shell(const std::string& shell, const std::string& script) {
  const std::string file = platform::resolve("/script");
  std::ofstream(file) << script;
  std::FILE* pipe =
      popen(("HOME=" + platform::root() + " " + shell + " " + file + " 2>&1").c_str(), "r");
  std::string output;
  for (int c; (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
  EXPECT_EQ(pclose(pipe), 0) << output;
  return output;
}

ASYNC_TEST(Completions, BashOffersWhatMayFollow) {
  TestDaemon daemon;
  const std::string script = (co_await daemon.run("generate-completions bash")).output + R"sh(
      offer() {
        COMP_WORDS=(vayl-cli "$@") COMP_CWORD=$#
        $(complete -p vayl-cli | cut -d' ' -f3)
        echo "${COMPREPLY[*]}"
      }
      offer d; offer -t 5 tunnel m; offer mode vayl; offer tunnel mtu r; offer target list --p)sh";
  EXPECT_EQ(in_shell("bash", script),
            "debug disconnect dns\nmasque-options\nvayl vayl+doh vayl+dot\nreset\n"
            "--protocol --page-id --per-page\n");
}

ASYNC_TEST(Completions, FishOffersWhatMayFollow) {
  TestDaemon daemon;
  const std::string script = (co_await daemon.run("generate-completions fish")).output + R"(
      complete -C 'vayl-cli --json tunnel doh-mss-clamp di'
      complete -C 'vayl-cli --js')";
  EXPECT_EQ(in_shell("fish --no-config", script),
            "disable\tDon't clamp the TCP MSS option on DoH handshake packets\n"
            "--json\tPretty print output as json\n");
}

// zsh completes only in its line editor, which gets a terminal here.
ASYNC_TEST(Completions, ZshOffersWhatMayFollow) {
  TestDaemon daemon;
  std::ofstream(platform::resolve("/_vayl-cli"))
      << (co_await daemon.run("generate-completions zsh")).output;
  EXPECT_THAT(in_shell("zsh -f", R"(
      zmodload zsh/zpty
      zpty editor zsh -f -i
      zpty -w editor 'fpath+=~; autoload compinit; compinit -u -D'
      zpty -w editor 'vayl-cli() { print -r -- ran:${(j:,:)@}:end }'
      zpty -w editor $'vayl-cli --js\ttun\tproto\tse\tW\t'
      zpty -r editor seen '*ran:[^$]*:end*'
      print -r -- $seen)"),
              HasSubstr("ran:--json,tunnel,protocol,set,WireGuard:end"));
}

}  // namespace
}  // namespace vayl_cli
