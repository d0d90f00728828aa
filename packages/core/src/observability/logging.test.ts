/*
 * Checks the text of log lines, the settings read from the environment, and the life of the log
 * file. `lineOf` runs one log effect with a formatter that collects lines instead of writing them,
 * and insists on exactly one. The file test writes to real files in the temporary directory, since
 * it is about descriptors.
 */
import { readFileSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Cause, Effect, Exit, Logger, Scope } from "effect"
import { afterEach, describe, expect, vi } from "vitest"
import { fileLogger, formatter, loggers, minimumLogLevel } from "./logging.ts"

afterEach(() => vi.unstubAllEnvs())

const lineOf = (log: Effect.Effect<void>) =>
  Effect.gen(function* () {
    const lines: Array<string> = []
    yield* log.pipe(Effect.provide(Logger.layer([Logger.map(formatter("0a1b2c3d"), (line) => lines.push(line))])))
    expect(lines.length).toBe(1)
    return lines[0]!
  })

const loop: Record<string, unknown> = { name: "loop" }
// A true cycle: `flatten` has to stop at the second meeting or it would recurse without end.
loop.self = loop
const shared = { x: 1 }

describe("a log line", () => {
  it.effect("begins with time, level and run, and ends with cause, spans and annotations", () =>
    Effect.gen(function* () {
      const log = Effect.logWarning("two words", { a: 1 }, Cause.fail("reason")).pipe(
        Effect.withLogSpan("span"),
        Effect.annotateLogs({ sessionID: "ses_1", "a b": "=" }),
      )
      // The test clock stands at 0, hence the 1970 timestamp and a span of 0 ms. Values are quoted
      // where needed but keys are not, so `a b` appears as it is.
      expect(yield* lineOf(log)).toMatch(
        /^timestamp=1970-01-01T00:00:00.000Z level=WARN run=0a1b2c3d message="two words" a=1 cause=".*reason.*" span=0 sessionID=ses_1 a b="="$/,
      )
    }),
  )

  // Nested records become dotted paths, while arrays stay whole. In the row with `shared`, `b`
  // prints [Circular] although there is no cycle, because `flatten` marks every record it has met.
  // The next message starts with a fresh set, so `c.x=1` is written out.
  it.effect.each<[messages: Array<unknown>, pairs: string]>([
    [["one", "two"], "message=one message=two"],
    [["text", { a: { b: 1 }, c: [1, 2], d: true }], "message=text a.b=1 c=[1,2] d=true"],
    [[{ a: {} }, {}], "a={}"],
    [
      ["", 'a"b', "a\\b", "a=b", "a\nb"],
      String.raw`message="" message="a\"b" message="a\\b" message="a=b" message="a\nb"`,
    ],
    [[loop], "name=loop self=[Circular]"],
    [[{ a: shared, b: shared }, { c: shared }], "a.x=1 b=[Circular] c.x=1"],
    [[new Error("broken")], 'message="Error: broken"'],
  ])("%s", ([messages, pairs]) =>
    Effect.gen(function* () {
      // Cuts off everything up to the run, leaving just the pairs of the messages.
      expect((yield* lineOf(Effect.log(...messages))).replace(/^.* run=\S+ /, "")).toBe(pairs)
    }),
  )
})

// Case does not matter, but the names must match the table: "warning" and "trace" are not in it
// and fall back to Info.
it.each([
  ["debug", "Debug"],
  ["ERROR", "Error"],
  ["warning", "Info"],
  ["trace", "Info"],
  ["", "Info"],
])("the level %j writes from %s upwards", (text, level) => {
  vi.stubEnv("ZODEZIDEZ_LOG_LEVEL", text)
  expect(minimumLogLevel()).toBe(level)
})

it("prints to standard error for exactly 1", () => {
  const outputs = ["1", "true"].map((value) => {
    vi.stubEnv("ZODEZIDEZ_PRINT_LOGS", value)
    return loggers().length
  })
  expect(outputs).toEqual([2, 1])
})

it.effect("the file logger appends, and is silent once its scope has closed", () =>
  Effect.gen(function* () {
    const path = join(tmpdir(), "a.log")
    // This line must survive, which shows that the file is opened for appending.
    writeFileSync(path, "before\n")
    const scope = yield* Scope.make()
    const logger = Logger.layer([yield* Scope.provide(fileLogger(path, "run"), scope)])
    yield* Effect.provide(Effect.log("first"), logger)
    expect(readFileSync(path, "utf8")).toMatch(/^before\n\S+ level=INFO run=run message=first\n$/)
    yield* Scope.close(scope, Exit.void)
    // The next file to be opened gets the number of the closed one.
    const other = yield* fileLogger(join(tmpdir(), "b.log"), "other")
    // Without the `open` flag this could land in b.log, and the match below, anchored at both
    // ends, would fail on the extra line.
    yield* Effect.provide(Effect.log("late"), logger)
    yield* Effect.provide(Effect.log("own"), Logger.layer([other]))
    expect(readFileSync(join(tmpdir(), "b.log"), "utf8")).toMatch(/^\S+ level=INFO run=other message=own\n$/)
  }),
)
