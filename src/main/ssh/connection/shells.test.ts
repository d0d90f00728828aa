// The kept shells on a host that is played: a real one can't be made to close a shell at the very moment.
import { EventEmitter } from "node:events"
import type { ClientChannel } from "ssh2"
import { expect, it } from "vitest"
import type { Callback, Connection } from "./connection.ts"
import { exec } from "./exec.ts"

/** Longer than the next command waits for a shell. */
const LATE_MS = 500

it("hands out no shell that the host has closed as soon as its command's last process had ended", async () => {
  const lateClosed = Promise.withResolvers<void>()
  let started = 0

  function startShell() {
    // Only the first shell closes late. A later one sends its third mark at once and stays open.
    const isFirst = ++started === 1
    let isClosed = false
    const stderr = Object.assign(new EventEmitter(), { resume() {} })
    const print = (text: string) => void channel.emit("data", Buffer.from(text))
    const endLate = (sign: string) => {
      print(sign)
      isClosed = true
      channel.emit("close", 0)
      lateClosed.resolve()
    }
    const channel = Object.assign(new EventEmitter(), {
      stderr,
      close() {},
      write(text: string) {
        // A command's lines begin with a space, so only the order's last line matches: "
        // first\nabc 0\n" gives "abc".
        const mark = /^(\S+) 0$/m.exec(text)?.[1]
        const sign = `\x1e${mark}:000\n`
        // `startShell` writes the empty lines before it listens for data, and an emitter keeps
        // nothing, so an announcement made at once would be lost.
        if (!mark) return setImmediate(print, "\x1evelto:2\n")
        if (isClosed) return
        stderr.emit("data", Buffer.from(sign.repeat(2)))
        print(sign.repeat(2))
        // 500 ms lies between LEAVING_MS and LATE_MS, so `giveBack` is in its second wait when the
        // last mark and the close come together.
        if (isFirst) setTimeout(endLate, LATE_MS, sign)
        else print(sign)
      },
    })
    return channel as unknown as ClientChannel
  }

  const client = { exec: (_text: string, done: Callback<ClientChannel>) => done(null, startShell()) }
  const connection = { client, closed: new AbortController().signal } as unknown as Connection
  await exec(connection, "first")
  await lateClosed.promise
  // A closed shell ignores what is written to it, so only a new one can answer within the two
  // seconds.
  expect(await exec(connection, "second", { timeoutMs: 2000 })).toMatchObject({ exitCode: 0 })
})
