/*
 * Runs the real truncation service, with only the configuration mocked, and looks at both the text
 * for the model and the files on disk. The cases cover the limits, the end that is kept, the
 * advice for an agent, the fitting of results into a shared room, and the deletion of old files.
 * Time is moved by the test clock where age matters.
 */
import { existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import type { Rule } from "@zodezidez/schema/v1/permission"
import { Effect, Layer } from "effect"
import { TestClock } from "effect/testing"
import { describe, expect } from "vitest"
import * as Config from "../config/config.ts"
import * as Truncate from "./truncate.ts"

/**
 * The layer is provided around each body, so each run has a service of its own, but all of them
 * write to the same `Truncate.DIR`. Without a `get`, the configuration is empty and the usual
 * limits hold.
 */
const run = <A, E>(
  body: (truncate: Truncate.Interface) => Effect.Effect<A, E>,
  get: Config.Interface["get"] = () => Effect.succeed({}),
) =>
  Effect.flatMap(Truncate.Service, body).pipe(
    Effect.provide(LayerNode.compile(Truncate.node, [[Config.node, Layer.mock(Config.Service, { get })]])),
  )

/**
 * The final newline opens an empty last line, so this counts as 2001 lines, one over the usual
 * limit of 2000. Its 4000 bytes are far below the byte limit, so lines alone decide.
 */
const lines = "x\n".repeat(2000)

describe("output", () => {
  it.effect("that fits stays as it is", () =>
    run((truncate) =>
      Effect.gen(function* () {
        const text = lines.slice(0, -1)
        expect(yield* truncate.output(text)).toEqual({ content: text, truncated: false })
      }),
    ),
  )

  it.effect("that is too long is shortened, and kept whole in a file", () =>
    run((truncate) =>
      Effect.gen(function* () {
        const result = yield* truncate.output(lines)
        // Narrows the union, as only a shortened result has an `outputPath`.
        if (!result.truncated) return expect.fail("It was not shortened")
        expect([dirname(result.outputPath), readFileSync(result.outputPath, "utf8")]).toEqual([Truncate.DIR, lines])
        const notice = `...1 lines truncated...\n\nThe tool call succeeded but the output was truncated. Full output saved to: ${result.outputPath}\nUse Grep to search`
        // `lines` ends in a newline of its own, and one more makes the blank line between preview
        // and notice.
        expect(result.content.startsWith(`${lines}\n${notice}`)).toBe(true)

        // With "tail" the notice comes first and the last two lines follow it. Only `maxLines` is
        // overridden.
        const tail = yield* truncate.output("a\nb\nc", { maxLines: 2, direction: "tail" })
        expect(tail.content).toMatch(/^\.\.\.1 lines truncated\.\.\.\n\nThe tool .*sections\.\n\nb\nc$/s)
      }),
    ),
  )

  it.effect("comes with the advice that its agent can follow", () =>
    run((truncate) =>
      Effect.gen(function* () {
        // Takes the first word after "Use": "the" comes from the advice to use the Task tool,
        // "Grep" from the advice to search directly.
        const advice = (...permission: ReadonlyArray<Rule>) =>
          Effect.map(truncate.output(lines, {}, { permission }), ({ content }) => /Use (\w+)/.exec(content)?.[1])
        // Only a denial of the task permission for "*" changes the advice. No rules at all, or a
        // denial of one subagent, leave the Task tool on offer.
        expect([
          yield* advice(),
          yield* advice({ permission: "task", pattern: "general", action: "deny" }),
          yield* advice({ permission: "task", pattern: "*", action: "deny" }),
        ]).toEqual(["the", "the", "Grep"])
      }),
    ),
  )
})

it.effect("A result that is larger than the model's context keeps its ends, and leaves room for others", () =>
  run((truncate) =>
    Effect.gen(function* () {
      const numbers = (from: number) => Array.from({ length: 1000 }, (_, index) => from + index).join("\n")
      // One room serves all three results, so what the earlier ones take is gone for the later
      // ones.
      const room = new Truncate.Room(2400, 0.5)
      const sizes: Array<number> = []
      for (const from of [1000, 2000, 3000]) {
        const metadata: Readonly<Record<string, unknown>> = { code: 0 }
        const result = yield* truncate.fit({ output: numbers(from), metadata }, room)
        // The pattern has one group, so the split gives the head, the path from the notice, and
        // the tail.
        const [head, path, tail] = result.output.split(/\n\n\.\.\.the middle was left out.*: (.*)\n.*\n\n/)
        expect([head!.split("\n")[0], tail!.split("\n").at(-1)]).toEqual([`${from}`, `${from + 999}`])
        expect(readFileSync(path!, "utf8")).toBe(numbers(from))
        expect(result.metadata).toEqual({ code: 0, truncated: true, outputPath: path })
        sizes.push(head!.length + tail!.length)
      }
      // Of 4999 characters each, about 1200, 600 and 300 are kept: every result gets half of what
      // the one before it got.
      expect(sizes.map((size) => Math.round(size / 100))).toEqual([12, 6, 3])
      const small = { output: "Done", metadata: {} }
      // A result that fits is handed back as the same object, not as a copy.
      expect(yield* truncate.fit(small, room)).toBe(small)
    }),
  ),
)

describe("the limits", () => {
  it.effect("come from the configuration one by one", () =>
    run(
      ({ limits }) => Effect.map(limits(), (found) => expect(found).toEqual({ maxLines: 100, maxBytes: 51200 })),
      () => Effect.succeed({ tool_output: { max_lines: 100 } }),
    ),
  )

  // The mock dies instead of failing, so this covers a defect while the configuration is read.
  it.effect("are the usual ones when it can't be read", () =>
    run(
      ({ limits }) => Effect.map(limits(), (found) => expect(found).toEqual({ maxLines: 2000, maxBytes: 51200 })),
      () => Effect.die("broken"),
    ),
  )
})

it.effect("Files are deleted after a week, and others in the folder stay", () =>
  run(({ cleanup }) =>
    Effect.gen(function* () {
      // Cleanup must also get by when nothing has made the folder yet.
      yield* cleanup()
      mkdirSync(Truncate.DIR, { recursive: true })
      const file = (name: string, seconds: number) => {
        const path = join(Truncate.DIR, name)
        writeFileSync(path, "")
        utimesSync(path, seconds, seconds)
        return path
      }
      const files = [file("tool_old", 59), file("tool_young", 60), file("other", 0)]
      // The clock stands at a week and 60 seconds. The file from second 59 is older than a week
      // and goes; the one from second 60 is exactly a week old and stays. "other" is the oldest,
      // but its name lacks the `tool_` start.
      yield* TestClock.setTime((7 * 24 * 60 * 60 + 60) * 1000)
      yield* cleanup()
      expect(files.map(existsSync)).toEqual([false, true, true])
    }),
  ),
)
