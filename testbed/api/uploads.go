package api

import (
	"encoding/json"
	"fmt"
	"maps"
	"net/http"
	"net/netip"
	"regexp"
	"slices"
	"strconv"
	"strings"
	"time"
)

// A form says what is wrong with a JSON value, or nothing.
type form func(value any) error

// What a device reports of itself stays in the journal and is answered with null, if it has the form.
func reports(wanted form) func(*call) (any, error) {
	return func(c *call) (any, error) {
		var body any
		if err := json.Unmarshal(c.body, &body); err != nil {
			return nil, refuse(http.StatusBadRequest, "%v", err)
		}
		if err := wanted(body); err != nil {
			return nil, refuse(http.StatusBadRequest, "the body is not as it should be: %v", err)
		}
		return nil, nil
	}
}

// An object with these members and no others. A name that ends with "?" may be missing.
func members(forms map[string]form) form {
	return func(value any) error {
		given, is := value.(object)
		if !is {
			return fmt.Errorf("%v is no object", value)
		}
		rest := maps.Clone(given)
		for _, name := range slices.Sorted(maps.Keys(forms)) {
			plain := strings.TrimSuffix(name, "?")
			member, has := given[plain]
			if !has && plain == name {
				return fmt.Errorf("%q is missing", name)
			}
			if err := forms[name](member); has && err != nil {
				return fmt.Errorf("%s: %w", plain, err)
			}
			delete(rest, plain)
		}
		if len(rest) > 0 {
			return fmt.Errorf("unknown members: %v", rest)
		}
		return nil
	}
}

func joined(forms ...map[string]form) map[string]form {
	all := map[string]form{}
	for _, some := range forms {
		maps.Copy(all, some)
	}
	return all
}

func each(wanted form) form {
	return func(value any) error {
		list, is := value.([]any)
		if !is {
			return fmt.Errorf("%v is no array", value)
		}
		for _, element := range list {
			if err := wanted(element); err != nil {
				return err
			}
		}
		return nil
	}
}

func orNull(wanted form) form {
	return func(value any) error {
		if value == nil {
			return nil
		}
		return wanted(value)
	}
}

func textWhere(what string, fits func(string) bool) form {
	return func(value any) error {
		if text, is := value.(string); !is || !fits(text) {
			return fmt.Errorf("%v is no %s", value, what)
		}
		return nil
	}
}

func oneOf(words ...string) form {
	return textWhere(strings.Join(words, "|"), func(text string) bool { return slices.Contains(words, text) })
}

func matching(pattern string) form {
	return textWhere(pattern, regexp.MustCompile(pattern).MatchString)
}

func numberWhere(what string, fits func(float64) bool) form {
	return func(value any) error {
		if number, is := value.(float64); !is || !fits(number) {
			return fmt.Errorf("%v is no %s", value, what)
		}
		return nil
	}
}

var (
	text   = textWhere("text", func(string) bool { return true })
	number = numberWhere("number", func(float64) bool { return true })
	whole  = numberWhere("whole number", func(n float64) bool { return n == float64(int64(n)) })
	count  = numberWhere("count", func(n float64) bool { return n >= 0 && n == float64(uint64(n)) })
	share  = numberWhere("share from 0 to 1", func(n float64) bool { return n >= 0 && n <= 1 })
	moment = textWhere("time", func(text string) bool { _, err := time.Parse(time.RFC3339Nano, text); return err == nil })
)

func flag(value any) error {
	if _, is := value.(bool); !is {
		return fmt.Errorf("%v is neither true nor false", value)
	}
	return nil
}

func labels(value any) error {
	given, is := value.(object)
	if !is {
		return fmt.Errorf("%v are no labels", value)
	}
	for _, label := range given {
		if err := text(label); err != nil {
			return err
		}
	}
	return nil
}

// ---- The four ----

// In the Sentry event format, as far as our devices fill it in.
var crashReport = members(map[string]form{
	"event": func(value any) error {
		event, _ := value.(object)
		if err := matching("^[0-9a-f]{32}$")(event["event_id"]); err != nil {
			return fmt.Errorf("event_id: %w", err)
		}
		return text(event["level"])
	},
	"platform":         oneOf("macos"),
	"panic_message":    orNull(text),
	"os_version":       orNull(text),
	"os_version_extra": orNull(text),
	"source":           oneOf("daemon", "gui", "updater", "packet_tunnel"),
})

// At most 25 statistics.
func aggregateStats(value any) error {
	entry := func(values map[string]form) form {
		return each(members(joined(map[string]form{"name": text, "labels": labels}, values)))
	}
	err := members(map[string]form{
		"counters":  entry(map[string]form{"count": count}),
		"summaries": entry(map[string]form{"sum": orNull(number), "count": count}),
		"gauges":    entry(map[string]form{"value": orNull(number)}),
	})(value)
	if err != nil {
		return err
	}
	entries := 0
	for _, list := range value.(object) {
		entries += len(list.([]any))
	}
	if entries > 25 {
		return fmt.Errorf("%d entries", entries)
	}
	return nil
}

// Each record has members of its own beside those of all.
var structuredLogs = each(func(value any) error {
	record, is := value.(object)
	if !is {
		return fmt.Errorf("%v is no record", value)
	}
	for name, wanted := range map[string]form{
		"version": number, "client_sample_rate": number, "app_version": text, "os": oneOf("macOS"),
		"os_version": text, "timestamp": count, "session_id": text,
	} {
		if err := wanted(record[name]); err != nil {
			return fmt.Errorf("%s: %w", name, err)
		}
	}
	return nil
})

var deviceState = members(map[string]form{
	"timestamp": moment, "account_id": matching("^[0-9a-f]{32}$"), "status": text,
	"mode":      oneOf("doh", "dot", "vayl", "vayl+doh", "vayl+dot", "proxy", "posture_only", "tunnel_only"),
	"always_on": flag, "reg_id": matching("^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$"),
	"doh_subdomain": text, "switch_locked": flag, "client_version": text, "client_platform": oneOf("macos"),
	"vayl_metal": text, "vayl_colo": text, "handshake_latency_ms": orNull(whole), "estimated_loss": orNull(number),
	"tunnel_type": oneOf("wireguard", "masque", "http2", "none"),

	"battery_pct?": share, "battery_cycles?": count, "battery_charging?": flag,

	"interfaces?": each(members(map[string]form{
		"name": text, "connection_type?": oneOf("ethernet", "wifi", "cellular"), "network_ssid?": text,
		"wifi_strength_dbm?": whole, "network_sent_bps": count, "network_rcvd_bps": count,
		"device_ipv4?": address, "device_ipv6?": address, "gateway_ipv4?": address, "gateway_ipv6?": address,
		"isp_ipv4?": address, "isp_ipv6?": address,
	})),
	"firewalls": members(map[string]form{"system?": flag, "application?": flag}),

	"cpu_pct": share, "cpu_pct_by_app": each(members(map[string]form{"name": text, "cpu_pct": share})),
	"ram_used_pct": share, "ram_used_pct_by_app": each(members(map[string]form{"name": text, "ram_used_pct": share})),
	"ram_available_kb": count, "disk_usage_pct": share, "disk_read_bps": count, "disk_write_bps": count,
	"experimental_extra?": members(map[string]form{
		"lock_state?": oneOf("locked", "unlocked"), "wake_state?": oneOf("awake", "asleep"), "idle_seconds?": count}),
	"profile_id?": text,

	"tunnel_stats_window_ms?": count,
	"tunnelStatsUpstream?":    tunnelStatistics, "tunnel_stats_upstream_diff?": tunnelDifference,
	"tunnelStatsDownstream?": tunnelStatistics, "tunnel_stats_downstream_diff?": tunnelDifference,

	"global_acceleration?": members(map[string]form{
		"tunnel_endpoint_in_use": oneOf("global_acceleration", "anycast"),
		"api_endpoint_in_use":    oneOf("global_acceleration", "anycast"),
		"user_override":          oneOf("global_acceleration", "anycast", "auto"),
	}),
})

var traffic = map[string]form{
	"packets_sent": count, "packets_recvd": count, "packets_lost": count, "packets_retrans": count,
	"bytes_sent": count, "bytes_recvd": count, "bytes_lost": count, "bytes_retrans": count,
}

var (
	tunnelDifference = members(traffic)
	tunnelStatistics = members(joined(traffic, map[string]form{"rtt_us": whole, "min_rtt_us": whole, "rtt_var_us": whole}))
)

var address = members(map[string]form{
	"address":  textWhere("address", func(text string) bool { _, err := netip.ParseAddr(text); return err == nil }),
	"netmask?": textWhere("prefix", func(text string) bool { n, err := strconv.Atoi(text); return err == nil && n >= 0 && n <= 128 }),
})
