/*
 * Runs the whole service against real server processes, mostly a small script from the testing
 * folder. Configuration and events are replaced by mocks, and each run gets a project directory as
 * its instance, whose disposal has to end the servers. Most tests use real time, because processes
 * need it to start and to stop; one moves a test clock to get past the time budget. Files are
 * written to disk first and then announced, as the service reads them from there.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, symlinkSync, writeFileSync } from "node:fs"
import { createRequire } from "node:module"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { pathToFileURL } from "node:url"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { isRunning } from "@zodezidez/core/testing/is-running"
import { Effect, Fiber, Layer } from "effect"
import { TestClock } from "effect/testing"
import { describe, expect } from "vitest"
import * as Config from "../config/config.ts"
import type { InstanceContext } from "../effect/instance-context.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import { disposeInstance } from "../effect/instance-registry.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import { usePrograms } from "../testing/folder.ts"
import { until } from "../testing/lsp/client.ts"
import * as Diagnostic from "./diagnostic.ts"
import * as LSP from "./lsp.ts"

interface Options {
  readonly lsp: Config.Info["lsp"]
  /**
   * Given only when the test has to prepare the project before the service starts.
   */
  readonly directory?: string
  /**
   * Filled with the type of each published event, for tests that count them.
   */
  readonly events?: Array<string>
}

const emptyProject = () => mkdtempSync(join(tmpdir(), "lsp-"))

/** Runs a test with the service, in a project directory of its own. */
const run = <A, E>(
  { lsp, directory = emptyProject(), events = [] }: Options,
  body: (lsp: LSP.Interface, directory: string) => Effect.Effect<A, E>,
) =>
  Effect.flatMap(LSP.Service, (service) => body(service, directory)).pipe(
    Effect.provide(
      LayerNode.compile(LSP.node, [
        [Config.node, Layer.mock(Config.Service, { get: () => Effect.succeed({ lsp }) })],
        [
          EventV2Bridge.node,
          Layer.mock(EventV2Bridge.Service, {
            // The number that push gives back is of no use to callers; any makes it fit the mocked
            // signature.
            publish: ({ type }) => Effect.sync((): any => events.push(type)),
          }),
        ],
      ]),
    ),
    Effect.provideService(InstanceRef, { directory, worktree: "/", project: {} } as InstanceContext),
  )

/**
 * The arguments go to the script and choose how it behaves, as "deaf" does below. The extensions
 * are necessary, since the catalogue has none to offer for these ids.
 */
const testServer = (...args: ReadonlyArray<string>) => ({
  command: [process.execPath, join(import.meta.dirname, "../testing/lsp/server.ts"), ...args],
  extensions: [".txt"],
})

/** Writes a file the way that the agent's tools do, and gives what they would tell the agent. */
const write = Effect.fnUntraced(function* (lsp: LSP.Interface, file: string, text: string) {
  writeFileSync(file, text)
  // With a mode the call waits for the server's verdict; without one the next line could still
  // read what was said about the previous text.
  yield* lsp.touchFile(file, "document")
  // A file that no server has spoken about counts as one without errors and gives an empty text.
  return Diagnostic.report(file, (yield* lsp.diagnostics())[file] ?? [])
})

/** The process that finds fault with a file. */
const serverOf = (lsp: LSP.Interface, file: string) =>
  Effect.map(lsp.diagnostics(), (diagnostics) => Number(diagnostics[file]![0]!.source))

describe("a project with TypeScript 7", () => {
  it.live("learns of a type error, and that it is gone after the next change", () => {
    // Other servers for TypeScript may be installed on this machine.
    usePrograms({ node: `exec "${process.execPath}" "$@"` })
    const directory = emptyProject()
    writeFileSync(join(directory, "tsconfig.json"), "{}")
    mkdirSync(join(directory, "node_modules"))
    const typescript = dirname(createRequire(import.meta.url).resolve("typescript/package.json"))
    // The project finds this repository's own TypeScript through the link, so nothing has to be
    // installed for the test.
    symlinkSync(typescript, join(directory, "node_modules", "typescript"))
    return run({ lsp: true, directory }, (lsp) =>
      Effect.gen(function* () {
        const file = join(directory, "a.ts")
        expect(yield* write(lsp, file, 'const a: number = "text"\n')).toContain("ERROR [1:7] Type 'string' is not")
        expect(yield* write(lsp, file, "const a: number = 1\n")).toBe("")
        // The server works on the instance's directory itself, so the relative root is empty.
        expect(yield* lsp.status()).toEqual([{ id: "typescript", name: "typescript", root: "", status: "connected" }])
      }),
    )
  })
})

describe("a server", () => {
  it.live("that was killed delays nothing and leaves no error behind", () => {
    const events: Array<string> = []
    return run({ lsp: { test: testServer() }, events }, (lsp, directory) =>
      Effect.gen(function* () {
        const file = join(directory, "a.txt")
        expect(yield* write(lsp, file, "wrong")).toContain("ERROR [1:1] wrong")
        expect(events).toEqual(["lsp.updated"])
        // The test server puts its process id in the source of a diagnostic. SIGKILL can't be
        // caught, so the server has no chance to say goodbye.
        process.kill(yield* serverOf(lsp, file), "SIGKILL")
        // The old diagnostics have to go together with the client, or the report would still show
        // the first error.
        expect(yield* write(lsp, file, "wrong again")).toBe("")
        expect(yield* lsp.status()).toEqual([])
        // The file has no other server, and the dead one is no longer offered for it.
        expect(yield* lsp.hasClients(file)).toBe(false)
        // One event for the server's arrival and one for its end.
        expect(events).toEqual(["lsp.updated", "lsp.updated"])
      }),
    )
  })

  it.live("is started once for files that need it at the same time, and ends with the instance", () =>
    run({ lsp: { test: testServer() } }, (lsp, directory) =>
      Effect.gen(function* () {
        const files = ["a.txt", "b.txt", "c.txt"].map((name) => join(directory, name))
        // All three ask before any server is running, so they have to share one start.
        yield* Effect.forEach(files, (file) => write(lsp, file, "wrong"), { concurrency: "unbounded" })
        expect(yield* lsp.status()).toHaveLength(1)
        expect(Object.keys(yield* lsp.diagnostics()).sort()).toEqual(files)
        const pid = yield* serverOf(lsp, files[0]!)
        yield* Effect.promise(() => disposeInstance(directory))
        // Disposal and the end of the process needn't coincide, so this polls until the process is
        // gone.
        yield* Effect.promise(() => until(() => !isRunning(pid)))
      }),
    ),
  )

  it.live("that has not answered yet when the instance ends is stopped", () => {
    const note = join(emptyProject(), "pid")
    // Notes its process id and never answers initialize. The interval keeps the process alive, so
    // it ends only when it is stopped from outside.
    const script = `require("fs").writeFileSync(${JSON.stringify(note)}, String(process.pid)); setInterval(() => {}, 1000)`
    const silent = { command: [process.execPath, "-e", script], extensions: [".txt"] }
    return run({ lsp: { silent } }, (lsp, directory) =>
      Effect.gen(function* () {
        const file = join(directory, "a.txt")
        // Forked because the write can't finish while the server is still being initialised.
        const touch = yield* Effect.forkChild(write(lsp, file, "wrong"))
        // The note can exist for a moment before it has any content, so both are checked.
        yield* Effect.promise(() => until(() => existsSync(note) && readFileSync(note, "utf8") !== ""))
        yield* Effect.promise(() => disposeInstance(directory))
        // The interrupted start reaches the writer as a file without errors, not as a failure.
        expect(yield* Fiber.join(touch)).toBe("")
        yield* Effect.promise(() => until(() => !isRunning(Number(readFileSync(note, "utf8")))))
      }),
    )
  })

  it.effect("that doesn't read what it is sent holds up a change no longer than the budget", () =>
    run({ lsp: { deaf: testServer("deaf"), broken: testServer("broken") } }, (lsp, directory) =>
      Effect.gen(function* () {
        const file = join(directory, "a.txt")
        // Five million characters are far more than a pipe holds, so sending them gets stuck when
        // nobody reads.
        writeFileSync(file, "wrong".repeat(1_000_000))
        // Answered from the configuration alone; no process is running at this point.
        expect(yield* lsp.hasClients(file)).toBe(true)
        const touch = yield* Effect.forkChild(lsp.touchFile(file, "document"))
        // Its process has to come up in real time.
        const isUp = Effect.map(lsp.status(), (list) => list.length === 1)
        while (!(yield* isUp)) yield* Effect.promise(() => new Promise((resolve) => setTimeout(resolve, 10)))
        // Gives the sending real time to begin and get stuck. The test clock stands still
        // meanwhile, so no budget runs out.
        yield* Effect.promise(() => new Promise((resolve) => setTimeout(resolve, 300)))
        // The poll gives undefined as long as the fiber is running.
        expect(touch.pollUnsafe()).toBeUndefined()
        // On a busy machine the wait begins later than this.
        while (!touch.pollUnsafe()) {
          // A timeout counts from the moment it is set, so one big step could come too early.
          // Small steps are repeated until the fiber ends.
          yield* TestClock.adjust(5000)
          yield* Effect.promise(() => new Promise((resolve) => setTimeout(resolve, 10)))
        }
        // Joining would pass on a failure, so this also shows that the touch ended without one.
        yield* Fiber.join(touch)
      }),
    ),
  )
})

it.live("questions go to every server of a file, and failures count as no answer", () =>
  run({ lsp: { one: testServer("one"), two: testServer("two"), broken: testServer("broken") } }, (lsp, directory) =>
    Effect.gen(function* () {
      const file = join(directory, "a.txt")
      const uri = pathToFileURL(file).href
      const position = { file, line: 0, character: 0 }
      // The broken server adds no entry, not even null, because it never became a client.
      expect(yield* lsp.hover(position)).toEqual([{ contents: "one" }, { contents: "two" }])
      // Joined answers drop the nulls, so one place remains although two servers were asked.
      expect(yield* lsp.definition(position)).toMatchObject([{ uri }])
      expect(yield* lsp.references(position)).toEqual([])
      expect(yield* lsp.documentSymbol(uri)).toEqual([])
      // The call hierarchy is followed from the first item that a server prepares.
      expect(yield* lsp.incomingCalls(position)).toEqual([{ from: { name: "first" } }])
      const symbols = yield* lsp.workspaceSymbol("f")
      // Each server gives at most ten symbols, so index 10 is where the second server's begin. The
      // slice shows the seam: the last two of one, then the first two of the other.
      expect(symbols.map(({ name }) => name).slice(8, 12)).toEqual(["f17", "f19", "f1", "f3"])
      expect(symbols).toHaveLength(20)
      // A file outside the project starts nothing and is not asked about.
      expect(yield* lsp.hover({ ...position, file: "/elsewhere/a.txt" })).toEqual([])
    }),
  ),
)

it.live("without the setting there are no servers", () =>
  run({ lsp: undefined }, (lsp, directory) =>
    Effect.gen(function* () {
      const file = join(directory, "a.ts")
      // Touching a file has to work without any server, as the agent's tools do it for every
      // write.
      expect(yield* write(lsp, file, "")).toBe("")
      expect([yield* lsp.status(), yield* lsp.diagnostics(), yield* lsp.hasClients(file)]).toEqual([[], {}, false])
    }),
  ),
)
