// Hosts for what the real server can't be made to do in a test: take a password, and never answer.
import { once } from "node:events"
import { constants } from "node:fs"
import { type AddressInfo, createServer, type Socket } from "node:net"
import { createInterface } from "node:readline"
import ssh2, { type ServerChannel, type SFTPWrapper } from "ssh2"

/**
 * Port 0 makes the system choose a free port, so the address can be read only after "listening".
 * `sockets` keeps closed connections too, so tests can use its length as a count of connection
 * attempts.
 */
async function listen(serve: (socket: Socket) => void) {
  const sockets: Socket[] = []
  const server = createServer((socket) => {
    // A client that gives up is part of these tests.
    sockets.push(socket.on("error", () => {}))
    serve(socket)
  }).listen(0, "127.0.0.1")
  await once(server, "listening")
  return {
    port: (server.address() as AddressInfo).port,
    sockets,
    async close() {
      // The server's "close" event waits for open connections to end. Without this line a client
      // that still holds its socket would keep `close` from finishing.
      for (const socket of sockets) socket.destroy()
      await once(server.close(), "close")
    },
  }
}

/**
 * What the client sends is read and dropped, and nothing is written back: the TCP connection
 * opens, but the SSH handshake never gets an answer.
 */
export const startStalledHost = () => listen((socket) => socket.resume())

/** Whose only folder has no end. */
function serveEndlessFolder(sftp: SFTPWrapper) {
  const attrs = { mode: constants.S_IFDIR, uid: 0, gid: 0, size: 0, atime: 0, mtime: 0 }
  // READDIR never answers with an end of file. Each round adds an entry whose two names hold
  // 200,000 characters together, so a listing grows large in few rounds.
  const name = "x".repeat(100_000)
  sftp
    .on("LSTAT", (id) => sftp.attrs(id, attrs))
    .on("OPENDIR", (id) => sftp.handle(id, Buffer.from("folder")))
    .on("READDIR", (id) => sftp.name(id, [{ filename: name, longname: name, attrs }]))
    .on("CLOSE", (id) => sftp.status(id, ssh2.utils.sftp.STATUS_CODE.OK))
}

/** Every command succeeds, and prints nothing. */
function serveCommands(channel: ServerChannel) {
  channel.write("\x1evelto:1\n")
  createInterface({ input: channel })
    .on("line", (line) => {
      // For "abc 12" the mark is "abc" and the sign is "\x1eabc:000\n". Lines of another shape get
      // no answer.
      const mark = /^(\S+) \d+$/.exec(line)?.[1]
      if (!mark) return
      const sign = `\x1e${mark}:000\n`
      channel.stderr.write(sign.repeat(2))
      channel.write(sign.repeat(3))
    })
    .on("close", () => {
      channel.exit(0)
      channel.end()
    })
}

export async function startPasswordHost(password: string) {
  // Read again at every sign-in attempt, so `changePassword` affects later attempts and leaves
  // connections that are already signed in alone.
  let accepted = password
  const hostKeys = [ssh2.utils.generateKeyPairSync("ecdsa", { bits: 256 }).private]
  const server = new ssh2.Server({ hostKeys }, (client) => {
    client.on("error", () => {})
    client.on("authentication", (attempt) =>
      attempt.method === "password" && attempt.password === accepted
        ? attempt.accept()
        : attempt.reject(["publickey", "password"]),
    )
    client.on("session", (accept) =>
      accept()
        .on("sftp", (acceptSftp) => serveEndlessFolder(acceptSftp()))
        .on("exec", (acceptCommand) => serveCommands(acceptCommand())),
    )
  })
  // The ssh2 server doesn't listen itself. It takes its sockets from `listen`, so they are counted
  // and destroyed there like those of the stalled host.
  const host = await listen((socket) => server.injectSocket(socket))
  return {
    ...host,
    changePassword(next: string) {
      accepted = next
    },
  }
}
