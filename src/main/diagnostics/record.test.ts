/*
 * Checks the filter between callers and the log: which fields pass, in what order, and what
 * replaces an unlisted event or code.
 */
import { expect, test } from "vitest"
import { type DiagnosticInput, diagnosticPathFingerprint, diagnosticRecord } from "./record.ts"

const names = { event: "ssh", code: "sidecar-ready" } as const
/**
 * The cast lets tests pass fields and values that the input type forbids.
 */
const recordOf = (fields: object) => diagnosticRecord({ ...names, ...fields } as DiagnosticInput)

test("a record keeps the allowed fields, in a fixed order", () => {
  const fields = {
    workspaceID: "w-1_",
    directoryFingerprint: diagnosticPathFingerprint("/p"),
    category: "stderr",
    count: 1e9,
    exitCode: 0,
    webContentsID: 3,
  }
  // The input is reversed and the JSON texts are compared, so the order must come from the filter.
  // The counts sit on both limits, 0 and 1e9.
  const record = recordOf({ ...Object.fromEntries(Object.entries(fields).reverse()), level: "warn" })
  expect(JSON.stringify(record)).toBe(JSON.stringify({ time: record.time, level: "warn", ...names, ...fields }))
})

test.for([
  { message: "the user's text" },
  { count: 1e9 + 1 },
  { count: -1 },
  { count: 2.5 },
  { count: "2" },
  { exitCode: null },
  { workspaceID: "w".repeat(129) },
  { workspaceID: "/home/user" },
  { directoryFingerprint: "A".repeat(64) },
  { category: "stdin" },
])("%o is left out", (fields) => {
  // Strict equality also rejects a key that is present but undefined.
  expect(recordOf(fields)).toStrictEqual({ time: expect.any(String), level: "info", ...names })
})

test("names outside the lists are replaced", () => {
  expect(recordOf({ event: "/secret", code: "text" })).toMatchObject({
    event: "diagnostics",
    code: "diagnostics-start-failed",
  })
})
