// Package authority issues the certificates and tokens of the service.
package authority

import (
	"crypto"
	"crypto/ecdsa"
	"crypto/elliptic"
	"crypto/rand"
	"crypto/tls"
	"crypto/x509"
	"crypto/x509/pkix"
	"encoding/pem"
	"errors"
	"io/fs"
	"math/big"
	"os"
	"sync"
	"time"
)

// An Authority is a root certificate with its key. It is safe for concurrent use.
type Authority struct {
	certificate *x509.Certificate
	key         *ecdsa.PrivateKey
	leaves      sync.Map // by host name
}

// New makes one that nobody trusts yet.
func New(name string) *Authority {
	a := &Authority{key: NewKey()}
	a.certificate = &x509.Certificate{
		// The client knows its posture identities by this unit of their issuer.
		Subject:  pkix.Name{CommonName: name, OrganizationalUnit: []string{"GF-Client"}},
		KeyUsage: x509.KeyUsageCertSign,
		IsCA:     true,
	}
	a.certificate = must(x509.ParseCertificate(a.sign(a.certificate, a.key.Public(), 10*year)))
	return a
}

// Load reads the one that is kept at the path, or makes it and keeps it there.
func Load(path string) (*Authority, error) {
	kept, err := os.ReadFile(path)
	if errors.Is(err, fs.ErrNotExist) {
		a := New("Test bed")
		return a, os.WriteFile(path, []byte(a.PEM()+PEM("EC PRIVATE KEY", must(x509.MarshalECPrivateKey(a.key)))), 0o600)
	}
	pair, notPair := tls.X509KeyPair(kept, kept)
	if err := errors.Join(err, notPair); err != nil {
		return nil, err
	}
	return &Authority{certificate: must(x509.ParseCertificate(pair.Certificate[0])), key: pair.PrivateKey.(*ecdsa.PrivateKey)}, nil
}

// PEM gives the root certificate.
func (a *Authority) PEM() string { return PEM("CERTIFICATE", a.certificate.Raw) }

// Server gives a certificate for the host, the same each time.
func (a *Authority) Server(host string) *tls.Certificate {
	leaf, found := a.leaves.Load(host)
	if !found {
		leaf, _ = a.leaves.LoadOrStore(host, a.ServerWithKey(host, NewKey()))
	}
	return leaf.(*tls.Certificate)
}

// ServerWithKey gives a new certificate for the host.
func (a *Authority) ServerWithKey(host string, key crypto.Signer) *tls.Certificate {
	template := &x509.Certificate{
		Subject:     pkix.Name{CommonName: host},
		DNSNames:    []string{host},
		KeyUsage:    x509.KeyUsageDigitalSignature,
		ExtKeyUsage: []x509.ExtKeyUsage{x509.ExtKeyUsageServerAuth},
	}
	return &tls.Certificate{Certificate: [][]byte{a.sign(template, key.Public(), year)}, PrivateKey: key}
}

// SignRequest answers a certificate request in PEM with a client's certificate in that name.
func (a *Authority) SignRequest(text, name string, lifetime time.Duration) (string, error) {
	block, _ := pem.Decode([]byte(text))
	if block == nil || block.Type != "CERTIFICATE REQUEST" {
		return "", errors.New("not a certificate request in PEM")
	}
	request, err := x509.ParseCertificateRequest(block.Bytes)
	if err == nil {
		err = request.CheckSignature()
	}
	if err != nil {
		return "", err
	}
	template := &x509.Certificate{
		Subject:     pkix.Name{CommonName: name},
		KeyUsage:    x509.KeyUsageDigitalSignature,
		ExtKeyUsage: []x509.ExtKeyUsage{x509.ExtKeyUsageClientAuth},
	}
	return PEM("CERTIFICATE", a.sign(template, request.PublicKey, lifetime)), nil
}

// ClientName gives the name in the connection's client certificate, if SignRequest has made that.
func (a *Authority) ClientName(connection *tls.ConnectionState) string {
	if connection == nil || len(connection.PeerCertificates) == 0 {
		return ""
	}
	leaf := connection.PeerCertificates[0]
	if leaf.CheckSignatureFrom(a.certificate) != nil || time.Now().After(leaf.NotAfter) {
		return ""
	}
	return leaf.Subject.CommonName
}

const year = 365 * 24 * time.Hour

func (a *Authority) sign(template *x509.Certificate, key crypto.PublicKey, lifetime time.Duration) []byte {
	template.SerialNumber = must(rand.Int(rand.Reader, big.NewInt(1<<62)))
	template.NotBefore, template.NotAfter = time.Now().Add(-time.Minute), time.Now().Add(lifetime)
	template.BasicConstraintsValid = true
	return must(x509.CreateCertificate(rand.Reader, template, a.certificate, key, a.key))
}

// NewKey makes a key on P-256.
func NewKey() *ecdsa.PrivateKey { return must(ecdsa.GenerateKey(elliptic.P256(), rand.Reader)) }

// PEM gives the text form of DER bytes.
func PEM(kind string, der []byte) string {
	return string(pem.EncodeToMemory(&pem.Block{Type: kind, Bytes: der}))
}

// PublicPEM gives the text form of a key's public half.
func PublicPEM(key crypto.Signer) string {
	return PEM("PUBLIC KEY", must(x509.MarshalPKIXPublicKey(key.Public())))
}

// For what fails only when the system has no randomness or this package a fault.
func must[T any](value T, err error) T {
	if err != nil {
		panic(err)
	}
	return value
}
