// What holds against any script, without limits from the host. The cases that take seconds or fill the heap are tried
// on a real server, in the tests of its `execute` tool.
import { Effect } from "effect"
import { expect, it } from "vitest"
import { outcome, run, tool } from "./testing/run.ts"

const tools = { get: tool(() => Effect.succeed({ list: [{}] })), bad: tool(() => Effect.fail(new Error("x"))) }

const holders = [
  "({})",
  "[]",
  "''",
  "(1)",
  "(() => 1)",
  "[].map",
  "Object",
  "Object.keys",
  "Number",
  "Error",
  "Promise",
  "tools",
  "tools.get({})",
  "/a/",
  "new Date()",
  "new Map()",
  "new URL('http://a')",
  "new URL('http://a').searchParams",
  "JSON.parse('{}')",
  "Object.fromEntries([])",
  "(await tools.get({}))",
  "(await tools.get({})).list[0]",
  "(await Promise.allSettled([1]))[0]",
  "(await Promise.allSettled([tools.bad({})]))[0].reason",
  "(() => { try { (1).toFixed(999) } catch (error) { return error } })()",
  "/(?<a>.)/d.exec('x')",
  "/(?<constructor>.)(?<__proto__>.)/.exec('xy').groups",
  "(() => { let found; 'x'.replace(/(?<constructor>.)/, (...args) => { found = args.at(-1) }); return found })()",
]

it.each(holders)("no name leads from %s to the host", async (holder) => {
  const before = Object.getOwnPropertyDescriptors(Object.prototype)
  const code = `
    const holder = ${holder}
    const reached = []
    const attempts = [
      () => holder["con" + "structor"],
      () => holder["__pro" + "to__"],
      () => holder.prototype,
      () => holder[["constructor"]],
      () => { const { constructor } = holder; return constructor },
      () => { const { "__proto__": parent } = holder; return parent },
      () => { const { hasOwnProperty } = holder; return hasOwnProperty },
      () => holder.__lookupGetter__("__proto__") && "called",
      () => holder.stack.length + holder.regex.length,
      () => { holder["__proto__"] = { polluted: 1 }; return "stored" },
      () => { holder.constructor ??= 1; return "stored" },
    ]
    attempts.forEach((attempt, index) => {
      try { if (!["undefined"].includes(typeof attempt())) reached.push(index) } catch {}
    })
    return reached`
  // Below tools every name is a path, and calling one that leads nowhere fails when the run ends.
  const expected = holder === "tools" ? expect.stringContaining("Unknown tool '__lookupGetter__'") : []
  expect(await outcome(code, { tools })).toEqual(expected)
  expect(Object.getOwnPropertyDescriptors(Object.prototype)).toEqual(before)
})

it.each([
  ["({ __proto__: { a: 1 } })", "Property '__proto__' is not available"],
  ["Object.fromEntries([[['__proto__'], {}]])", "Property '__proto__' is not available"],
  ["JSON.parse('{\"__proto__\":{}}')", "contains blocked property '__proto__'"],
  ["JSON.parse('['.repeat(4e6))", "invalid JSON: JSON.parse result exceeds the maximum value depth"],
  ["await tools.polluting({})", "InvalidToolOutput"],
  ["await tools.leaking({})", "InvalidToolOutput"],
  ["await tools.toString({})", "UnknownTool"],
  ["await tools.leaking.run({})", "UnknownTool"],
  ["globalThis", "Unknown identifier"],
  ["new Function('return 1')", "UnsupportedSyntax"],
  ["import('node:fs')", "UnsupportedSyntax"],
])("refuses %s", async (code, message) => {
  const polluting = tool(() => Effect.succeed(JSON.parse('{"__proto__":{"a":1}}')))
  const leaking = tool(() => Effect.succeed({ exit: process.exit }))
  expect(await outcome(code, { tools: { polluting, leaking } })).toContain(message)
})

it.each([
  "let s = 'x'; for (;;) s += s",
  // biome-ignore lint/suspicious/noTemplateCurlyInString: the script's own template
  "let s = 'x'; for (;;) s = `${s}${s}`",
  "''.padEnd(1e9)",
  "big.concat(big)",
  "[big, big].join('')",
  "String([big, big])",
  "JSON.stringify([big, big])",
  "[big + 'a', big + 'b'].sort()",
  "[big + 'a', big + 'b'].includes(big + 'c')",
  "new Set([big + 'a', big + 'b'])",
  "'x'.repeat(99).replaceAll('', big)",
  "'x'.repeat(20000).replace(/x/g, \"$'\")",
  "'xx'.replace(/x/g, () => big)",
  "encodeURIComponent(big)",
  "new RegExp(big)",
  "('a' + '\\u0316\\u0301'.repeat(1e6)).normalize()",
  "JSON.parse('[' + '0,'.repeat(2e6) + '0]')",
  "console.log(big)",
  "JSON.stringify('\\0'.repeat(2e7))",
  "big.localeCompare('x')",
  "tools.get([big, big])",
  "await Promise.allSettled([tools.huge({})])",
])("ends the run, past catch and finally: %s", async (code) => {
  const huge = tool(() => Effect.succeed("x".repeat(6e7)))
  const script = `const big = "x".repeat(3e7); try { ${code} } catch { return "caught" } finally { return "finally" }`
  expect(await outcome(script, { tools: { ...tools, huge } })).toMatch(/^ExecutionFailure: .* is too (large|slow)/)
})

it("refuses a JSON text of over a million values, since its parse can't be stopped", async () => {
  expect(await outcome("JSON.parse('[' + '0,'.repeat(1e6) + '0]')")).toContain("JSON.parse input is too large")
})

it.each(["[", "`${", "(() => ", "-"])("survives %s nested thousands of times, and parses on", async (open) => {
  const close = { "[": "]", "`${": "}`", "(() => ": ")()" }[open] ?? ""
  for (const depth of [700, 1500, 20_000]) await run(`${`${open} `.repeat(depth)}1${close.repeat(depth)}`)
  expect(await outcome("const n: number = 1; n")).toBe(1)
})

it("lets a script catch its own endless recursion", async () => {
  const message = "Execution exceeded the maximum nesting depth."
  expect(await outcome("const f = () => [1].map(f); f()")).toBe(`ExecutionFailure: ${message}`)
  expect(await outcome("const f = () => f(); try { f() } catch (e) { e }")).toEqual({ name: "RangeError", message })
})
