package registry

import (
	"crypto/hmac"
	"crypto/sha256"
	"encoding/binary"
	"encoding/hex"
	"errors"
	"fmt"
	"net/netip"
	"slices"
	"strings"
	"time"

	"testbed/plan"
)

// A Device is one enrolment.
type Device struct {
	ID           string `json:"id"` // in an organisation "t." and a UUID, else the UUID
	Organization string `json:"organization"`
	Token        string `json:"token"`
	Key          string `json:"key"` // public, in base64
	KeyType      string `json:"key_type"`
	TunnelType   string `json:"tunnel_type"`
	Rotations    int    `json:"rotations"`
	// What the device has said of itself: name, model, serial number ...
	Facts          Object       `json:"facts"`
	Addresses      []netip.Addr `json:"addresses"` // in the tunnel: IPv4, IPv6
	OverrideSecret string       `json:"override_secret"`
	// With a certificate the device has to present one to the API.
	Certificate    string     `json:"certificate"`
	Connector      bool       `json:"connector"`
	VirtualNetwork string     `json:"virtual_network"`
	Hostnames      []Hostname `json:"hostnames"`
}

// A Hostname is one under which a device is found.
type Hostname struct {
	ID        string `json:"id"`
	Hostname  string `json:"hostname"`
	Canonical bool   `json:"canonical"`
}

// UUID is the id without the mark of an organisation.
func (d Device) UUID() string { return strings.TrimPrefix(d.ID, "t.") }

// IsConsumer says whether the device has no organisation.
func (d Device) IsConsumer() bool { return d.Organization == Consumers }

// OverrideCode gives the device's for that time: RFC 6238 with SHA-256, hours and seven digits.
func (d Device) OverrideCode(at time.Time) string {
	mac := hmac.New(sha256.New, []byte(d.OverrideSecret))
	binary.Write(mac, binary.BigEndian, at.Unix()/3600)
	sum := mac.Sum(nil)
	return fmt.Sprintf("%07d", binary.BigEndian.Uint32(sum[sum[len(sum)-1]&15:])&0x7fffffff%10_000_000)
}

var (
	ErrKeyTaken = errors.New("another registration has this key")
	ErrNoDevice = errors.New("there is no such registration")
)

// NewDevice makes one with its id and secrets, for Enrol.
func NewDevice(organization string) Device {
	d := Device{ID: NewUUID(), Organization: organization, Token: NewUUID(), OverrideSecret: hex.EncodeToString(random(16))}
	if !d.IsConsumer() {
		d.ID = "t." + d.ID
	}
	return d
}

// Enrol adds the device and gives it its addresses.
func (r *Registry) Enrol(d Device) (Device, error) {
	err := r.changeDevices(func() error {
		if r.keyTakenLocked(d) {
			return ErrKeyTaken
		}
		r.kept.Enrolments++
		d.Addresses = plan.TunnelAddresses(r.kept.Enrolments)
		r.kept.Devices = append(r.kept.Devices, d)
		return nil
	})
	return d, err
}

// ChangeDevice keeps what the function makes of the device, unless it fails.
func (r *Registry) ChangeDevice(id string, change func(*Device) error) (changed Device, err error) {
	err = r.changeDevices(func() error {
		i := slices.IndexFunc(r.kept.Devices, func(d Device) bool { return d.ID == id })
		if i < 0 {
			return ErrNoDevice
		}
		changed = r.kept.Devices[i]
		changed.Hostnames = slices.Clone(changed.Hostnames)
		if err := change(&changed); err != nil {
			return err
		}
		if r.keyTakenLocked(changed) {
			return ErrKeyTaken
		}
		r.kept.Devices[i] = changed
		return nil
	})
	return changed, err
}

// Remove forgets the device.
func (r *Registry) Remove(id string) error {
	return r.changeDevices(func() error {
		before := len(r.kept.Devices)
		r.kept.Devices = slices.DeleteFunc(r.kept.Devices, func(d Device) bool { return d.ID == id })
		if len(r.kept.Devices) == before {
			return ErrNoDevice
		}
		return nil
	})
}

// Devices gives all, the oldest first.
func (r *Registry) Devices() []Device {
	r.mutex.Lock()
	defer r.mutex.Unlock()
	return slices.Clone(r.kept.Devices)
}

// Device gives the first for which the function holds.
func (r *Registry) Device(wanted func(Device) bool) (Device, bool) {
	for _, d := range r.Devices() {
		if wanted(d) {
			return d, true
		}
	}
	return Device{}, false
}

func (r *Registry) keyTakenLocked(by Device) bool {
	return slices.ContainsFunc(r.kept.Devices, func(d Device) bool { return d.Key == by.Key && d.ID != by.ID })
}

func (r *Registry) changeDevices(change func() error) error {
	err := r.change(change)
	if err == nil && r.OnDevicesChanged != nil {
		r.OnDevicesChanged()
	}
	return err
}
