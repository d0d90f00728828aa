// The request that a remote server holds open at the gateway relay, and with whose end it ends. Whoever has the port
// sees what is sent to it, so each side shows that it knows the start's password without telling it.
import { createHmac } from "node:crypto"

export const TETHER_HEADER = "x-tether"

export function tetherOf(password: string) {
  const proof = (side: string) => createHmac("sha256", password).update(side).digest("hex")
  return { path: `/tether/${proof("server")}`, answer: proof("relay") }
}
