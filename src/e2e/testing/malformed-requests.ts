// Sends a listener what no client of ours would: every mix of these methods, addresses and headers.
import { once } from "node:events"
import { readdirSync, readFileSync, readlinkSync } from "node:fs"
import { connect } from "node:net"

const CONNECTIONS = 64
/** Some listeners wait for the rest of what they were sent. */
const PATIENCE_MS = 50

const METHODS = ["GET", "POST", "HEAD", "OPTIONS", "PUT", "CONNECT", "M-SEARCH", "get", ""]
const TARGETS = [
  "/",
  "/v1/models",
  "/v1/chat/completions",
  "/oauth/loopback?state=%",
  "/oauth/callback?error=%00&state=\xff",
  "/bridge",
  "/index.html/../%2e%2e",
  "//",
  "/%ff\0",
  "*",
  "http://[::1",
  "http://a:99999/v1/models",
  "x".repeat(9000),
]
const HEADERS = [
  "",
  "Trailer: x",
  "Expect: 100-continue",
  "Expect: x",
  "Upgrade: x\r\nConnection: upgrade",
  "TE: trailers, \xff",
  "Upgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Version: 99\r\nSec-WebSocket-Key: x",
  "Transfer-Encoding: chunked",
  "Transfer-Encoding: gzip, x",
  "Content-Length: 9",
  "Content-Length: -1",
  "Host: [",
  "Range: bytes=9999999999999999999-",
  "Authorization: Bearer \x80",
  "Connection: x, close, trailer",
  "Content-Length: 1\r\nContent-Length: 2",
  "Accept-Encoding: \x01",
  "Content-Encoding: br",
  "Keep-Alive: -1",
  ":",
]

const requests = METHODS.flatMap((method) =>
  TARGETS.flatMap((target) =>
    HEADERS.map(
      (header) => `${method} ${target} HTTP/1.1\r\nHost: 127.0.0.1\r\n${header && `${header}\r\n`}\r\nzz\r\n`,
    ),
  ),
)

/** The ports on which a process listens. */
export function listeningPorts(pid: number) {
  const descriptors = `/proc/${pid}/fd`
  const sockets = readdirSync(descriptors).map((name) => {
    try {
      return readlinkSync(`${descriptors}/${name}`)
    } catch {
      // Closed meanwhile.
      return ""
    }
  })
  return readFileSync(`/proc/${pid}/net/tcp`, "utf8")
    .split("\n")
    .map((line) => line.trim().split(/\s+/))
    .filter(([, , , state, , , , , , inode]) => state === "0A" && sockets.includes(`socket:[${inode}]`))
    .map(([, address = ""]) => Number.parseInt(address.split(":")[1]!, 16))
}

/** Answers how many requests have reached the listener. */
export async function sendMalformed(port: number) {
  let reached = 0
  const waiting = requests.values()
  const work = async () => {
    for (const request of waiting) {
      const socket = connect(port, "127.0.0.1", () => reached++)
      socket.setTimeout(PATIENCE_MS, () => socket.resetAndDestroy())
      socket.resume().end(request, "latin1")
      // A listener that hangs up at once is as good as one that answers.
      await once(socket, "close").catch(() => {})
    }
  }
  await Promise.all(Array.from({ length: CONNECTIONS }, work))
  return reached
}
