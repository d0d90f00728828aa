import { Effect } from "effect"
import { expect, it } from "vitest"
import * as CodeMode from "./codemode.ts"
import { outcome, run, tool } from "./testing/run.ts"
import { toolError } from "./tool-error.ts"

it("says where a script went wrong, and only when it gets there", async () => {
  expect(await run("class A {}")).toMatchObject({
    error: { kind: "UnsupportedSyntax", location: { line: 1, column: 1 }, suggestions: [expect.any(String)] },
  })
  expect(await outcome("if (false) { class A {} }\n1")).toBe(1)
  expect(await outcome("const n: number = 1\n\nnope()")).toBe(
    "ExecutionFailure: Unknown identifier 'nope'. (line 3, col 1)",
  )
})

it.each([
  [" \n", /^ParseError: Code cannot be empty\.$/],
  ["const a: = 1", /^ParseError: Failed to parse TypeScript: .*\(1:\d+\)$/],
  ["let a\nlet a", /^ParseError: .*\(2:4\)$/],
  ["} foo() {", /^ParseError/],
  ["throw 'at /home/me/notes'", /: Uncaught: at \/home\/me\/notes$/],
  ["throw new TypeError('x')", /: Uncaught: x$/],
  ["throw { a: NaN }", /: Uncaught: {"a":null}$/],
  ["throw undefined", /: Uncaught: undefined$/],
  ["throw [() => 1]", /: Uncaught: a non-data value$/],
  ["await tools.refuse({})", /^ToolFailure: No file '<redacted-path>'$/],
  ["await tools.crash({})", /^ToolFailure: Tool execution failed$/],
])("reports %j", async (code, message) => {
  const tools = {
    refuse: tool(() => Effect.fail(toolError("No file '/home/me/notes'"))),
    crash: tool(() => Effect.die(new Error("secret"))),
  }
  expect(await outcome(code, { tools })).toMatch(message)
})

it("refuses invalid options before any script runs", () => {
  expect(() => CodeMode.make({ limits: { timeoutMs: 1.5 } })).toThrow(
    new RangeError("timeoutMs must be a safe integer greater than or equal to 1."),
  )
  expect(() => CodeMode.make({ discovery: { catalogBudget: -1 } })).toThrow(RangeError)
  expect(() => CodeMode.execute({ code: "1", tools: { $codemode: {} } })).toThrow("is reserved")
})

it.each([
  "while (true) {}",
  "const a = Array.from({ length: 9999 }); a.forEach(() => a.forEach(() => a.map(Boolean)))",
  "[2, 1].sort(async () => { for (;;) try { await Promise.resolve(1) } finally { continue } })",
  "const f = () => { try { f() } catch { f() } }; f()",
])("times out while the event loop goes on: %s", async (code) => {
  await run("1")
  let ticks = 0
  const interval = setInterval(() => ticks++, 20)
  const result = await run(`console.log("started"); ${code}`, { limits: { timeoutMs: 200 } })
  clearInterval(interval)
  expect(result).toMatchObject({ error: { kind: "TimeoutExceeded", message: "Execution timed out after 200ms." } })
  expect(ticks).toBeGreaterThan(0)
})

it("cuts the value between characters, and the logs at the first line that does not fit", async () => {
  expect(await run("'aéb'", { limits: { maxOutputBytes: 3 } })).toEqual({
    ok: true,
    value: '"a [result truncated: 6 bytes exceeds the 3-byte output limit; return a smaller value]',
    truncated: true,
    toolCalls: [],
  })
  const code = "for (const line of ['a', 'b', 'long', 'c']) console.log(line); 1"
  expect(await run(code, { limits: { maxOutputBytes: 8 } })).toMatchObject({
    value: 1,
    logs: ["a", "b", "[logs truncated: showing 2 of 4 lines]"],
  })
  expect(await run(code, { limits: { maxOutputBytes: 12 } })).not.toHaveProperty("truncated")
})

it.each([
  ["log('a', 1, ['x'], { b: [true, undefined] }, undefined)", 'a 1 ["x"] {"b":[true,null]} undefined'],
  ["warn(new Map([['a', 1]]), new Date(0), /a/g)", '[warn] Map(1) [["a",1]] 1970-01-01T00:00:00.000Z /a/g'],
  ["error(tools, Promise.resolve())", "[error] [CodeMode reference] [Promise (await it to get its value)]"],
  ["dir(((s) => s.add(s))(new Set()), 2)", "Set(1) [[Circular]]"],
  ["info('/Users/me/a /opt/b')", "<redacted-path> /opt/b"],
  ["table([{ a: 1 }, { b: { y: 1 } }, 'v'])", '(index)\ta\tb\tValue\n0\t1\t\t\n1\t\t{"y":1}\t\n2\t\t\tv'],
  ["table({ r: { a: 1, b: 2 } }, ['a', 'toString'])", "(index)\ta\ttoString\nr\t1\t"],
])("logs console.%s, also when the script fails later", async (call, entry) => {
  expect(await run(`console.${call}; nope`)).toMatchObject({ ok: false, logs: [entry] })
})
