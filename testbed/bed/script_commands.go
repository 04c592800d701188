package bed

import (
	"encoding/json"
	"net/http"
	"slices"
	"strconv"
	"strings"

	"testbed/api"
	"testbed/journal"
)

var scriptCommands = []command{
	{"requests [KIND|/PATH]", "list the HTTP requests that came to any host", with(0, 1, (*Bed).requests)},
	{"requests clear", "forget them, and the DNS queries", with(0, 0, func(b *Bed, _ *invocation) error {
		b.journal.Requests.Clear()
		b.queries.Clear()
		return nil
	})},
	{"script KIND|/PATH [STATUS] [--times N] [--code N] [--result JSON] [--body TEXT] [--header 'NAME: VALUE'] [--delay DURATION] [--pause DURATION] [--cut]",
		"answer the next such request otherwise; --times 0: all; --pause: between the head and the body", (*Bed).script},
	{"script clear", "forget all scripts", with(0, 0, func(b *Bed, _ *invocation) error {
		b.journal.ClearScripts()
		return nil
	})},
}

func (b *Bed) requests(in *invocation) error {
	return printEach(in, slices.DeleteFunc(b.journal.Requests.All(), func(r journal.Request) bool {
		return len(in.words) > 0 && !r.Matches(in.word(0))
	}))
}

func (b *Bed) script(in *invocation) (err error) {
	script := journal.Script{Headers: http.Header{}}
	in.flags.IntVar(&script.Times, "times", 1, "")
	in.flags.DurationVar(&script.Delay, "delay", 0, "")
	in.flags.DurationVar(&script.Pause, "pause", 0, "")
	in.flags.BoolVar(&script.Cut, "cut", false, "")
	in.flags.StringVar(&script.Body, "body", "", "")
	in.flags.Func("result", "", func(result string) error {
		script.Body = `{"success":true,"errors":[],"messages":[],"result":` + result + "}"
		return nil
	})
	in.flags.Func("code", "", func(text string) error {
		code, err := strconv.Atoi(text)
		body, _ := json.Marshal(api.ErrorBody(code, "scripted error"))
		script.Body = string(body)
		return err
	})
	in.flags.Func("header", "", func(line string) error {
		name, value, _ := strings.Cut(line, ":")
		script.Headers.Add(name, strings.TrimSpace(value))
		return nil
	})
	if err := in.parse(1, 2); err != nil {
		return err
	}
	script.Match = in.word(0)
	if len(in.words) == 2 {
		if script.Status, err = strconv.Atoi(in.word(1)); err != nil || script.Status < 200 || script.Status > 999 {
			return errUsage
		}
	} else if script.Body != "" {
		script.Status = http.StatusOK
	}
	b.journal.AddScript(script)
	return nil
}
