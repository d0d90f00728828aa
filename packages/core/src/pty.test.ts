import { realpathSync } from "node:fs"
import { setTimeout as sleep } from "node:timers/promises"
import { it } from "@effect/vitest"
import { Effect, Layer, Logger } from "effect"
import { describe, expect } from "vitest"
import * as LayerNode from "./effect/layer-node.ts"
import * as Pty from "./pty.ts"
import { waitFor } from "./testing/eventually.ts"
import { temporaryFolder } from "./testing/git-repository.ts"
import { locationAt, recordEvents } from "./testing/location.ts"

const directory = temporaryFolder({ "zodezidez.json": '{"shell": "/bin/sh"}' })

const world = () => {
  const { events, replacement } = recordEvents()
  const layer = Layer.provideMerge(LayerNode.compile(Pty.node, [replacement, locationAt(directory)]), Logger.layer([]))
  const types = () => events.map(({ type, data }) => [type, (data as { id?: string }).id ?? "info"])
  return { events, types, layer }
}

/** A client that keeps what it hears. */
const client = () => {
  const heard: Array<string | Pty.End> = []
  const keep = (item: string | Pty.End) => void heard.push(item)
  const text = () => heard.filter((item) => typeof item === "string").join("")
  return { heard, text, onData: keep, onEnd: keep }
}

const script = (text: string) => ({ command: "/bin/sh", args: ["-c", text] })

describe("terminals", () => {
  it.live("run the configured shell as a login shell in the location", () => {
    const { events, layer } = world()
    return Effect.gen(function* () {
      const pty = yield* Pty.Service
      const info = yield* pty.create()
      expect(info).toMatchObject({ command: "/bin/sh", args: ["-l"], cwd: directory, status: "running" })
      expect(info.title).toBe(`Terminal ${info.id.slice(-4)}`)
      const { onData, onEnd, text } = client()
      const attachment = yield* pty.attach(info.id, { onData, onEnd })
      attachment.activate()
      yield* pty.update(info.id, { title: "", size: { rows: 11, cols: 99 } })
      attachment.write('echo "<$TERM $ZODEZIDEZ_TERMINAL $(pwd) $(stty size)>"\n')
      yield* waitFor(() => expect(text()).toContain(`<xterm-256color 1 ${realpathSync(directory)} 11 99>`))
      expect(yield* pty.get(info.id)).toEqual(info)
      expect(events).toEqual([
        { type: "pty.created", data: { info }, location: { directory } },
        { type: "pty.updated", data: { info }, location: { directory } },
      ])
    }).pipe(Effect.provide(layer))
  })

  it.live("replay from the position where a client stopped", () =>
    Effect.gen(function* () {
      const pty = yield* Pty.Service
      const { id } = yield* pty.create(
        script("awk 'BEGIN { for (i = 1; i <= 300000; i++) printf \"%10d\", i }'; read x"),
      )
      const replayFrom = (cursor?: number) =>
        Effect.map(pty.attach(id, { cursor, ...client() }), (attachment) => {
          attachment.detach()
          return attachment
        })
      while ((yield* replayFrom()).cursor < 3_000_000) yield* Effect.sleep(20)
      const start = yield* replayFrom(0)
      expect([start.cursor, start.replay.length]).toEqual([3_000_000, 2_097_152])
      expect(start.replay.endsWith("    299999    300000")).toBe(true)
      expect((yield* replayFrom(2_999_990)).replay).toBe("    300000")
      expect((yield* replayFrom(-1)).replay).toBe("")
    }).pipe(Effect.provide(world().layer)),
  )

  it.live("hold back what a client hears until it is ready, the end included", () => {
    const { types, layer } = world()
    return Effect.gen(function* () {
      const pty = yield* Pty.Service
      const { id } = yield* pty.create(script("printf ready; read x; printf done; exit 3"))
      const [early, late, broken] = [client(), client(), client()]
      const first = yield* pty.attach(id, early)
      first.activate()
      yield* waitFor(() => expect(early.text()).toBe("ready"))
      const failing = yield* pty.attach(id, {
        ...broken,
        onData: (chunk) => {
          broken.onData(chunk)
          throw new Error("gone")
        },
      })
      failing.activate()
      const second = yield* pty.attach(id, late)
      expect(second.replay).toBe("ready")
      yield* pty.write(id, "\n")
      yield* waitFor(() => expect(early.heard.at(-1)).toEqual({ exitCode: 3 }))
      expect([late.heard, broken.heard.length]).toEqual([[], 1])
      second.activate()
      expect([late.text(), late.heard.at(-1)]).toEqual(["\r\ndone", { exitCode: 3 }])

      expect(yield* pty.get(id)).toMatchObject({ status: "exited", exitCode: 3 })
      expect((yield* Effect.flip(pty.attach(id, late)))._tag).toBe("Pty.ExitedError")
      yield* pty.write(id, "ignored")
      yield* waitFor(() => expect(types().at(-1)).toEqual(["pty.exited", id]))
      yield* pty.remove(id)
      expect(types().at(-1)).toEqual(["pty.deleted", id])
      expect((yield* Effect.flip(pty.get(id)))._tag).toBe("Pty.NotFoundError")
    }).pipe(Effect.provide(layer))
  })

  it.live("are kept after their end until there are too many", () => {
    const { types, layer } = world()
    return Effect.gen(function* () {
      const pty = yield* Pty.Service
      const running = yield* pty.create(script("read x"))
      const ids: Array<string> = []
      for (let count = 0; count <= Pty.EXITED_LIMIT; count++) {
        const { id } = yield* pty.create(script("exit"))
        ids.push(id)
        yield* waitFor(() => expect(types()).toContainEqual(["pty.exited", id]))
      }
      yield* waitFor(() =>
        expect(types().slice(-2)).toEqual([
          ["pty.exited", ids.at(-1)],
          ["pty.deleted", ids[0]],
        ]),
      )
      expect((yield* pty.list()).map(({ id }) => id)).toEqual([running.id, ...ids.slice(1)])
    }).pipe(Effect.provide(layer))
  })

  it.live("end with their location, without a word", () => {
    const { types, layer } = world()
    const listener = client()
    let pid = 0
    return Effect.gen(function* () {
      yield* Effect.gen(function* () {
        const pty = yield* Pty.Service
        const info = yield* pty.create(script("read x"))
        pid = info.pid
        const attachment = yield* pty.attach(info.id, listener)
        attachment.activate()
      }).pipe(Effect.provide(layer))
      expect(listener.heard).toEqual([{}])
      yield* waitFor(() => expect(() => process.kill(pid, 0)).toThrow())
      yield* Effect.promise(() => sleep(50))
      expect(types()).toEqual([["pty.created", "info"]])
    })
  })
})

it("gives terminals their own variables over the given ones", () => {
  const given = { TERM: "dumb", LANG: "de", A: "1" }
  expect(Pty.environment({ A: "0", B: "2" }, given, "linux")).toEqual({
    A: "1",
    B: "2",
    LANG: "de",
    TERM: "xterm-256color",
    ZODEZIDEZ_TERMINAL: "1",
  })
  expect(Pty.environment({}, given, "win32")).toMatchObject({ LC_ALL: "C.UTF-8", LC_CTYPE: "C.UTF-8", LANG: "C.UTF-8" })
})
