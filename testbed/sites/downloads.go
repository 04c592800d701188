package sites

import (
	"crypto/ed25519"
	"crypto/rand"
	"encoding/base64"
	"net/http"
	"os"
	"path/filepath"
	"strconv"
	"strings"
	"sync"

	"testbed/journal"
)

// DownloadHost is where the client's packages are.
const DownloadHost = "downloads.quorvane.example"

// Downloads are packages of the client by their versions, all signed with one key. Its zero value offers
// none, and is safe for concurrent use.
type Downloads struct {
	mutex    sync.Mutex
	key      ed25519.PrivateKey
	packages map[string]download
}

type download struct {
	name      string
	content   []byte
	signature string
}

func (d *Downloads) keyLocked() ed25519.PrivateKey {
	if d.key == nil {
		_, d.key, _ = ed25519.GenerateKey(rand.Reader)
	}
	return d.key
}

// PublicKey gives the key as a policy names it.
func (d *Downloads) PublicKey() string {
	d.mutex.Lock()
	defer d.mutex.Unlock()
	return base64.StdEncoding.EncodeToString(d.keyLocked().Public().(ed25519.PublicKey))
}

// Offer signs a file and offers it as the package of a version. An altered one differs from what was signed
// in its last byte.
func (d *Downloads) Offer(version, file string, altered bool) error {
	content, err := os.ReadFile(file)
	if err != nil {
		return err
	}
	d.mutex.Lock()
	defer d.mutex.Unlock()
	signature := base64.StdEncoding.EncodeToString(ed25519.Sign(d.keyLocked(), content))
	if altered {
		content[len(content)-1] ^= 1
	}
	if d.packages == nil {
		d.packages = map[string]download{}
	}
	d.packages[version] = download{strings.ReplaceAll(filepath.Base(file), " ", "_"), content, signature}
	return nil
}

// Handler gives what answers a request to the host.
func (d *Downloads) Handler() journal.Handler {
	return journal.Handler{Kind: "download", Answer: d.serve}
}

func (d *Downloads) serve(w http.ResponseWriter, r *http.Request) {
	d.mutex.Lock()
	offered, found := d.packages[strings.TrimPrefix(r.URL.Path, "/v1/download/macos/version/")]
	d.mutex.Unlock()
	if !found {
		http.NotFound(w, r)
		return
	}
	w.Header().Set("X-Ed-Signature", offered.signature)
	w.Header().Set("Content-Disposition", `attachment; filename="`+offered.name+`"`)
	w.Header().Set("Content-Length", strconv.Itoa(len(offered.content)))
	w.Write(offered.content)
}
