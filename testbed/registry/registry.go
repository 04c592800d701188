// Package registry is the service's memory: its keys, its organisations and their devices.
//
// It is kept in a file, so that a Mac that is started again finds its enrolment still valid.
package registry

import (
	"crypto/ecdh"
	"crypto/ecdsa"
	"crypto/rand"
	"crypto/x509"
	"encoding/json"
	"errors"
	"fmt"
	"io/fs"
	"log"
	"os"
	"sync"

	"testbed/authority"
)

// A Registry is safe for concurrent use. What it hands out are copies, whose maps and slices nobody
// changes: a change replaces them.
type Registry struct {
	// The edge's keys, which devices learn when they enrol.
	MasqueKey    *ecdsa.PrivateKey
	WireGuardKey *ecdh.PrivateKey
	// Called after devices have changed, without the lock. Set before the first change.
	OnDevicesChanged func()

	path  string
	mutex sync.Mutex
	kept  kept
}

type kept struct {
	MasqueKey, WireGuardKey []byte
	Organizations           map[string]Organization
	Devices                 []Device
	Enrolments              int // ever
}

// Load reads the registry at the path, or begins an empty one there.
func Load(path string) (*Registry, error) {
	r := &Registry{path: path}
	text, err := os.ReadFile(path)
	if errors.Is(err, fs.ErrNotExist) {
		r.kept = kept{WireGuardKey: random(32), Organizations: map[string]Organization{}}
		r.kept.MasqueKey, err = x509.MarshalECPrivateKey(authority.NewKey())
	} else if err == nil {
		err = json.Unmarshal(text, &r.kept)
	}
	if err == nil {
		r.MasqueKey, err = x509.ParseECPrivateKey(r.kept.MasqueKey)
	}
	if err == nil {
		r.WireGuardKey, err = ecdh.X25519().NewPrivateKey(r.kept.WireGuardKey)
	}
	if err != nil {
		return nil, fmt.Errorf("%s: %w", path, err)
	}
	r.Found(DefaultOrganization)
	r.Found(Consumers)
	return r, nil
}

func (r *Registry) change(change func() error) error {
	r.mutex.Lock()
	defer r.mutex.Unlock()
	if err := change(); err != nil {
		return err
	}
	text, err := json.MarshalIndent(r.kept, "", " ")
	if err = errors.Join(err, os.WriteFile(r.path+".new", text, 0o600), os.Rename(r.path+".new", r.path)); err != nil {
		log.Printf("the registry will not outlast this run: %v", err)
	}
	return nil
}

// NewUUID makes one of version 4.
func NewUUID() string {
	b := random(16)
	b[6], b[8] = b[6]&0x0f|0x40, b[8]&0x3f|0x80
	return fmt.Sprintf("%x-%x-%x-%x-%x", b[:4], b[4:6], b[6:8], b[8:10], b[10:])
}

func random(count int) []byte {
	bytes := make([]byte, count)
	if _, err := rand.Read(bytes); err != nil {
		panic(err)
	}
	return bytes
}
