package bed

import (
	"cmp"
	"encoding/json"
	"errors"
	"flag"
	"fmt"
	"io"
	"slices"
	"strings"
)

// A command's usage begins with its name: the words before the first that is not in lower case.
type command struct {
	usage string
	help  string
	run   func(*Bed, *invocation) error
}

var commands = slices.Concat(serviceCommands, scriptCommands, edgeCommands, networkCommands)

// An invocation is one use of a command.
type invocation struct {
	words  []string // after the name; once parse was called, without the options
	flags  *flag.FlagSet
	output strings.Builder
}

var errUsage = errors.New("usage")

// Usage lists the commands.
func Usage() string {
	var lines strings.Builder
	for _, c := range commands {
		fmt.Fprintf(&lines, "  %s\n        %s\n", c.usage, c.help)
	}
	return lines.String()
}

// Execute runs a command and gives what it prints.
func (b *Bed) Execute(words []string) (string, error) {
	var chosen command
	for _, c := range commands {
		name := c.name()
		if len(name) > len(chosen.name()) && slices.Equal(name, words[:min(len(name), len(words))]) {
			chosen = c
		}
	}
	if chosen.run == nil {
		return "", fmt.Errorf("there is no command %q; see testbed help", strings.Join(words, " "))
	}
	in := &invocation{words: words[len(chosen.name()):], flags: flag.NewFlagSet("", flag.ContinueOnError)}
	in.flags.SetOutput(io.Discard)
	err := chosen.run(b, in)
	if errors.Is(err, errUsage) {
		err = fmt.Errorf("%w: testbed %s", err, chosen.usage)
	}
	return in.output.String(), err
}

func (c command) name() []string {
	words := strings.Fields(c.usage)
	if end := slices.IndexFunc(words, func(w string) bool { return strings.Trim(w, "abcdefghijklmnopqrstuvwxyz-") != "" }); end >= 0 {
		return words[:end]
	}
	return words
}

// Reads the options, wherever they stand, and wants so many other words.
func (in *invocation) parse(least, most int) error {
	var others []string
	for rest := in.words; len(rest) > 0; {
		if !strings.HasPrefix(rest[0], "--") {
			others, rest = append(others, rest[0]), rest[1:]
		} else if err := in.flags.Parse(rest); err != nil {
			return fmt.Errorf("%v; %w", err, errUsage)
		} else {
			rest = in.flags.Args()
		}
	}
	if in.words = others; len(others) < least || len(others) > most {
		return errUsage
	}
	return nil
}

// Gives a word after parse, or "" if there are fewer.
func (in *invocation) word(i int) string {
	if i < len(in.words) {
		return in.words[i]
	}
	return ""
}

// Prints a line: a text as it is, all else as JSON.
func (in *invocation) print(value any) error {
	if text, is := value.(string); is {
		in.output.WriteString(text + "\n")
		return nil
	}
	encoder := json.NewEncoder(&in.output)
	encoder.SetEscapeHTML(false)
	return encoder.Encode(value)
}

func printEach[T any](in *invocation, values []T) (err error) {
	for _, value := range values {
		err = cmp.Or(err, in.print(value))
	}
	return err
}

// For commands without options that take between least and most words.
func with(least, most int, run func(*Bed, *invocation) error) func(*Bed, *invocation) error {
	return func(b *Bed, in *invocation) error {
		if err := in.parse(least, most); err != nil {
			return err
		}
		return run(b, in)
	}
}

// For commands that take one of some words.
func choice(run func(b *Bed, word string), words ...string) func(*Bed, *invocation) error {
	return with(1, 1, func(b *Bed, in *invocation) error {
		if !slices.Contains(words, in.word(0)) {
			return errUsage
		}
		run(b, in.word(0))
		return nil
	})
}
