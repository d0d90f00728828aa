/*
 * Checks the two steps from text to configuration: `jsonc` reads the text, and `schema` validates
 * the value that comes out. Most cases look at the errors, since these must name the file and
 * place of a fault without giving away values. `thrown` hands the error back so that a test can
 * examine several of its parts.
 */
import * as Agent from "@zodezidez/core/v1/config/agent"
import * as Config from "@zodezidez/core/v1/config/config"
import { JsonError } from "@zodezidez/core/v1/config/error"
import { describe, expect, it } from "vitest"
import * as Parse from "./parse.ts"
import { expand } from "./variable.ts"

const thrown = (run: () => unknown) => {
  try {
    run()
  } catch (error) {
    return error as { name: string; data: { path: string; message: string; issues: Array<Record<string, unknown>> } }
  }
  // This stands outside the `try`, so it fails the test instead of being returned as the expected
  // error.
  throw new Error("Nothing was thrown")
}

describe("jsonc", () => {
  it("reads comments and trailing commas", () => {
    expect(Parse.jsonc('{\n// one\n"a": 1, /* two */\n}', "x")).toEqual({ a: 1 })
  })

  it("points at the fault", () => {
    const text = '{\n  "a": 1\n  "b": 2\n}'
    const { name, data } = thrown(() => Parse.jsonc(text, "file"))
    expect([name, data.path]).toEqual([JsonError.tag, "file"])
    expect(data.message).toBe(
      `\n--- JSONC Input ---\n${text}\n--- Errors ---\nCommaExpected at line 3, column 3\n   Line 3:   "b": 2\n${" ".repeat(12)}^\n--- End ---`,
    )
    expect(thrown(() => Parse.jsonc("nonsense", "x")).data.message).toContain("InvalidSymbol at line 1, column 1\n")
  })

  it("quotes references, not what they stand for", async () => {
    const text = '{ "key": "{env:KEY}" "b": 1 }'
    // The value is six characters longer than its reference, so `"b"` stands at column 28 of the
    // expanded text but at column 22 of the written one. The message must use the written text for
    // both the quote and the column.
    const expanded = await expand({ type: "path", path: "file", text, env: { KEY: "a longer secret" } })
    const { message } = thrown(() => Parse.jsonc(expanded, "file")).data
    expect(message).not.toContain("secret")
    expect(message).toContain(`at line 1, column ${text.indexOf('"b"') + 1}\n   Line 1: ${text}`)
  })
})

describe("schema", () => {
  it.each([
    [{ foo: 1 }, ["foo"], "Unrecognized key: foo"],
    [{ foo: 1, model: 3, bar: 2 }, ["foo", "bar"], "Unrecognized keys: foo, bar"],
  ])("refuses the unknown keys of %j before it looks at values", (document, keys, message) => {
    // The second document also has a wrong `model`, yet the single issue names only the unknown
    // keys.
    expect(thrown(() => Parse.schema(Config.Info, document, "file"))).toMatchObject({
      name: "ConfigInvalidError",
      data: { path: "file", issues: [{ code: "unrecognized_keys", keys, path: [], message }] },
    })
  })

  it("reports every wrong value without repeating it", () => {
    const document = { provider: { x: { options: { timeout: "secret" }, env: ["A", 2] } }, model: 3 }
    const { issues } = thrown(() => Parse.schema(Config.Info, document, "file")).data
    // Further issues may appear beside these three, in any order. The index in a list is given as
    // text, hence "1".
    expect(issues.map(({ path }) => path)).toEqual(
      expect.arrayContaining([["provider", "x", "options", "timeout"], ["provider", "x", "env", "1"], ["model"]]),
    )
    expect(JSON.stringify(issues)).not.toContain("secret")
  })

  it("keeps the order of the document and the further keys of an open record", () => {
    const decoded = Parse.schema(Agent.Info, { effort: "high", prompt: "p", model: "a/b" }, "file")
    // Only the first three keys are compared, so decoding may add others after them.
    expect(Object.keys(decoded).slice(0, 3)).toEqual(["effort", "prompt", "model"])
  })
})
