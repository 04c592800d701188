// Package helpdesk keeps the files and tickets that people send as feedback.
package helpdesk

import (
	"crypto/rand"
	"encoding/hex"
	"encoding/json"
	"errors"
	"fmt"
	"io"
	"net/http"
	"os"
	"path/filepath"
	"slices"
	"sync"

	"testbed/journal"
)

// A Desk is safe for concurrent use. It knows nobody, and so wants no credentials.
type Desk struct {
	// Where each upload lies under its token.
	Folder string

	mutex   sync.Mutex
	tokens  []string
	tickets int
}

// Handler gives what answers the request; the tickets themselves are in the journal.
func (d *Desk) Handler(r *http.Request) journal.Handler {
	switch r.URL.Path {
	case "/api/v2/uploads.json":
		return d.taking("help_desk_upload", d.upload)
	case "/api/v2/requests.json":
		return d.taking("help_desk_ticket", d.open)
	case "/hc":
		return journal.Handler{Kind: "page", Answer: func(w http.ResponseWriter, _ *http.Request) {
			fmt.Fprintln(w, "Answers to common questions.")
		}}
	}
	return journal.Handler{Kind: "unknown", Answer: http.NotFound}
}

func (d *Desk) taking(kind string, take func(*http.Request) (any, error)) journal.Handler {
	return journal.Handler{Kind: kind, Answer: func(w http.ResponseWriter, r *http.Request) {
		answer, err := take(r)
		if r.Method != http.MethodPost {
			err = errors.New("only POST")
		}
		status := http.StatusCreated
		if err != nil {
			status, answer = http.StatusUnprocessableEntity, map[string]string{"error": err.Error()}
		}
		w.Header().Set("Content-Type", "application/json")
		w.WriteHeader(status)
		json.NewEncoder(w).Encode(answer)
	}}
}

func (d *Desk) upload(r *http.Request) (any, error) {
	name, kind := r.URL.Query().Get("filename"), r.Header.Get("Content-Type")
	if name == "" || kind != "application/binary" {
		return nil, fmt.Errorf("an upload %q of the type %q", name, kind)
	}
	var secret [16]byte
	rand.Read(secret[:])
	token := hex.EncodeToString(secret[:])
	content, err := io.ReadAll(r.Body)
	err = errors.Join(err, os.MkdirAll(d.Folder, 0o755), os.WriteFile(filepath.Join(d.Folder, token), content, 0o644))
	if err != nil {
		return nil, err
	}
	d.mutex.Lock()
	defer d.mutex.Unlock()
	d.tokens = append(d.tokens, token)
	return map[string]any{"upload": map[string]any{"token": token, "attachment": map[string]any{"file_name": name}}}, nil
}

// A ticket as anybody may open one.
type ticket struct {
	Request struct {
		Requester struct{ Name, Email string }
		Subject   string
		Comment   struct {
			Body    string
			Uploads []string
		}
		CustomFields []struct {
			ID    uint64
			Value *string
		} `json:"custom_fields"`
	}
}

func (d *Desk) open(r *http.Request) (any, error) {
	var given ticket
	decoder := json.NewDecoder(r.Body)
	decoder.DisallowUnknownFields()
	if err := decoder.Decode(&given); err != nil {
		return nil, err
	}
	request := given.Request
	if request.Requester.Name == "" || request.Requester.Email == "" || request.Subject == "" || request.Comment.Body == "" {
		return nil, errors.New("a ticket needs a requester, a subject and a description")
	}
	for _, field := range request.CustomFields {
		if field.ID < 900000000001 || field.ID > 900000000017 || field.Value == nil {
			return nil, fmt.Errorf("no field %d", field.ID)
		}
	}
	d.mutex.Lock()
	defer d.mutex.Unlock()
	for _, token := range request.Comment.Uploads {
		if !slices.Contains(d.tokens, token) {
			return nil, fmt.Errorf("there is no upload %q", token)
		}
	}
	d.tickets++
	return map[string]any{"request": map[string]any{"id": d.tickets}}, nil
}
