// Tells whether a connection to a page of the sign-in comes from this user. Others on the machine can read its address
// on the browser's command line. Whoever posts the form chooses the model that will run commands here, and whoever calls
// the app back ends the sign-in.
import { readFile } from "node:fs/promises"
import type { Socket } from "node:net"
import { endianness } from "node:os"
import { unlessMissing } from "@zodezidez/core/util/missing"

export const FOREIGN_PEER = "Войти может только тот пользователь, который запустил Zodez Idez."

const ESTABLISHED = "01"

/** An IPv4 address and port as the kernel's tables write them. An IPv6 socket's mapped address ends the same way. */
const tableAddress = (address = "", port = 0) => {
  const bytes = Buffer.from(address.split(".").map(Number))
  const host = (endianness() === "LE" ? bytes.reverse() : bytes).toString("hex")
  return `${host}:${port.toString(16).padStart(4, "0")}`.toUpperCase()
}

type Ends = Pick<Socket, "localAddress" | "localPort" | "remoteAddress" | "remotePort">

/** The owner of the other end of a connection, from the text of `/proc/net/tcp` and `tcp6`. */
export const peerUid = (tables: string, ends: Ends) => {
  const theirs = tableAddress(ends.remoteAddress, ends.remotePort)
  const ours = tableAddress(ends.localAddress, ends.localPort)
  const names = (column = "", address: string) => column.replace(/^0{16}(?:FFFF0000|0000FFFF)/, "") === address
  for (const line of tables.split("\n")) {
    const [, local, remote, state, , , , uid] = line.trim().split(/\s+/)
    // A socket that its owner has closed is listed as root's.
    if (state === ESTABLISHED && names(local, theirs) && names(remote, ours)) return Number(uid)
  }
  return undefined
}

/** Only Linux can tell; elsewhere every peer passes. */
export const isOwnPeer = async (socket: Socket) => {
  if (process.platform !== "linux") return true
  // The kernel may skip a row when other sockets come and go while the table is read.
  for (let attempt = 0; attempt < 3; attempt++) {
    const tables = await Promise.all(
      ["tcp", "tcp6"].map((name) => unlessMissing(readFile(`/proc/net/${name}`, "utf8"))),
    )
    const uid = peerUid(tables.join("\n"), socket)
    if (uid !== undefined) return uid === 0 || uid === process.getuid?.()
  }
  return false
}
