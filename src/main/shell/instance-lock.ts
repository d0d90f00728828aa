/** One instance for each user-data folder: the first listens on a socket, and a later one knocks there and leaves. */

import { createHash } from "node:crypto"
import { once } from "node:events"
import { rm } from "node:fs/promises"
import { connect, createServer } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"

const MAX_SOCKET_PATH_BYTES = 103
const REPLY_LIMIT_MS = 5000

export type LockResult = { release(): void } | { reply: string }

export function lockAddress(platform: NodeJS.Platform, userData: string): string {
  const name = `zodez-idez-${createHash("sha256").update(userData).digest("hex").slice(0, 16)}`
  if (platform === "win32") return `\\\\.\\pipe\\${name}`
  const inside = join(userData, "instance.sock")
  if (Buffer.byteLength(inside) <= MAX_SOCKET_PATH_BYTES) return inside
  return join(process.env.XDG_RUNTIME_DIR || tmpdir(), name)
}

/** What the holder says, or nothing when nobody listens. */
function knock(address: string) {
  return new Promise<string | undefined>((resolve, reject) => {
    let reply = ""
    const socket = connect(address).setEncoding("utf8")
    socket.setTimeout(REPLY_LIMIT_MS, () => socket.destroy())
    socket.on("data", (text) => {
      reply += text
    })
    socket.on("error", (error: NodeJS.ErrnoException) =>
      ["ECONNREFUSED", "ENOENT", "ECONNRESET"].includes(error.code ?? "") ? resolve(undefined) : reject(error),
    )
    socket.on("close", () => resolve(reply))
  })
}

/** `onKnock` answers a text for the later instance to print. */
export async function takeInstanceLock(address: string, onKnock: () => string): Promise<LockResult> {
  // A socket fails only when the later instance leaves before it has read the answer.
  const server = createServer((socket) => socket.on("error", () => {}).end(onKnock()))
  for (let attempt = 1; ; attempt++) {
    try {
      await once(server.listen(address), "listening")
      return { release: () => void server.close() }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EADDRINUSE" || attempt === 3) throw error
    }
    const reply = await knock(address)
    if (reply !== undefined) return { reply }
    // Left behind by an instance that was killed.
    await rm(address, { force: true })
  }
}
