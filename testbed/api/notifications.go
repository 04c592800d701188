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

// Notifications are the websockets on which devices hear from the service. They are safe for
// concurrent use; the zero value has none.
type Notifications struct {
	mutex     sync.Mutex                 // also for writing to a socket
	listeners map[*websocket.Conn]string // to their organisations
	sent      []Notification
}

// A Notification is one that was pushed.
type Notification struct {
	ID           string `json:"id"`
	Listeners    int    `json:"listeners"`
	Acknowledged bool   `json:"acknowledged"`
}

// Push sends the message, under an id of its own, to the organisation's devices that listen now.
func (n *Notifications) Push(organization string, message object) Notification {
	n.mutex.Lock()
	defer n.mutex.Unlock()
	pushed := Notification{ID: registry.NewUUID()}
	for socket, its := range n.listeners {
		if its == organization && socket.WriteJSON(registry.Merged(message, object{"id": pushed.ID})) == nil {
			pushed.Listeners++
		}
	}
	n.sent = append(n.sent, pushed)
	return pushed
}

// Sent gives all that were pushed, the oldest first.
func (n *Notifications) Sent() []Notification {
	n.mutex.Lock()
	defer n.mutex.Unlock()
	return slices.Clone(n.sent)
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
		n.listeners = map[*websocket.Conn]string{}
	}
	n.listeners[socket] = device.Organization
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
		socket.WriteMessage(websocket.TextMessage, []byte("pong"))
	} else if json.Unmarshal(message, &response) == nil && response.Action == "checkpoint" {
		for i := range n.sent {
			n.sent[i].Acknowledged = n.sent[i].Acknowledged || slices.Contains(response.IDs, n.sent[i].ID)
		}
	}
}
