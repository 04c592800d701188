package journal

import (
	"io"
	"maps"
	"net/http"
	"net/http/httptest"
	"slices"
	"strconv"
	"strings"
	"time"
)

// A Script says what some requests get in place of their answer.
type Script struct {
	// A kind, or the beginning of a path.
	Match string
	// How many requests it is for; less than 1: all.
	Times int
	// Waited first. Without a status the usual answer follows.
	Delay   time.Duration
	Status  int
	Headers http.Header
	Body    string
	// Waited between the head and the body.
	Pause time.Duration
	// The answer ends in the middle of its body.
	Cut bool
}

// Matches says whether the request is of that kind, or its path begins so.
func (r Request) Matches(match string) bool {
	return r.Kind == match || strings.HasPrefix(match, "/") && strings.HasPrefix(r.Path, match)
}

// AddScript puts it behind those that wait already: a request gets the first that matches.
func (j *Journal) AddScript(script Script) {
	j.mutex.Lock()
	defer j.mutex.Unlock()
	j.scripts = append(j.scripts, &script)
}

// ClearScripts forgets all.
func (j *Journal) ClearScripts() {
	j.mutex.Lock()
	defer j.mutex.Unlock()
	j.scripts = nil
}

func (j *Journal) takeScript(request Request) *Script {
	j.mutex.Lock()
	defer j.mutex.Unlock()
	i := slices.IndexFunc(j.scripts, func(s *Script) bool { return request.Matches(s.Match) })
	if i < 0 {
		return nil
	}
	script := j.scripts[i]
	if script.Times--; script.Times == 0 {
		j.scripts = slices.Delete(j.scripts, i, i+1)
	}
	return script
}

func (s *Script) play(w http.ResponseWriter, r *http.Request, usual http.HandlerFunc) {
	select {
	case <-time.After(s.Delay):
	case <-r.Context().Done():
		return
	}
	for name, values := range s.Headers {
		w.Header()[name] = values
	}
	answer := usual
	if s.Status != 0 {
		answer = func(w http.ResponseWriter, _ *http.Request) {
			w.WriteHeader(s.Status)
			io.WriteString(w, s.Body)
		}
	}
	if !s.Cut && s.Pause == 0 {
		answer(w, r)
		return
	}
	whole := httptest.NewRecorder()
	answer(whole, r)
	body, connection := whole.Body.Bytes(), http.NewResponseController(w)
	maps.Copy(w.Header(), whole.Header())
	w.Header().Set("Content-Length", strconv.Itoa(len(body)))
	w.WriteHeader(whole.Code)
	connection.Flush()
	time.Sleep(s.Pause)
	if !s.Cut {
		w.Write(body)
		return
	}
	w.Write(body[:len(body)/2])
	connection.Flush()
	panic(http.ErrAbortHandler)
}
