/*
 * Drives one client against a fake server and checks the messages in the order in which they
 * arrive. The tests share a temporary directory that is made when the module loads, so files
 * written by one test are still there for the next. Two tests for plain functions stand between
 * those that need a connection: how a section is found in the settings, and where a text ends.
 */
import { mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { TestClock } from "effect/testing"
import { describe, expect } from "vitest"
import { fakeServer, until } from "../testing/lsp/client.ts"
import * as Client from "./client.ts"
import { endPosition } from "./client-documents.ts"

const directory = mkdtempSync(join(tmpdir(), "client-"))
const root = join(directory, "package")
/**
 * Gives an effect that has not run yet, so a test can still replace the server's request handlers
 * before the client connects.
 */
const create = ({ handle }: ReturnType<typeof fakeServer>) =>
  Client.create({ serverID: "fake", server: handle, root, directory })

describe("initialisation", () => {
  it.effect("introduces itself and answers the server's questions", () =>
    Effect.gen(function* () {
      const server = fakeServer({}, { a: { b: 1 } })
      yield* create(server)
      const settings = { a: { b: 1 } }
      const folder = { name: "workspace", uri: pathToFileURL(root).href }
      expect(server.received[0]!.params).toMatchObject({
        rootUri: folder.uri,
        processId: process.pid,
        workspaceFolders: [folder],
        initializationOptions: settings,
      })
      // Notifications get no answer, so the client can be ready before the server has read them.
      // The three are initialize and the two below.
      yield* Effect.promise(() => until(() => server.received.length === 3))
      expect(server.received.slice(1)).toEqual([
        { method: "initialized", params: {} },
        { method: "workspace/didChangeConfiguration", params: { settings } },
      ])
      const ask = (method: string, params: object) =>
        Effect.promise(() => server.connection.sendRequest(method, params))
      expect(yield* ask("workspace/workspaceFolders", {})).toEqual([folder])
      // Answers keep the order of the items: "a.b" leads to 1, and "a.c" has no value, which the
      // protocol side sees as null.
      expect(yield* ask("workspace/configuration", { items: [{ section: "a.b" }, { section: "a.c" }] })).toEqual([
        1,
        null,
      ])
    }),
  )

  it.effect("gives up on a server that never answers", () =>
    Effect.gen(function* () {
      const server = fakeServer()
      // A promise that never settles leaves the timeout as the only way out.
      server.connection.onRequest("initialize", () => new Promise(() => {}))
      const creation = yield* Effect.forkChild(Effect.flip(create(server)))
      // Moves the test clock by exactly INITIALIZE_TIMEOUT_MS, so nobody waits in real time.
      yield* TestClock.adjust("45 seconds")
      const error = yield* Fiber.join(creation)
      expect(error).toMatchObject({ _tag: "LSPInitializeError", serverID: "fake" })
      expect(error.cause).toEqual(new Error("Operation timed out after 45000ms"))
    }),
  )

  it.effect("fails at once when the server ends", () =>
    Effect.gen(function* () {
      const server = fakeServer()
      // The closed connection has to reject the pending request. The test clock is not moved here,
      // so the timeout can't be what ends it.
      server.connection.onRequest("initialize", () => {
        server.kill()
        return new Promise(() => {})
      })
      expect(yield* Effect.flip(create(server))).toBeInstanceOf(Client.InitializeError)
    }),
  )
})

// An empty or absent section gives the whole settings. A value of 0 is found and not taken for
// nothing, but "a.b.c" would have to look inside that 0 and gives null. Indexes work on arrays,
// and inherited names such as "constructor" don't count.
it.each([
  [undefined, "a", null],
  [{ a: { b: 0 } }, undefined, { a: { b: 0 } }],
  [{ a: { b: 0 } }, "", { a: { b: 0 } }],
  [{ a: { b: 0 } }, "a.b", 0],
  [{ a: { b: 0 } }, "a.b.c", null],
  [{ a: ["x"] }, "a.0", "x"],
  [{ a: {} }, "a.constructor", null],
])("finds in the settings %j for section %j: %j", (settings, section, value) => {
  expect(Client.configuration(settings, section)).toEqual(value)
})

it.each([
  ["", 0, 0],
  ["a\r\nbc", 1, 2],
  ["a\rb\n", 2, 0],
])("finds the end of %j", (text, line, character) => {
  expect(endPosition(text)).toEqual({ line, character })
})

describe("documents", () => {
  it.effect("are opened once and then refreshed from disk", () =>
    Effect.gen(function* () {
      const server = fakeServer({ textDocumentSync: { change: 2 } })
      const client = yield* create(server)
      const path = join(directory, "a.d.ts")
      writeFileSync(path, "a\r\nbc")
      // Two at once, of which one is named relative to the instance's directory.
      const open = (path: string) => client.notify.open({ path })
      // Both paths resolve to the same file, whose lock puts the calls in a row: the first opens
      // version 0, the second sends version 1.
      expect(yield* Effect.all([open(path), open("a.d.ts")], { concurrency: 2 })).toEqual([0, 1])
      writeFileSync(path, "new")
      expect(yield* open(path)).toBe(2)
      // Two messages from the introduction, as there are no settings to send, and two for each of
      // the three opens.
      yield* Effect.promise(() => until(() => server.received.length === 8))
      const uri = pathToFileURL(path).href
      const watched = (type: number) => ({
        method: "workspace/didChangeWatchedFiles",
        params: { changes: [{ uri, type }] },
      })
      // The range covers the text that the server had before. That is "a\r\nbc" both times, so the
      // end is 1, 2 even when "new" is sent.
      const changed = (version: number, text: string) => ({
        method: "textDocument/didChange",
        params: {
          textDocument: { uri, version },
          contentChanges: [{ range: { start: { line: 0, character: 0 }, end: { line: 1, character: 2 } }, text }],
        },
      })
      expect(server.received.slice(2)).toEqual([
        watched(1),
        {
          method: "textDocument/didOpen",
          params: { textDocument: { uri, languageId: "typescript", version: 0, text: "a\r\nbc" } },
        },
        watched(2),
        changed(1, "a\r\nbc"),
        watched(2),
        changed(2, "new"),
      ])
    }),
  )

  it.effect("that can't be read are not sent", () =>
    Effect.gen(function* () {
      const server = fakeServer()
      const client = yield* create(server)
      // The file is read before anything is recorded, so a failed read uses up no version and the
      // next open starts at 0.
      expect(yield* Effect.flip(client.notify.open({ path: "missing" }))).toMatchObject({ code: "ENOENT" })
      writeFileSync(join(directory, "missing"), "")
      expect(yield* client.notify.open({ path: "missing" })).toBe(0)
    }),
  )
})
