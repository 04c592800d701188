// These tests start the built program and are its client, in Go. The names of the tests begin with
// their subject, by which CTest runs them.
//
//go:debug default=go1.23
package tests

import (
	"bufio"
	"context"
	"crypto/tls"
	"crypto/x509"
	"encoding/json"
	"flag"
	"io"
	"net"
	"net/http"
	"net/netip"
	"os"
	"os/exec"
	"path/filepath"
	"reflect"
	"strings"
	"testing"
	"time"

	"testbed/netns"
	"testbed/plan"
)

var program = flag.String("testbed", "", "the program to test")

// Only a test that fails takes it.
const patience = 60 * time.Second

type object = map[string]any

type bed struct {
	*testing.T
	root  string
	mac   netns.Namespace
	roots *x509.CertPool
	stop  func()
}

func newBed(t *testing.T) *bed {
	if _, err := netns.New(); err != nil {
		t.Skip("a test bed needs root's rights: ", err)
	}
	t.Parallel()
	b := &bed{T: t, root: t.TempDir()}
	b.start()
	t.Cleanup(func() { b.stop() })
	return b
}

func (b *bed) start() {
	server := exec.Command(*program, "--root", b.root, "serve")
	server.Stderr = os.Stderr
	lifeline, output := must(server.StdinPipe()), must(server.StdoutPipe())
	check(server.Start())
	b.stop = func() {
		lifeline.Close()
		b.equal(server.Wait(), nil)
	}
	must(bufio.NewReader(output).ReadString('\n'))
	b.mac = must(netns.Open(b.do("namespace", "mac")))
	b.roots = x509.NewCertPool()
	b.roots.AppendCertsFromPEM(must(os.ReadFile(filepath.Join(b.root, "Applications/Quorvane Vayl.app/Contents/Resources/roots.pem"))))
}

// Runs a command that must succeed.
func (b *bed) do(words ...string) string {
	b.Helper()
	output, err := b.try(words...)
	if err != nil {
		b.Fatal(words, err, output)
	}
	return output
}

func (b *bed) try(words ...string) (string, error) {
	output, err := exec.Command(*program, append([]string{"--root", b.root}, words...)...).CombinedOutput()
	return strings.TrimSpace(string(output)), err
}

// Runs a command that lists objects.
func (b *bed) list(words ...string) (lines []object) {
	b.Helper()
	for input := json.NewDecoder(strings.NewReader(b.do(words...))); input.More(); {
		var line object
		check(input.Decode(&line))
		lines = append(lines, line)
	}
	return lines
}

// Connects from the Mac; a name leads to its first address.
func (b *bed) dial(network, target string) (connection net.Conn, err error) {
	name, port, _ := net.SplitHostPort(target)
	if host, known := plan.Find(name); known {
		target = net.JoinHostPort(host.Addresses[0].String(), port)
	}
	err = b.mac.Do(func() (err error) {
		connection, err = net.DialTimeout(network, target, patience)
		return err
	})
	if err == nil {
		connection.SetDeadline(time.Now().Add(patience))
		b.Cleanup(func() { connection.Close() })
	}
	return connection, err
}

func (b *bed) udpSocket() (socket *net.UDPConn) {
	check(b.mac.Do(func() (err error) {
		socket, err = net.ListenUDP("udp", nil)
		return err
	}))
	b.Cleanup(func() { socket.Close() })
	return socket
}

// Follows no redirect and keeps no connection.
func (b *bed) client(own ...tls.Certificate) *http.Client {
	return &http.Client{
		CheckRedirect: func(*http.Request, []*http.Request) error { return http.ErrUseLastResponse },
		Transport: &http.Transport{
			DialContext:       func(_ context.Context, network, target string) (net.Conn, error) { return b.dial(network, target) },
			TLSClientConfig:   &tls.Config{RootCAs: b.roots, Certificates: own},
			DisableKeepAlives: true,
		},
	}
}

func (b *bed) equal(got, wanted any) {
	b.Helper()
	if !reflect.DeepEqual(got, wanted) {
		b.Errorf("got %#v, wanted %#v", got, wanted)
	}
}

func (b *bed) fails(err error, saying string) {
	b.Helper()
	if err == nil || !strings.Contains(err.Error(), saying) {
		b.Errorf("got the error %v, wanted one that says %q", err, saying)
	}
}

func (b *bed) waitUntil(what string, holds func() bool) {
	b.Helper()
	for end := time.Now().Add(patience); !holds(); time.Sleep(10 * time.Millisecond) {
		if time.Now().After(end) {
			b.Fatal("waited in vain for ", what)
		}
	}
}

// The member of nested objects and lists at a path of keys and indexes.
func at(value any, path ...any) any {
	for _, step := range path {
		if index, is := step.(int); is {
			value = value.([]any)[index]
		} else {
			value = value.(object)[step.(string)]
		}
	}
	return value
}

func text(answer *http.Response) string {
	defer answer.Body.Close()
	return string(must(io.ReadAll(answer.Body)))
}

func addressOf(name string, family int) netip.Addr {
	host, _ := plan.Find(name)
	return host.Addresses[family]
}

func must[T any](value T, err error) T {
	check(err)
	return value
}

func check(err error) {
	if err != nil {
		panic(err)
	}
}
