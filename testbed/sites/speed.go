package sites

import (
	"io"
	"net"
	"net/http"
	"net/netip"
	"strconv"
	"sync"

	"github.com/pion/logging"
	"github.com/pion/turn/v2"

	"testbed/plan"
	"testbed/registry"
)

// Speed is what speed tests talk to: servers that give and take bytes, and a TURN server beside each.
// It is safe for concurrent use.
type Speed struct {
	passwords sync.Map // of the TURN servers, by user name
}

const realm = "quorvane.example"

// Issue gives credentials for the TURN servers, which last as long as the bed.
func (s *Speed) Issue() (username, password string) {
	username, password = registry.NewUUID(), registry.NewUUID()
	s.passwords.Store(username, password)
	return username, password
}

// Listen starts a TURN server at port 3478 of each address.
func (s *Speed) Listen(addresses []netip.Addr) error {
	for _, address := range addresses {
		socket, err := net.ListenPacket("udp", netip.AddrPortFrom(address, 3478).String())
		if err != nil {
			return err
		}
		_, err = turn.NewServer(turn.ServerConfig{
			Realm: realm,
			AuthHandler: func(username, realm string, _ net.Addr) ([]byte, bool) {
				password, known := s.passwords.Load(username)
				if !known {
					return nil, false
				}
				return turn.GenerateAuthKey(username, realm, password.(string)), true
			},
			PacketConnConfigs: []turn.PacketConnConfig{{
				PacketConn:            socket,
				RelayAddressGenerator: &turn.RelayAddressGeneratorStatic{RelayAddress: address.AsSlice(), Address: address.String()},
			}},
			LoggerFactory: logging.NewDefaultLoggerFactory(),
		})
		if err != nil {
			return err
		}
	}
	return nil
}

// ServeHTTP keeps nothing of what comes, and needs no more time than the path does.
func (s *Speed) ServeHTTP(w http.ResponseWriter, r *http.Request) {
	switch size, err := strconv.ParseInt(r.URL.Query().Get("bytes"), 10, 64); {
	case r.Method == http.MethodPost && r.URL.Path == "/upload":
		io.Copy(io.Discard, r.Body)
	case r.Method == http.MethodGet && r.URL.Path == "/download" && err == nil:
		w.Header().Set("Content-Length", strconv.FormatInt(size, 10))
		for piece := make([]byte, 1<<16); size > 0 && err == nil; size -= int64(len(piece)) {
			_, err = w.Write(piece[:min(size, int64(len(piece)))])
		}
	default:
		http.NotFound(w, r)
	}
}

// SpeedPolicy is what an organisation's policy says of the servers. Those that are reached through the
// tunnel have the first address.
func SpeedPolicy() map[string]any {
	servers := func(host plan.Host) map[string]any {
		return map[string]any{"throughput_base_url": "https://" + host.Name, "turn_server_host_with_port": host.Name + ":3478"}
	}
	ips := func(host plan.Host) []any { return []any{map[string]any{"ip": host.Addresses[0]}} }
	inside, outside := plan.SpeedHosts[0], plan.SpeedHosts[1]
	return map[string]any{"speed_test_settings": map[string]any{
		"include_servers": servers(inside), "include_ips": ips(inside),
		"exclude_servers": servers(outside), "exclude_ips": ips(outside)}}
}
