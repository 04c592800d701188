package tests

import (
	"bytes"
	"context"
	"crypto/rand"
	"crypto/tls"
	"crypto/x509"
	"encoding/base64"
	"encoding/json"
	"encoding/pem"
	"fmt"
	"io"
	"net"
	"net/http"
	"strings"
	"testing"

	"github.com/gorilla/websocket"
	"github.com/miekg/dns"

	"testbed/authority"
)

const ownRegistration = "/v1/accounts/ACCOUNT/reg/ID?dex_tests_version=1"

func TestAPIEnrolmentLastsThroughRotationAndRestartUntilItIsDeleted(t *testing.T) {
	b := newBed(t)
	d := b.newDevice(consumerAPI).enrol("", nil)
	const path = "/v0/reg/ID?dex_tests_version=1"
	b.equal(at(d.registration, "account", "account_type"), "free")

	status, envelope := b.newDevice(consumerAPI).call("POST", "/v0/reg", masqueKey(d.key))
	b.equal([]any{status, at(envelope, "errors", 0, "code")}, []any{409, 2081.0})
	b.equal(d.status("PATCH", path, object{"type": "macos", "key": d.registration["key"], "key_type": "curve25519", "tunnel_type": "wireguard"}), 400)

	next := masqueKey(authority.NewKey())
	b.equal(at(d.result("PATCH", path, next), "token"), d.registration["token"])
	b.stop()
	b.start()
	fetched := d.result("GET", path, nil)
	b.equal(at(fetched, "key"), next["key"])
	b.equal(at(fetched, "config"), d.registration["config"])

	b.equal(d.status("DELETE", "/v0/reg/ID", nil), 204)
	b.equal(d.status("GET", path, nil), 401)
	b.equal(b.do("devices"), "")
}

func TestAPIRefusesWhatHasNotItsForm(t *testing.T) {
	b := newBed(t)
	d, other := b.enrolInOrganization(nil), b.enrolInOrganization(nil)
	expanded := d.with("Authorization", fmt.Sprintf("Bearer vayl_tok:%s:%s:%s", d.account, d.id[2:], d.registration["token"]))
	atConsumerHost := *d
	atConsumerHost.host = consumerAPI
	for _, c := range []struct {
		device       *device
		method, path string
		body         any
		status       int
	}{
		{d, "GET", ownRegistration, nil, 200},
		{d, "GET", "/v0/reg/ID?dex_tests_version=1", nil, 200},
		{d, "GET", "/v0/reg/ID", nil, 400},
		{d, "GET", "/v0/reg/UUID?dex_tests_version=1", nil, 404},
		{d, "GET", "/v0/reg/" + other.id + "?dex_tests_version=1", nil, 404},
		{d, "GET", "/" + ownRegistration, nil, 404},
		{d, "PUT", ownRegistration, object{}, 404},
		{d, "GET", ownRegistration, object{}, 415},
		{&atConsumerHost, "GET", ownRegistration, nil, 404},
		{d.with("Api-Version", ""), "GET", ownRegistration, nil, 400},
		{d.with("Authorization", ""), "GET", ownRegistration, nil, 401},
		{expanded, "GET", ownRegistration, nil, 401},
		{expanded, "GET", "/v0/accounts/ACCOUNT/certificates", nil, 200},
		{d, "GET", "/v0/accounts/ACCOUNT/certificates", nil, 401},
		{d, "POST", "/v0/accounts/ACCOUNT/reg/UUID/dex_results", []any{}, 200},
		{d, "POST", "/v0/accounts/ACCOUNT/reg/ID/dex_results", []any{}, 404},
		{d, "POST", "/v1/accounts/ACCOUNT/reg/ID/metrics", object{"counters": []any{}, "summaries": []any{}, "gauges": []any{}}, 200},
		{d, "POST", "/v1/accounts/ACCOUNT/reg/ID/metrics", object{"counters": []any{}, "summaries": []any{}}, 400},
		{d, "POST", "/v0/ID/observe_events", []any{object{"version": 0}}, 400},
		{d, "GET", "/v0/client_config", nil, 400},
		{d.with("Authorization", ""), "GET", "/v0/client_config", nil, 200},
		{b.newDevice(organizationAPI).with("Qz-Access-Jwt-Assertion", "a.b.c"), "POST", "/v0/reg", masqueKey(authority.NewKey()), 401},
	} {
		if status := c.device.status(c.method, c.path, c.body); status != c.status {
			t.Errorf("%s %s with %v: got %d, wanted %d", c.method, c.path, c.device.headers, status, c.status)
		}
	}
}

func TestAPIServiceTokenAndHardwareKey(t *testing.T) {
	b := newBed(t)
	organization := b.list("org", "--org", "globex")[0]
	signIn := func(secret any) string {
		access := b.newDevice("https://globex.access.quorvane.example").with("Qz-Access-Client-Id", organization["client_id"].(string))
		return tokenIn(must(b.client().Do(access.with("Qz-Access-Client-Secret", secret.(string)).request("GET", "/vayl", nil))).Header.Get("Location"))
	}
	b.equal(signIn("wrong"), "")
	token := signIn(organization["client_secret"])
	var claims object
	check(json.Unmarshal(must(base64.RawURLEncoding.DecodeString(strings.Split(token, ".")[1])), &claims))
	b.equal(claims["iss"], "https://globex.access.quorvane.example")

	key := authority.NewKey()
	request := authority.PEM("CERTIFICATE REQUEST", must(x509.CreateCertificateRequest(rand.Reader, &x509.CertificateRequest{}, key)))
	d := b.newDevice(organizationAPI).enrol(token, object{"mtls_csr": request})
	b.equal(at(d.registration, "account", "organization"), "globex")
	b.equal(d.status("GET", ownRegistration, nil), 403)

	issued, _ := pem.Decode([]byte(at(d.registration, "mtls", "certificate").(string)))
	d.certificates = []tls.Certificate{{Certificate: [][]byte{issued.Bytes}, PrivateKey: key}}
	b.equal(d.status("GET", ownRegistration, nil), 200)
	b.equal(b.list("requests", "get_registration_config")[1]["certificate"], d.id)
}

func TestAPIPolicyIsMergedAndAnnounced(t *testing.T) {
	b := newBed(t)
	d := b.enrolInOrganization(nil)
	dialer := websocket.Dialer{
		TLSClientConfig: &tls.Config{RootCAs: b.roots},
		NetDialContext:  func(_ context.Context, network, target string) (net.Conn, error) { return b.dial(network, target) },
	}
	listen := func() *websocket.Conn {
		socket, _, err := dialer.Dial("wss://gatefold.api.quorvane.example./notifications/v1/accounts/"+d.account+"/reg/"+d.id,
			http.Header{"Authorization": {d.headers["Authorization"]}})
		check(err)
		return socket
	}
	socket := listen()

	b.do("policy", `{"support_url": "a", "switch_locked": null}`)
	b.do("policy", "--network", "office", `{"support_url": "b"}`)
	policy := at(d.result("GET", ownRegistration, nil), "policy").(object)
	b.equal([]any{policy["support_url"], policy["switch_locked"], policy["organization"]}, []any{"a", nil, "acme"})
	b.equal(at(d.result("GET", ownRegistration+"&network=office", nil), "policy", "support_url"), "b")
	_, err := b.try("org", `{"postures": {}}`)
	b.fails(err, "exit status 1")

	var pushed, again object
	check(socket.ReadJSON(&pushed))
	b.equal(at(pushed, "data", "action"), "update-config")
	b.do("listeners", "hang-up")
	socket = listen()
	check(socket.ReadJSON(&again))
	b.equal(again["id"], pushed["id"])
	check(socket.WriteJSON(object{"action": "checkpoint", "params": []any{pushed["id"]}}))
	b.waitUntil("the checkpoint", func() bool { return b.list("notifications")[0]["acknowledged"] == true })
}

func TestAPITargetsComeInPagesAndHostnamesAreKept(t *testing.T) {
	b := newBed(t)
	d := b.enrolInOrganization(nil)
	b.do("org", `{"targets": [{"hostname": "a"}, {"hostname": "b"}, {"hostname": "c"}, {"hostname": "d"}]}`)
	const targets = "/infrastructure/v1/accounts/ACCOUNT/devices/UUID/targets?per_page=2&hostname=a,c,d"
	filter := object{"vnets": []any{}, "attributes": []any{}}
	_, first := d.call("POST", targets, filter)
	_, last := d.call("POST", targets+"&cursor="+at(first, "result_info", "cursor").(string), filter)
	b.equal([]any{at(first, "result", 1, "hostname"), last["result"], at(last, "result_info", "cursor")},
		[]any{"c", []any{object{"hostname": "d"}}, nil})

	const names = "/v1/accounts/ACCOUNT/registrations/UUID/hostnames"
	one := at(d.result("POST", names, object{"hostname": "one", "canonical": true}), "id").(string)
	two := at(d.result("POST", names, object{"hostname": "two"}), "id").(string)
	b.equal(d.status("PATCH", names+"/"+two, object{"hostname": "one"}), 409)
	d.result("PATCH", names+"/"+two, object{"canonical": true})
	b.equal(at(d.result("DELETE", names+"/"+one, nil), "canonical"), false)
	b.equal(d.result("GET", names, nil), []any{object{"id": two, "hostname": "two", "canonical": true}})
}

func TestAPIScriptsAnswerInTheirOrder(t *testing.T) {
	b := newBed(t)
	d := b.enrolInOrganization(nil)
	const kind = "get_registration_config"
	b.do("script", kind, "429", "--header", "Retry-After: 7", "--times", "2")
	b.do("script", "/v1/accounts", "401", "--code", "2016")
	b.do("script", kind, "--result", "[]")
	b.do("script", kind, "--cut")
	get := func() *http.Response { return must(b.client().Do(d.request("GET", ownRegistration, nil))) }

	b.equal([]any{get().Header.Get("Retry-After"), get().StatusCode}, []any{"7", 429})
	_, envelope := d.call("GET", ownRegistration, nil)
	b.equal(at(envelope, "errors", 0, "code"), 2016.0)
	b.equal(d.result("GET", ownRegistration, nil), []any{})
	_, err := io.ReadAll(get().Body)
	b.equal(err, io.ErrUnexpectedEOF)
	b.equal(at(d.result("GET", ownRegistration, nil), "id"), d.id)

	b.do("script", kind, "--delay", "1h")
	impatient, leave := context.WithCancel(context.Background())
	go b.client().Do(d.request("GET", ownRegistration, nil).WithContext(impatient))
	b.waitUntil("the slow request", func() bool { return len(b.list("requests", kind)) == 7 })
	leave()

	b.do("certificates", "untrusted")
	_, err = b.client().Do(d.request("GET", ownRegistration, nil))
	b.fails(err, "unknown authority")
}

func TestAPIAccessTokenOpensTheResolverUntilItIsRevoked(t *testing.T) {
	b := newBed(t)
	d := b.enrolInOrganization(nil)
	token := at(d.result("GET", "/v0/accounts/ACCOUNT/reg/ID/auth", nil), "token").(string)
	ask := func(token string) *http.Response {
		query := must(new(dns.Msg).SetQuestion("site.example.", dns.TypeA).Pack())
		host := at(d.registration, "policy", "gateway_id").(string) + ".gateway.quorvane.example"
		request := must(http.NewRequest("POST", "https://"+host+"/dns-query", bytes.NewReader(query)))
		request.Header = http.Header{"Content-Type": {"application/dns-message"}, "Qz-Authorization": {token}}
		return must(b.client().Do(request))
	}
	var answer dns.Msg
	check(answer.Unpack([]byte(text(ask(token)))))
	b.equal(dns.Field(answer.Answer[0], 1), "203.0.113.10")
	b.equal(ask(tokenIn(b.do("token"))).StatusCode, 403)
	b.do("revoke")
	b.equal(ask(token).StatusCode, 403)
}
