/*
 * Checks what `define`, `init` and `unlessAborted` put around the work of a tool. A small echo
 * tool is made ready with test services and then called as the model would call it, so that
 * arguments pass through decoding, the permission request, execution and shortening in that order.
 * The requests and steps that took place are gathered in arrays, which shows also what did not
 * happen.
 */
import { it } from "@effect/vitest"
import { Effect, Layer, Schema } from "effect"
import { describe, expect } from "vitest"
import * as Agent from "../agent/agent.ts"
import { toolContext, toolServices } from "../testing/tool.ts"
import * as Tool from "./tool.ts"
import * as Truncate from "./truncate.ts"

/** A tool that repeats a text. It asks first. */
const echo = (metadata: Tool.Metadata = {}) =>
  Tool.define(
    "echo",
    Effect.succeed({
      description: "Says it again",
      parameters: Schema.Struct({
        text: Schema.String,
        times: Schema.Int.pipe(Schema.withDecodingDefaultKey(Effect.succeed(2))),
      }),
      // The result is given only once the request has succeeded, so a recorded request shows that
      // execution was reached.
      execute: ({ text, times }, context) =>
        Effect.as(context.ask({ permission: "echo", patterns: [text], always: [], metadata: {} }), {
          title: text,
          output: text.repeat(times),
          metadata,
        }),
    }),
  )

const ready = (metadata?: Tool.Metadata) => Effect.flatMap(echo(metadata), Tool.init).pipe(Effect.provide(toolServices))

describe("a call", () => {
  const shortening = Layer.mergeAll(
    Layer.mock(Truncate.Service, {
      // The mock leaves its mark in the text: the first three characters, then the number of rules
      // of the agent it was given. Without the agent, the number would read "undefined".
      output: (text, _options, agent) =>
        Effect.succeed({
          content: `${text.slice(0, 3)} for ${agent?.permission.length}`,
          truncated: true,
          outputPath: "/whole",
        }),
    }),
    Layer.mock(Agent.Service, {
      get: (name) => Effect.succeed({ name, mode: "primary", permission: [], options: {} }),
    }),
  )

  it.effect("gets checked arguments with their defaults, and its output is shortened for its agent", () =>
    Effect.gen(function* () {
      const tool = yield* Effect.flatMap(echo({ own: 1 }), Tool.init)
      expect([echo().id, tool.id]).toEqual(["echo", "echo"])
      // `surplus` is not in the schema and is dropped without an error. `times` is missing and
      // becomes 2, so the tool gives "abab", which the mock cuts to "aba for 0". The tool's own
      // metadata stays beside what the shortening adds.
      expect(yield* tool.execute({ text: "ab", surplus: true }, toolContext())).toEqual({
        title: "ab",
        output: "aba for 0",
        metadata: { own: 1, truncated: true, outputPath: "/whole" },
      })
    }).pipe(Effect.provide(shortening)),
  )

  it.effect("keeps its output when the tool did the shortening", () =>
    Effect.gen(function* () {
      // The mere presence of `truncated` counts, even when false. Otherwise the mock would have
      // turned "longlong" into "lon for 0".
      const tool = yield* Effect.flatMap(echo({ truncated: false }), Tool.init)
      const result = yield* tool.execute({ text: "long" }, toolContext())
      expect(result).toMatchObject({ output: "longlong", metadata: { truncated: false } })
    }).pipe(Effect.provide(shortening)),
  )

  it.effect("with unfit arguments fails before the tool runs, and says all that is wrong", () =>
    Effect.gen(function* () {
      const asked: Array<Tool.PermissionRequest> = []
      // Two things are wrong at once: `text` is missing and `times` is a string. Both must be
      // named, which needs decoding to go on after the first error.
      const error = yield* Effect.flip((yield* ready()).execute({ times: "x" }, toolContext({}, asked)))
      expect(error.message).toMatch(/^The echo tool was called with invalid arguments: .*text.*times.*\.\nPlease/s)
      expect(asked).toEqual([])
    }),
  )
})

describe("work that ends with its call", () => {
  // `AbortSignal.timeout` runs on the platform's real timer, which a test clock does not move,
  // hence the live test.
  it.live("is interrupted when the call is aborted, and not begun after that", () =>
    Effect.gen(function* () {
      const done: Array<string> = []
      const log = (text: string) => Effect.sync(() => void done.push(text))
      // This work never finishes by itself, so only the abort can end it.
      const work = Effect.andThen(
        log("begun"),
        Effect.onInterrupt(Effect.never, () => log("interrupted")),
      )
      const run = (abort: AbortSignal) => Effect.flip(Tool.unlessAborted({ abort }, work))
      // The runs follow one another. The first signal fires after 20 ms, while the work is under
      // way; the second has fired beforehand, so the log holds a single "begun".
      const errors = [yield* run(AbortSignal.timeout(20)), yield* run(AbortSignal.abort())]
      expect(errors.map(({ message }) => message)).toEqual(Array(2).fill("Tool execution aborted"))
      expect(done).toEqual(["begun", "interrupted"])
    }),
  )
})
