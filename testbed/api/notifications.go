package api

import (
	"encoding/json"
	"net/http"
	"slices"
	"sync"

	"github.com/gorilla/websocket"

	"testbed/journal"
	"testbed/registry"
)

// Notifications are the websockets on which devices hear from the service. Whatever is pushed after a
// device has first listened waits for it until it has acknowledged that, and comes again each time it
// connects. They are safe for concurrent use; the zero value has none.
type Notifications struct {
	mutex     sync.Mutex // also for writing to a socket
	listeners map[*websocket.Conn]registry.Device
	known     map[string]registry.Device // all that have ever listened, by their ids
	sent      []*push
	manner    string
}

// A Notification is one that was pushed.
type Notification struct {
	ID           string `json:"id"`
	Listeners    int    `json:"listeners"`
	Acknowledged bool   `json:"acknowledged"`
}

type push struct {
	Notification
	message object
	waiting map[string]bool // the ids of devices that have not acknowledged it
}

// Push sends the message, under an id of its own, to the organisation's devices.
func (n *Notifications) Push(organization string, message object) Notification {
	n.mutex.Lock()
	defer n.mutex.Unlock()
	pushed := &push{Notification{ID: registry.NewUUID()}, nil, map[string]bool{}}
	pushed.message = registry.Merged(message, object{"id": pushed.ID})
	for id, device := range n.known {
		if device.Organization == organization {
			pushed.waiting[id] = true
		}
	}
	for socket, device := range n.listeners {
		if device.Organization == organization && socket.WriteJSON(pushed.message) == nil {
			pushed.Listeners++
		}
	}
	n.sent = append(n.sent, pushed)
	return pushed.Notification
}

// Sent gives all that were pushed, the oldest first.
func (n *Notifications) Sent() []Notification {
	n.mutex.Lock()
	defer n.mutex.Unlock()
	var all []Notification
	for _, one := range n.sent {
		all = append(all, one.Notification)
	}
	return all
}

// Manners are how the service can treat its listeners.
var Manners = []string{"serve", "silence", "ping", "hang-up", "turn-away"}

// Treat changes that: it answers their pings or is silent from now on, or takes each and hangs up at
// once; or it pings all of them or hangs up on them this one time.
func (n *Notifications) Treat(manner string) {
	n.mutex.Lock()
	defer n.mutex.Unlock()
	for socket := range n.listeners {
		switch manner {
		case "ping":
			socket.WriteMessage(websocket.PingMessage, []byte("are you there?"))
		case "hang-up", "turn-away":
			socket.Close()
		}
	}
	if manner != "ping" && manner != "hang-up" {
		n.manner = manner
	}
}

func (n *Notifications) serve(w http.ResponseWriter, r *http.Request, device registry.Device) {
	socket, err := n.accept(w, r, device)
	if err != nil {
		return
	}
	defer func() {
		n.mutex.Lock()
		defer n.mutex.Unlock()
		delete(n.listeners, socket)
		socket.Close()
	}()
	for {
		_, message, err := socket.ReadMessage()
		if err != nil {
			return
		}
		n.onMessage(socket, message)
	}
}

// Under the lock, so that whoever has seen the request in the journal can push to it.
func (n *Notifications) accept(w http.ResponseWriter, r *http.Request, device registry.Device) (*websocket.Conn, error) {
	n.mutex.Lock()
	defer n.mutex.Unlock()
	if websocket.IsWebSocketUpgrade(r) {
		w = journal.TakeOver(w, http.StatusSwitchingProtocols)
	}
	socket, err := new(websocket.Upgrader).Upgrade(w, r, nil)
	if err != nil {
		return nil, err
	}
	if n.listeners == nil {
		n.listeners, n.known = map[*websocket.Conn]registry.Device{}, map[string]registry.Device{}
	}
	n.listeners[socket], n.known[device.ID] = device, device
	if n.manner == "turn-away" {
		socket.Close()
	}
	for _, one := range n.sent {
		if one.waiting[device.ID] {
			socket.WriteJSON(one.message)
		}
	}
	return socket, nil
}

func (n *Notifications) onMessage(socket *websocket.Conn, message []byte) {
	n.mutex.Lock()
	defer n.mutex.Unlock()
	var response struct {
		Action string   `json:"action"`
		IDs    []string `json:"params"`
	}
	if string(message) == "ping" {
		if n.manner != "silence" {
			socket.WriteMessage(websocket.TextMessage, []byte("pong"))
		}
	} else if json.Unmarshal(message, &response) == nil && response.Action == "checkpoint" {
		for _, one := range n.sent {
			if slices.Contains(response.IDs, one.ID) {
				one.Acknowledged = true
				delete(one.waiting, n.listeners[socket].ID)
			}
		}
	}
}
