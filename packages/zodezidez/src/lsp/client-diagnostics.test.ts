/*
 * Drives a client against a fake language server and checks how long a wait for diagnostics lasts
 * and what the client holds afterwards. Time is a test clock that moves only when a test adjusts
 * it, while messages travel in real turns of the event loop, so each step first lets messages
 * settle and then moves the clock. The first group covers servers that push on their own, the
 * second those that answer questions, including ones that register late or answer late.
 */
import { pathToFileURL } from "node:url"
import { it } from "@effect/vitest"
import { Clock, Effect, Fiber } from "effect"
import { TestClock } from "effect/testing"
import { describe, expect } from "vitest"
import { fakeServer, until } from "../testing/lsp/client.ts"
import * as Client from "./client.ts"

const uri = (path: string) => pathToFileURL(path).href
/**
 * Two problems with the same message are equal in every field, which lets the tests below produce
 * duplicates.
 */
const problem = (message: string) => ({
  range: { start: { line: 0, character: 0 }, end: { line: 0, character: 1 } },
  severity: 1,
  message,
})
const create = ({ handle }: ReturnType<typeof fakeServer>, serverID = "fake") =>
  Client.create({ serverID, server: handle, root: "/p", directory: "/p" })

/** Gives messages the time to arrive; the test's clock stands still meanwhile. */
const settle = Effect.promise(async () => {
  // Real event loop turns, because a message and the fibers it wakes need several of them.
  // Adjusting the test clock alone would deliver nothing.
  for (let round = 0; round < 20; round++) await new Promise((resolve) => setImmediate(resolve))
})

interface Push {
  /**
   * Milliseconds from the start of the wait, in multiples of the step of 50; another positive
   * value would never be sent. Any negative value means before the wait.
   */
  readonly at: number
  readonly version?: number
}

/** How long a wait for version 1 of a file takes while the server pushes. */
const duration = Effect.fnUntraced(function* (
  server: ReturnType<typeof fakeServer>,
  client: Client.LSPClient,
  mode: "document" | "full",
  pushes: ReadonlyArray<Push> = [],
) {
  // Results are multiples of this, so the debounce of 150 and the budget of 5000 can be hit
  // exactly.
  const step = 50
  // What came before the wait.
  const push = ({ version }: Push) =>
    Effect.promise(() =>
      server.connection.sendNotification("textDocument/publishDiagnostics", {
        uri: uri("/p/a.ts"),
        ...(version !== undefined && { version }),
        diagnostics: [problem("pushed")],
      }),
    )
  yield* Effect.forEach(
    pushes.filter(({ at }) => at < 0),
    push,
  )
  yield* settle
  // Puts the early pushes 50 ms before the wait. Without this gap they would carry the same time
  // as after, and one without a version would count as fresh.
  yield* TestClock.adjust(step)
  const after = yield* Clock.currentTimeMillis
  const wait = yield* Effect.forkChild(client.waitForDiagnostics({ path: "a.ts", version: 1, mode, after }))
  for (let time = 0; ; time += step) {
    // Lets the wait act on the new time before a push of the same moment is sent; the second
    // settle lets that push arrive before the wait is polled.
    yield* settle
    yield* Effect.forEach(
      pushes.filter(({ at }) => at === time),
      push,
    )
    yield* settle
    // Gives undefined while the fiber still runs.
    if (wait.pollUnsafe()) return time
    yield* TestClock.adjust(step)
  }
})

describe("a server that only pushes", () => {
  // Each row holds a name, the server's ID, the pushes and the expected duration. A fresh push
  // ends the wait 150 ms later: pushes at 100 and 150 give 300. The one before the wait came at
  // -50, hence 100. Version 2 at 150 does not extend the quiet time begun by version 1 at 100,
  // hence 250. For "typescript" the first push wakes nobody, so only the one at 500 counts, hence
  // 650.
  it.effect.each<readonly [string, string, ReadonlyArray<Push>, number]>([
    ["never", "fake", [], 5000],
    ["twice", "fake", [{ at: 100 }, { at: 150 }], 300],
    ["the right version before the wait", "fake", [{ at: -1, version: 1 }], 100],
    ["no version before the wait", "fake", [{ at: -1 }], 5000],
    ["another version", "fake", [{ at: 100, version: 0 }], 5000],
    [
      "another version after the right one",
      "fake",
      [
        { at: 100, version: 1 },
        { at: 150, version: 2 },
      ],
      250,
    ],
    ["first a preliminary result", "typescript", [{ at: 100 }], 5000],
    ["a preliminary result and the real one", "typescript", [{ at: 100 }, { at: 500 }], 650],
  ])("pushes %s", ([, serverID, pushes, expected]) =>
    Effect.gen(function* () {
      const server = fakeServer()
      const client = yield* create(server, serverID)
      expect(yield* duration(server, client, "document", pushes)).toBe(expected)
    }),
  )

  it.effect("is not waited for once it is gone", () =>
    Effect.gen(function* () {
      const server = fakeServer({ diagnosticProvider: {} })
      const client = yield* create(server)
      server.connection.onRequest("textDocument/diagnostic", () => {
        server.kill()
        // Never answers, so a wait that missed the server's end would sit out the request's 3000
        // ms and then the rest of its 5000.
        return new Promise(() => {})
      })
      expect(yield* duration(server, client, "document")).toBe(0)
    }),
  )
})

describe("a server that can be asked", () => {
  it.effect("ends the wait with its answer, which replaces the one before", () =>
    Effect.gen(function* () {
      const server = fakeServer({ diagnosticProvider: { workspaceDiagnostics: false } })
      const client = yield* create(server)
      let items = [problem("pulled"), problem("pushed"), problem("pulled")]
      server.connection.onRequest("textDocument/diagnostic", (params) => {
        expect(params).toEqual({ textDocument: { uri: uri("/p/a.ts") } })
        return { kind: "full", items, relatedDocuments: { [uri("/p/b.ts")]: { items: [problem("related")] } } }
      })
      // The push goes to a store of its own and comes first in the merged list. The pull's
      // "pushed" and its second "pulled" are then dropped as duplicates.
      expect(yield* duration(server, client, "document", [{ at: -1 }])).toBe(0)
      expect([...client.diagnostics]).toEqual([
        ["/p/a.ts", [problem("pushed"), problem("pulled")]],
        ["/p/b.ts", [problem("related")]],
      ])
      // An empty list is still an answer: it ends the wait at once and clears what was pulled
      // before, but leaves the pushed problem alone.
      items = []
      expect(yield* duration(server, client, "document")).toBe(0)
      expect(client.diagnostics.get("/p/a.ts")).toEqual([problem("pushed")])
    }),
  )

  it.effect("is asked again when it registers while the wait is idle", () =>
    Effect.gen(function* () {
      const server = fakeServer()
      const client = yield* create(server)
      const register = (id: string, registerOptions: object) =>
        Effect.promise(() =>
          server.connection.sendRequest("client/registerCapability", {
            registrations: [{ id, method: "textDocument/diagnostic", registerOptions }],
          }),
        )
      const asked: Array<string> = []
      server.connection.onRequest("textDocument/diagnostic", ({ identifier = "" }) => {
        asked.push(identifier)
        return { items: [] }
      })
      server.connection.onRequest("workspace/diagnostic", () => ({
        items: [{ uri: uri("/p/b.ts"), items: [problem("elsewhere")] }],
      }))

      // Only the wait in mode "full" cares for the whole workspace.
      yield* register("1", { workspaceDiagnostics: true })
      // A registration for the workspace gives no document questions, so this wait has nothing to
      // ask and runs out its time.
      expect(yield* duration(server, client, "document")).toBe(5000)
      expect(yield* duration(server, client, "full")).toBe(0)
      expect(client.diagnostics.get("/p/b.ts")).toEqual([problem("elsewhere")])

      // Nobody moves the clock from here on, so the join below can finish only if the registration
      // wakes the wait.
      const wait = yield* Effect.forkChild(client.waitForDiagnostics({ path: "a.ts", version: 0, mode: "document" }))
      yield* settle
      yield* register("2", { identifier: "types" })
      yield* Fiber.join(wait)
      // Once a document registration exists, the question without an identifier is asked as well,
      // and first. Neither of the earlier waits asked about a document.
      expect(asked).toEqual(["", "types"])
    }),
  )

  it.effect("may answer late, but not about a text that is gone", () =>
    Effect.gen(function* () {
      const server = fakeServer()
      const client = yield* create(server)
      yield* Effect.promise(() =>
        server.connection.sendRequest("client/registerCapability", {
          registrations: [{ id: "1", method: "textDocument/diagnostic", registerOptions: { identifier: "slow" } }],
        }),
      )
      const late: Array<(answer: object) => void> = []
      let message = "first"
      // The plain question is answered at once and the "slow" one is held in late, one entry for
      // each pull.
      server.connection.onRequest("textDocument/diagnostic", ({ identifier }) =>
        identifier ? new Promise((resolve) => late.push(resolve)) : { items: [problem(message)] },
      )
      const messages = () => client.diagnostics.get("/p/a.ts")?.map((each) => each.message)

      // The plain answer finds a problem, which ends the wait while the slow question stays open
      // in the background.
      expect(yield* duration(server, client, "document")).toBe(0)
      message = "second"
      expect(yield* duration(server, client, "document")).toBe(0)
      // Belongs to the first pull, which the second has superseded, so it must not reach the
      // store. The clock has moved only 100 ms in all, so neither slow question has hit its limit
      // of 3000.
      late[0]!({ items: [problem("old")] })
      // Gives the outdated answer the time to do harm; without it the next check would pass before
      // the answer arrived.
      yield* settle
      expect(messages()).toEqual(["second"])
      // Belongs to the newest pull, so it is added to that pull's earlier answer and does not
      // replace it.
      late[1]!({ items: [problem("late")] })
      yield* Effect.promise(() => until(() => messages()!.length > 1))
      expect(messages()).toEqual(["second", "late"])
    }),
  )
})
