/*
 * Checks how diagnostics become text for the agent, with all samples at one place.
 */
import { expect, it } from "vitest"
import { type Diagnostic, pretty, report } from "./diagnostic.ts"

const at = (severity?: number): Diagnostic => ({
  range: { start: { line: 0, character: 4 }, end: { line: 0, character: 5 } },
  severity,
  message: "m",
})

it("lists the first errors of a file and counts the rest", () => {
  // Of 25 errors 20 are listed and 5 counted; the three warnings appear in neither number.
  const diagnostics = [at(2), ...Array.from({ length: 25 }, () => at(1)), at(2), at(2)]
  expect(report("/p/a.ts", diagnostics)).toBe(
    `<diagnostics file="/p/a.ts">\n${"ERROR [1:5] m\n".repeat(20)}... and 5 more\n</diagnostics>`,
  )
  expect(report("/p/a.ts", [at(1)])).toBe('<diagnostics file="/p/a.ts">\nERROR [1:5] m\n</diagnostics>')
  expect(report("/p/a.ts", [at(2), at()])).toBe("")
})

it.each([
  [undefined, "ERROR [1:5] m"],
  [1, "ERROR [1:5] m"],
  [2, "WARN [1:5] m"],
  [3, "INFO [1:5] m"],
  [4, "HINT [1:5] m"],
])("names severity %s", (severity, line) => {
  expect(pretty(at(severity))).toBe(line)
})
