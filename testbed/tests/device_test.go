package tests

import (
	"bytes"
	"crypto/ecdsa"
	"crypto/tls"
	"crypto/x509"
	"encoding/base64"
	"encoding/json"
	"maps"
	"net/http"
	"net/netip"
	"net/url"
	"strings"

	"testbed/authority"
)

const (
	consumerAPI     = "https://api.quorvane.example."
	organizationAPI = "https://gatefold.api.quorvane.example."
)

// A device is a client of the API.
type device struct {
	*bed
	host         string
	headers      map[string]string // an empty one is not sent
	certificates []tls.Certificate

	// Once it is enrolled.
	key          *ecdsa.PrivateKey
	registration object
	id, account  string
}

func (b *bed) newDevice(host string) *device {
	return &device{bed: b, host: host, headers: map[string]string{
		"User-Agent": "Vayl for macOS", "Api-Version": "2026-11-05", "Qz-Client-Version": "m-1.0",
	}}
}

// A copy that sends another header.
func (d *device) with(name, value string) *device {
	changed := *d
	changed.headers = maps.Clone(d.headers)
	changed.headers[name] = value
	return &changed
}

// In the path ACCOUNT, UUID and ID stand for the device's.
func (d *device) request(method, path string, body any) *http.Request {
	path = strings.NewReplacer("ACCOUNT", d.account, "UUID", strings.TrimPrefix(d.id, "t."), "ID", d.id).Replace(path)
	request := must(http.NewRequest(method, d.host+path, nil))
	if body != nil {
		request = must(http.NewRequest(method, d.host+path, bytes.NewReader(must(json.Marshal(body)))))
		request.Header.Set("Content-Type", "application/json")
	}
	for name, value := range d.headers {
		if value != "" {
			request.Header.Set(name, value)
		}
	}
	return request
}

func (d *device) call(method, path string, body any) (status int, envelope object) {
	answer := must(d.client(d.certificates...).Do(d.request(method, path, body)))
	json.Unmarshal([]byte(text(answer)), &envelope)
	return answer.StatusCode, envelope
}

func (d *device) status(method, path string, body any) int {
	status, _ := d.call(method, path, body)
	return status
}

func (d *device) result(method, path string, body any) any {
	d.Helper()
	status, envelope := d.call(method, path, body)
	if status != http.StatusOK {
		d.Fatal(method, path, status, envelope)
	}
	return envelope["result"]
}

func masqueKey(key *ecdsa.PrivateKey) object {
	public := base64.StdEncoding.EncodeToString(must(x509.MarshalPKIXPublicKey(key.Public())))
	return object{"type": "macos", "tos": "2026-01-01T00:00:00Z", "key": public, "key_type": "secp256r1", "tunnel_type": "masque"}
}

// Enrols with the sign-in token, if any, and a MASQUE key unless the members say otherwise.
func (d *device) enrol(token string, members object) *device {
	d.key = authority.NewKey()
	body := masqueKey(d.key)
	maps.Copy(body, members)
	d.registration = d.with("Qz-Access-Jwt-Assertion", token).result("POST", "/v0/reg", body).(object)
	d.id, d.account = d.registration["id"].(string), strings.ReplaceAll(at(d.registration, "account", "id").(string), "-", "")
	d.headers["Authorization"] = "Bearer " + d.registration["token"].(string)
	return d
}

func (b *bed) enrolInOrganization(members object) *device {
	return b.newDevice(organizationAPI).enrol(tokenIn(b.do("token")), members)
}

func tokenIn(callback string) string { return must(url.Parse(callback)).Query().Get("token") }

func (d *device) edgeKey() string {
	return at(d.registration, "config", "peers", 0, "public_key").(string)
}

// Family 0 is IPv4.
func (d *device) address(family int) netip.Addr {
	return netip.MustParseAddr(at(d.registration, "config", "interface", "addresses", []string{"v4", "v6"}[family]).(string))
}

func (d *device) edge(family int, port uint16) netip.AddrPort {
	given := at(d.registration, "config", "peers", 0, "endpoint", []string{"v4", "v6"}[family]).(string)
	return netip.AddrPortFrom(netip.MustParseAddrPort(given).Addr(), port)
}
