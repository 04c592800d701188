/*
 * Runs whole command lines against one made-up tree and checks what comes out: values on one side,
 * the printed text and the status on the other. parsed() is for lines that must be in order,
 * said() for lines that must end in a Farewell. Much of the help is spelled out word for word, so
 * a change to the tree or to the layout of the help shows up here too.
 */
#include "command_line/parse.h"

#include <gmock/gmock.h>

namespace command_line {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using Words = std::vector<std::string>;

const Argument verbose =
    flag({.long_name = "verbose", .short_name = 'v', .help = "Say more", .repeats = true});
const Parameter<std::uint16_t> port({.long_name = "port",
                                     .short_name = 'p',
                                     .alias = "socket",
                                     .value_name = "PORT",
                                     .help = "Where",
                                     .long_help = "Where.\n\nExactly.",
                                     .defaults = {"80"}});
const Parameter<std::string> file({.value_name = "FILE", .required = true});
const Parameter<int> speed({.value_name = "SPEED"}, {{"fast", 9, "Hurry"}, {"slow", 1}});
// Being hidden, it is missing from the help expected for send, and the usage there has no
// [OPTIONS].
const Parameter<std::string> tags({.long_name = "tags",
                                   .value_name = "TAG",
                                   .takes = Takes::any_number,
                                   .repeats = true,
                                   .splits_at_commas = true,
                                   .hidden = true});
const Parameter<std::uint32_t> code({.value_name = "CODE"});

// Each subcommand tries another rule: send has a required positional before an optional one,
// unlock wants a subcommand or an argument, and pick wants exactly one of two flags.
const Command program{
    .name = "tool",
    .about = "Does things",
    .arguments = {verbose, port},
    .subcommands = {{.name = "send",
                     .about = "Sends",
                     .long_about = "Sends a file.",
                     .arguments = {file, speed, tags}},
                    {.name = "unlock",
                     .about = "Unlocks",
                     .arguments = {code},
                     .subcommands = {{.name = "show", .about = "Shows"}},
                     .needs = Needs::subcommand_or_argument},
                    {.name = "pick",
                     .arguments = {flag({.long_name = "left"}), flag({.long_name = "right"})},
                     .alternatives = {{"left", "right"}, true},
                     .hidden = true}},
    .version = "1.2",
    .version_details = "Built today",
    .lists_tree = true};

// value() throws if the line was refused, which fails the test. The words may be temporary, since
// the Invocation keeps copies of them.
Invocation parsed(const Words& words) { return parse(program, words).value(); }

// The text that the user reads. The program must end with `status`.
std::string said(const Words& words, int status) {
  auto invocation = parse(program, words);
  // No test expects this text, so a line that is wrongly accepted fails in the comparison, and
  // error() is not called on a value.
  if (invocation) return "accepted";
  std::string output, error;
  // Each stream fills its own string, and the status picks the one to return. ansi keeps its
  // defaults, with which the texts arrive without styles.
  const terminal::Console console{
      .output = [&](std::string_view text) { return output = text, true; },
      .error = [&](std::string_view text) { return error = text, true; }};
  EXPECT_EQ(invocation.error().print(console), status);
  return status == 0 ? output : error;
}

TEST(Parse, AnOptionsValueIsWrittenInManyWays) {
  for (Words words : std::vector<Words>{{"--port", "8"},
                                        {"--port=8"},
                                        {"--socket", "+8"},
                                        {"-p", "8"},
                                        {"-p8"},
                                        {"-p=8"},
                                        {"-vp", "08"}}) {
    // send needs a file, or the line would be refused. The port belongs to the outer command and
    // can still be asked for after send was entered.
    words.insert(words.end(), {"send", "x"});
    EXPECT_EQ(parsed(words).one(port), 8) << words[0];
  }
  EXPECT_EQ(parsed({"send", "x"}).one(port), 80);
  // "-vv" counts twice and the other two once each, which makes 4.
  EXPECT_EQ(parsed({"-vv", "--verbose", "-v", "send", "x"}).count(verbose), 4);
}

TEST(Parse, PositionalsAreTakenInOrderAndAsTheyAre) {
  // An empty word is a positional like any other: it becomes the file, and "fast" moves on to the
  // speed.
  const Invocation both = parsed({"send", "", "fast"});
  EXPECT_EQ(both.command().name, "send");
  EXPECT_EQ(both.one(file), "");
  EXPECT_EQ(both.optional(speed), 9);
  // send has no subcommands, so "help" is a plain file name here.
  EXPECT_EQ(parsed({"send", "help"}).optional(speed), std::nullopt);
  EXPECT_EQ(parsed({"send", "-"}).one(file), "-");
  EXPECT_EQ(parsed({"send", "--", "--help"}).one(file), "--help");
  // The leading zero does not make the number octal.
  EXPECT_EQ(parsed({"unlock", "0123456"}).one(code), 123456);
  EXPECT_EQ(parsed({"unlock", "show"}).command().name, "show");
}

TEST(Parse, ListsGatherWordsPiecesAndRepetitions) {
  // The first option gets "a" and "b" out of "a,b", then "c", and stops at the next option. The
  // second gets nothing, and the last adds "a" and the empty piece after its comma. "x" has to
  // come first, or the list would swallow it.
  EXPECT_THAT(parsed({"send", "x", "--tags", "a,b", "c", "--tags", "--tags=a,"}).all(tags),
              ElementsAre("a", "b", "c", "a", ""));
  EXPECT_THAT(parsed({"send", "x", "--tags"}).all(tags), IsEmpty());
}

TEST(Parse, MisuseIsNamed) {
  // Some rows hang on the order of the steps. "-1" looks like an option, so the port before it has
  // no value; "show" after "1" is no longer tried as a subcommand; 65536 is one more than 16 bits
  // hold.
  for (const auto& [words, complaint] : std::vector<std::pair<Words, std::string>>{
           {{"sen"}, "unknown command 'sen'"},
           {{"help", "send", "x"}, "unknown command 'x'"},
           {{"send"}, "'<FILE>' is required"},
           {{"send", "x", "Fast"},
            "invalid value 'Fast' for '[SPEED]': expected one of fast, slow"},
           {{"send", "x", "fast", "y"}, "unexpected argument 'y'"},
           {{"send", "\xff"}, "invalid value '\ufffd' for '<FILE>': invalid UTF-8"},
           {{"send", "x", "-v"}, "unknown option '-v'"},
           {{"send", "-V"}, "unknown option '-V'"},
           {{"--=1"}, "unknown option '--'"},
           {{"--verbose=1"}, "'--verbose' takes no value"},
           {{"--port"}, "'--port <PORT>' needs a value"},
           {{"--port", "-1"}, "'--port <PORT>' needs a value"},
           {{"-p1", "--socket=2"}, "'--port <PORT>' may be given only once"},
           {{"-p65536"},
            "invalid value '65536' for '--port <PORT>': expected a number from 0 to 65535"},
           {{"unlock", "1", "show"}, "unexpected argument 'show'"},
           {{"pick"}, "'--left' or '--right' is required"},
           {{"pick", "--left", "--right"}, "'--left' and '--right' exclude each other"},
       }) {
    EXPECT_THAT(said(words, 2), StartsWith("error: " + complaint + "\n\nUsage: tool"));
  }
}

TEST(Help, StandsInForAMissingSubcommand) {
  EXPECT_EQ(said({}, 2), R"(Does things

Usage: tool [OPTIONS] <COMMAND>

Commands:
  send    Sends
  unlock  Unlocks

Options:
  -v, --verbose      Say more
  -p, --port <PORT>  Where [default: 80] [alias: --socket]
  -h, --help         Print help; --help says more than -h
  -V, --version      Print the version
)");
  // The text is the same, but asked for it goes to the standard output with status 0, and for want
  // of a subcommand to the standard error with 2.
  EXPECT_EQ(said({"-h"}, 0), said({}, 2));
  EXPECT_THAT(said({"unlock"}, 2),
              HasSubstr("Usage: tool unlock [CODE]\n       tool unlock <COMMAND>\n"));
}

TEST(Help, TheLongFormSaysMore) {
  EXPECT_EQ(said({"send", "--help"}, 0), R"(Sends a file.

Usage: tool send <FILE> [SPEED]

Arguments:
  <FILE>

  [SPEED]
        Possible values:
          fast  Hurry
          slow

Options:
  -h, --help
        Print help; --help says more than -h
)");
  EXPECT_EQ(said({"help", "send"}, 0), said({"send", "--help"}, 0));
  EXPECT_THAT(said({"--help"}, 0), HasSubstr("        Where.\n\n        Exactly.\n"));
  // Taken from the Farewell itself, before print() can strip the styles.
  EXPECT_THAT(parse(program, Words{"--help"}).error().text,
              testing::EndsWith("\x1b[1m\x1b[4mSubcommands:\n\n\x1b[24m\x1b[22m"
                                "\x1b[1msend\x1b[22m:\n  Sends\n\n"
                                "\x1b[1munlock\x1b[22m:\n  \x1b[1mshow\x1b[22m  Shows\n"));
  // The short form leaves out the details that the long one adds.
  EXPECT_EQ(said({"-V"}, 0), "tool 1.2\n");
  EXPECT_EQ(said({"--version"}, 0), "tool 1.2\nBuilt today\n");
}

}  // namespace
}  // namespace command_line
