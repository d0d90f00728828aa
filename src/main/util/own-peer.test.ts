/*
 * Feeds `peerUid` table text in the kernel's layout. Our own socket's row, with uid 1000, comes
 * first, and the row under test follows with the ends swapped.
 */
import { endianness } from "node:os"
import { expect, it } from "vitest"
import { peerUid } from "./own-peer.ts"

/**
 * In hex these ports read 1000 and 2000, the digits that `row` is given.
 */
const ends = { localAddress: "127.0.0.1", localPort: 0x1000, remoteAddress: "127.0.0.1", remotePort: 0x2000 }
const row = (host: string, from: number, to: number, state: string, uid: number) =>
  `  1: ${host}:${from} ${host}:${to} ${state} 00000000:00000000 00:00000000 00000000  ${uid}  0 4711 1`

it.runIf(endianness() === "LE").each([
  ["the peer's socket, not ours", row("0100007F", 2000, 1000, "01", 1001), 1001],
  ["an IPv6 socket with a mapped address", row("0000000000000000FFFF00000100007F", 2000, 1000, "01", 1001), 1001],
  ["no closed socket, which looks like root's", row("0100007F", 2000, 1000, "05", 0), undefined],
  ["no socket with the same port on another address", row("0200007F", 2000, 1000, "01", 0), undefined],
])("finds %s", (_, line, uid) => {
  expect(peerUid(`${row("0100007F", 1000, 2000, "01", 1000)}\n${line}`, ends)).toBe(uid)
})
