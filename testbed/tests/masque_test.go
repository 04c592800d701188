package tests

import (
	"bufio"
	"context"
	"crypto/tls"
	"crypto/x509"
	"encoding/json"
	"errors"
	"io"
	"net"
	"net/http"
	"net/netip"
	"net/url"
	"reflect"
	"strings"
	"sync/atomic"
	"testing"

	"github.com/quic-go/quic-go"
	"github.com/quic-go/quic-go/http3"
	"github.com/quic-go/quic-go/logging"
	"github.com/quic-go/quic-go/quicvarint"
	"golang.org/x/net/http2"

	"testbed/authority"
)

const accessDomain = "access.quorvane.example"

// Presents the device's key and believes only the pinned one.
func (d *device) edgeTLS() *tls.Config {
	return &tls.Config{
		ServerName: "gatefold.edge.quorvane.example", InsecureSkipVerify: true,
		Certificates: []tls.Certificate{*authority.New("device").ServerWithKey("device", d.key)},
		VerifyConnection: func(state tls.ConnectionState) error {
			if authority.PEM("PUBLIC KEY", state.PeerCertificates[0].RawSubjectPublicKeyInfo) != d.edgeKey() {
				return errors.New("not the pinned key")
			}
			return nil
		},
	}
}

func tunnelHeaders(more ...string) http.Header {
	headers := http.Header{"Pq-Enabled": {"true"}, "Qz-Client-Version": {"m-1.0"}}
	for i := 0; i < len(more); i += 2 {
		headers.Set(more[i], more[i+1])
	}
	return headers
}

type h3Client struct {
	*http3.SingleDestinationRoundTripper
	ctx    context.Context
	edgeID atomic.Value // the connection id that it has chosen
}

func (d *device) dialHTTP3(edge netip.AddrPort) *h3Client {
	ctx, cancel := context.WithTimeout(context.Background(), patience)
	d.Cleanup(cancel)
	c, config := &h3Client{ctx: ctx}, d.edgeTLS()
	config.NextProtos = []string{"h3"}
	connection := must((&quic.Transport{Conn: d.udpSocket()}).Dial(ctx, net.UDPAddrFromAddrPort(edge), config, &quic.Config{
		EnableDatagrams: true, InitialPacketSize: 1350, HandshakeIdleTimeout: patience, MaxIdleTimeout: patience,
		Tracer: func(context.Context, logging.Perspective, quic.ConnectionID) *logging.ConnectionTracer {
			return &logging.ConnectionTracer{ReceivedLongHeaderPacket: func(h *logging.ExtendedHeader, _ logging.ByteCount, _ logging.ECN, _ []logging.Frame) {
				c.edgeID.Store(h.SrcConnectionID.Bytes())
			}}
		},
	}))
	c.SingleDestinationRoundTripper = &http3.SingleDestinationRoundTripper{Connection: connection, EnableDatagrams: true}
	return c
}

func (c *h3Client) connect(request *http.Request) (http3.RequestStream, *http.Response) {
	request.Method = http.MethodConnect
	stream := must(c.OpenRequestStream(c.ctx))
	check(stream.SendRequestHeader(request))
	return stream, must(stream.ReadResponse())
}

func (c *h3Client) openTunnel(headers http.Header) (h3Tunnel, *http.Response) {
	stream, answer := c.connect(&http.Request{Proto: "qz-connect-ip", Header: headers, URL: must(url.Parse("http://" + accessDomain + "/"))})
	return h3Tunnel{stream, c.ctx}, answer
}

type h3Tunnel struct {
	http3.RequestStream
	ctx context.Context
}

func (t h3Tunnel) send(packet []byte) { check(t.SendDatagram(append([]byte{0}, packet...))) }

func (t h3Tunnel) receive() ([]byte, error) {
	datagram, err := t.ReceiveDatagram(t.ctx)
	if err != nil || datagram[0] != 0 {
		return nil, errors.Join(err, errors.New("no datagram with context 0"))
	}
	return datagram[1:], nil
}

func TestEdgeHTTP3CarriesPacketsAndSaysWhereItIs(t *testing.T) {
	b := newBed(t)
	d := b.enrolInOrganization(nil)
	for family, port := range []uint16{443, 8095} {
		c := d.dialHTTP3(d.edge(family, port))
		tunnel, answer := c.openTunnel(tunnelHeaders())
		b.equal([]any{answer.StatusCode, answer.Header.Get("Qz-Vayl-Colo"), answer.Header.Get("Qz-Vayl-Metal")}, []any{200, "TST", "77f1"})
		d.expectEcho(tunnel)
		id := c.edgeID.Load().([]byte)
		b.equal([]byte{byte(len(id)), id[0], id[1] ^ id[9], id[2] ^ id[10], id[3] ^ id[11], id[4] ^ id[12]}, []byte{20, 1, 0, 77, 0, 1})
		seen := b.list("tunnels")[family]
		b.equal([]any{seen["edge"], seen["from_device"], seen["refused"]}, []any{d.edge(family, port).String(), 2.0, 1.0})
	}
}

func TestEdgeHTTP3ExchangesStatistics(t *testing.T) {
	b := newBed(t)
	d := b.enrolInOrganization(nil)
	c := d.dialHTTP3(d.edge(0, 443))
	post := func(body string) *http.Response {
		return must(c.RoundTrip(must(http.NewRequest("POST", "http://"+accessDomain+"/h3-stats", strings.NewReader(body)))))
	}
	const stats = `"stats": {"rtt_us":1, "min_rtt_us":1, "rtt_var_us":1, "packets_sent":1, "packets_recvd":1, "packets_lost":0,
		"packets_retrans":0, "bytes_sent":1, "bytes_recvd":1, "bytes_lost":0, "bytes_retrans":0, "pmtu":null}`
	b.equal(post(`{"schema_version": 0, `+stats+`}`).StatusCode, 422)
	b.equal(post(`{"schema_version": "0", "stats": {}}`).StatusCode, 400)
	var answer object
	check(json.Unmarshal([]byte(text(post(`{"schema_version": "0", `+stats+`}`))), &answer))
	b.equal([]any{at(answer, "interval", "secs"), answer["packets_recvd"].(float64) > 0, answer["bytes_retrans"]}, []any{120.0, true, 0.0})
}

func TestEdgeHTTP3RelaysToTCPTargets(t *testing.T) {
	b := newBed(t)
	d := b.enrolInOrganization(nil)
	c := d.dialHTTP3(d.edge(0, 443))
	connect := func(target string) (http3.RequestStream, *http.Response) {
		return c.connect(&http.Request{URL: &url.URL{Host: target}})
	}
	for target, failure := range map[string]string{"nowhere.example:80": "dns_error", "site.example:81": "connection_refused"} {
		_, answer := connect(target)
		b.equal(answer.Header.Get("Proxy-Status"), "Quorvane-Proxy; error="+failure)
	}
	stream, _ := connect("[2001:db8:110::1]:7")
	io.WriteString(stream, "half closed")
	stream.Close()
	b.equal(string(must(io.ReadAll(stream))), "half closed")

	stream, _ = connect("alias.example:80")
	io.WriteString(stream, "GET / HTTP/1.1\r\nHost: site.example\r\n\r\n")
	b.equal(text(must(http.ReadResponse(bufio.NewReader(stream), nil))), "Hello from site.example. Your way here: proxy.\n")
}

func TestEdgeHTTP3RefusesOtherVirtualNetworksAndEndsWithTheEdge(t *testing.T) {
	b := newBed(t)
	d := b.enrolInOrganization(nil)
	b.do("policy", `{"virtual_networks": {"allowed": ["a"], "default": "a"}}`)
	c := d.dialHTTP3(d.edge(0, 443))
	_, answer := c.openTunnel(tunnelHeaders("Vnet", "b"))
	b.equal([]any{answer.StatusCode, answer.Header.Get("Qz-Vayl-Error")}, []any{403, "vnet-rejected"})
	tunnel, _ := c.openTunnel(tunnelHeaders("Vnet", "a"))
	d.expectEcho(tunnel)

	b.do("edge", "restart")
	_, err := c.Connection.AcceptStream(c.ctx)
	b.fails(err, "the edge has stopped")

	c = d.dialHTTP3(d.edge(0, 443))
	tunnel, answer = c.openTunnel(tunnelHeaders())
	b.equal(answer.Header.Get("Qz-Vayl-Metal"), "77f2")
	b.do("edge", "crash")
	tunnel.SendDatagram(make([]byte, 100))
	_, err = c.Connection.AcceptStream(c.ctx)
	b.fails(err, "stateless reset")
}

type h2Tunnel struct {
	out io.Writer
	in  *bufio.Reader
}

func (t h2Tunnel) send(packet []byte) {
	must(t.out.Write(append(quicvarint.Append([]byte{0}, uint64(len(packet))), packet...)))
}

func (t h2Tunnel) receive() ([]byte, error) {
	if kind, err := t.in.ReadByte(); err != nil || kind != 0 {
		return nil, errors.Join(err, errors.New("no datagram capsule"))
	}
	packet := make([]byte, must(quicvarint.Read(t.in)))
	_, err := io.ReadFull(t.in, packet)
	return packet, err
}

// In TLS 1.3 a client learns of its refusal only when it reads.
func (d *device) dialHTTP2(config *tls.Config) (*tls.Conn, error) {
	connection := tls.Client(must(d.dial("tcp", d.edge(1, 443).String())), config)
	return connection, connection.Handshake()
}

func (d *device) openHTTP2Tunnel() h2Tunnel {
	connection := must(new(http2.Transport).NewClientConn(must(d.dialHTTP2(d.edgeTLS()))))
	body, out := io.Pipe()
	answer := must(connection.RoundTrip(&http.Request{
		Method: http.MethodConnect, URL: &url.URL{Host: accessDomain}, Body: body, ContentLength: -1,
		Header: tunnelHeaders("Qz-Connect-Proto", "qz-connect-ip"),
	}))
	d.equal([]any{answer.StatusCode, answer.Header.Get("Qz-Vayl-Colo")}, []any{200, "TST"})
	return h2Tunnel{out, bufio.NewReader(answer.Body)}
}

func TestEdgeHTTP2CarriesCapsulesAndAnswersWhereTheDeviceSpokeLast(t *testing.T) {
	b := newBed(t)
	d := b.enrolInOrganization(nil)
	first := d.openHTTP2Tunnel()
	second, _ := d.dialHTTP3(d.edge(0, 443)).openTunnel(tunnelHeaders())
	d.expectEcho(second)
	must(first.out.Write([]byte{0x17, 3, 'a', 'b', 'c'})) // a capsule of an unknown type
	d.expectEcho(first)

	b.do("devices", "remove", d.id)
	_, err := first.receive()
	b.fails(err, "EOF")
	b.equal(b.do("tunnels"), "")
}

func TestEdgeHandshakes(t *testing.T) {
	b := newBed(t)
	d := b.enrolInOrganization(nil)
	group := func(config *tls.Config) tls.CurveID {
		state := must(d.dialHTTP2(config)).ConnectionState()
		return tls.CurveID(reflect.ValueOf(state).FieldByName("testingOnlyCurveID").Uint())
	}
	refusal := func(config *tls.Config) error {
		connection, err := d.dialHTTP2(config)
		if err == nil {
			_, err = connection.Read(make([]byte, 1))
		}
		return err
	}
	stranger, classic, chain := *d, d.edgeTLS(), d.edgeTLS()
	stranger.key = authority.NewKey()
	b.fails(refusal(stranger.edgeTLS()), "bad certificate")

	given := b.list("edge", "chain")[0]["pkix_config"]
	chain.InsecureSkipVerify, chain.VerifyConnection, chain.RootCAs = false, nil, x509.NewCertPool()
	chain.RootCAs.AppendCertsFromPEM([]byte(at(given, "ca_bundle").(string)))
	chain.ServerName = at(given, "sni", "tunnel").(string)
	b.equal(refusal(chain), nil)

	classic.CurvePreferences = []tls.CurveID{tls.CurveP256}
	b.equal(group(d.edgeTLS()), tls.CurveID(0x6399))
	b.do("edge", "post-quantum", "off")
	b.equal(group(d.edgeTLS()), tls.CurveP256)
	b.do("edge", "post-quantum", "broken")
	b.fails(refusal(d.edgeTLS()), "internal error")
	b.equal(group(classic), tls.CurveP256)

	b.do("edge", "key", "wrong")
	b.fails(refusal(classic), "not the pinned key")
}
