/*
 * Runs small scripts against a few host tools and checks how their calls are queued, copied,
 * checked, limited, interrupted and reported. `world` builds fresh tools for a test together with
 * the counters in `seen`, which the tools update while they run. A test then compares the script's
 * result with those counters or with what the hooks were told. The `held` input and the start hook
 * work together: calls stay open until enough of them overlap.
 */
import { Effect, Exit, Schema } from "effect"
import { expect, it } from "vitest"
import * as CodeMode from "./codemode.ts"
import { outcome, run, tool } from "./testing/run.ts"
import * as Tool from "./tool.ts"
import { toolError } from "./tool-error.ts"

const world = () => {
  const seen = { running: 0, most: 0, interrupted: 0 }
  const echo = tool((input) =>
    Effect.gen(function* () {
      // Counted before the first wait, so that `most` keeps the highest number of calls that were
      // open together.
      seen.most = Math.max(seen.most, ++seen.running)
      // Held until the script has made all its calls.
      while (input.held && !isReleased) yield* Effect.sleep(1)
      seen.running--
      return input
    }),
  )
  // Declared after `echo` but read only when a call runs, by which time `world` has returned.
  let isReleased = false
  const tools = {
    a: {
      echo,
      hang: tool(() => Effect.onInterrupt(Effect.never, () => Effect.sync(() => seen.interrupted++))),
      fail: tool(() => Effect.fail(toolError("no"))),
      gone: tool(() => Effect.interrupt),
      double: Tool.make({
        description: "",
        input: Schema.Struct({ n: Schema.FiniteFromString }),
        output: Schema.Int,
        // The input schema has turned the text into a number by now: "2" gives 4. With "0.25" the
        // result is 0.5, which the output schema refuses.
        run: ({ n }) => Effect.succeed(n * 2),
      }),
      // A bare function takes its arguments as the script lists them, and has no schemas. Its Date
      // reaches the script as ISO text.
      plain: (a: number, b: number) => Effect.succeed({ sum: a + b, at: new Date(0) }),
    },
  }
  const releaseWhenFull = Effect.sync(() => {
    // The hook runs before the tool does, so seven running means that the eighth is about to
    // start. The extra 100 ms give a ninth the time to show up in `most`, should the limit let it
    // through.
    if (seen.running === 7) setTimeout(() => (isReleased = true), 100)
  })
  return { seen, tools, onToolCallStart: () => releaseWhenFull }
}

it("sends each of twenty calls the values of its moment, at most eight at once", async () => {
  const { seen, ...options } = world()
  // The loop changes one and the same object between calls. If a call read it only when its turn
  // came, the late ones would all see 19; copied at once, they return 0 to 19 in order.
  const code = `
    const input = { held: true }, calls = []
    for (let n = 0; n < 20; n++) { input.n = n; calls.push(tools.a.echo(input)) }
    return (await Promise.all(calls)).map(({ n }) => n)`
  expect(await outcome(code, options)).toEqual([...Array(20).keys()])
  expect(seen.most).toBe(8)
})

// Each row is a script and what `outcome` makes of it. A pattern is matched against the text of a
// failure or against a message that the script caught.
it.each<[string, unknown]>([
  ["tools.a.double({ n: '2' })", 4],
  ["await tools.a.plain(1, 2)", { sum: 3, at: "1970-01-01T00:00:00.000Z" }],
  ["const r = Object.keys(tools); for (const k in tools.$codemode) r.push(k); r", ["a", "$codemode", "search"]],
  ["const p = tools.a.echo({ f: () => 1 }); try { await p } catch (e) { e.message }", /^Arguments for tool 'a.echo'/],
  ["await tools.a.double({ n: 2 })", /^InvalidToolInput: Invalid input for tool 'a.double': /],
  ["await tools.a.double()", /^InvalidToolInput: .* exactly one input object/],
  ["await tools.a.double({ n: '0.25' })", /^InvalidToolOutput/],
  ["await tools.a({})", /^UnknownTool: Tool 'a' is not callable/],
  ["Object.keys(tools.b.c)", /^UnknownTool: Unknown tool namespace 'b.c'/],
  ["return [tools.a.echo({})]", /^InvalidDataValue: Execution result contains an un-awaited Promise/],
  ["tools.a.fail({}); return 1", /^ToolFailure: Unhandled rejection from an un-awaited tool call: no$/],
  ["Promise.reject(1); return 2", 2],
  ["await Promise.allSettled([tools.a.fail({})])", [{ status: "rejected", reason: { name: "Error", message: "no" } }]],
])("%s", async (code, expected) => {
  const { tools } = world()
  expect(await outcome(code, { tools })).toEqual(
    expected instanceof RegExp ? expect.stringMatching(expected) : expected,
  )
})

// Of the ten slow calls eight start and two wait. "now" wins, so the eight are interrupted and the
// two never begin. The second race admits two more and interrupts its `hang`, which makes ten
// calls admitted and nine interrupted. `slow[9]` is one of the two that never began, so awaiting
// it throws.
it("interrupts the losers of a race, and starts none that still waits for its turn", async () => {
  const { seen, tools } = world()
  const code = `
    const slow = Array.from({ length: 10 }).map(() => tools.a.hang({}))
    const winner = await Promise.race([...slow, "now"])
    const next = await Promise.race([tools.a.hang({}), tools.a.echo({ n: 1 })])
    try { await slow[9] } catch (error) { return [winner, next, error.message] }`
  const result = await run(code, { tools })
  expect(result).toMatchObject({ value: ["now", { n: 1 }, expect.stringContaining("Promise.race first")] })
  expect([result.toolCalls.length, seen.interrupted]).toEqual([10, 9])
})

// The script ends early in two ways, by an unknown name while a call is still open and by the time
// limit. Either way the open call must be interrupted and not left to itself.
it.each([
  ["tools.a.hang({}); nope", {}],
  ["await tools.a.hang({})", { timeoutMs: 1000 }],
])("leaves no call running behind %s", async (code, limits) => {
  const { seen, tools } = world()
  expect(await run(code, { tools, limits })).toMatchObject({ ok: false, toolCalls: [{ name: "a.hang" }] })
  expect(seen.interrupted).toBe(1)
})

// The tool interrupts itself. Neither the empty `catch` nor the `return` in `finally` may turn
// that into a result, so the whole execution ends as interrupted.
it("is cancelled by a call that was, whatever the script catches", async () => {
  const code = "try { await tools.a.gone({}) } catch {} finally { return 1 }"
  expect(Exit.hasInterrupts(await Effect.runPromiseExit(CodeMode.execute({ code, tools: world().tools })))).toBe(true)
})

// `tools.no` does not exist and takes no place in the count, so `fail` gets index 0 and `echo`
// index 1. With the limit of two reached, the last `echo` is refused, and the end hook hears
// nothing of either refused call.
it("counts and reports only the calls that it admits", async () => {
  const ends: Array<unknown> = []
  const code = "await Promise.allSettled([tools.no({}), tools.a.fail({}), tools.a.echo({})]); await tools.a.echo({})"
  const result = await run(code, {
    tools: world().tools,
    limits: { maxToolCalls: 2 },
    onToolCallEnd: (end) => Effect.sync(() => void ends.push(end)),
  })
  expect(result).toMatchObject({
    error: { kind: "ToolCallLimitExceeded" },
    toolCalls: [{ name: "a.fail" }, { name: "a.echo" }],
  })
  expect(ends).toMatchObject([
    { index: 0, outcome: "failure", message: "no" },
    { index: 1, outcome: "success", input: {} },
  ])
})
