import { Schema } from "effect"
import { parse } from "jsonc-parser"
import { expect, it } from "vitest"
import { Info } from "../../v1/config/config.ts"
import { CustomizeZodezidezContent as guide } from "./customize-zodezidez.ts"

it("shows configuration that is valid", () => {
  const examples = Array.from(guide.matchAll(/^```jsonc\n(.*?)^```/gms), ([, text]) => parse(text!))
  expect(examples.length).toBeGreaterThan(5)
  const decode = Schema.decodeUnknownSync(Info, { onExcessProperty: "error" })
  for (const example of examples) expect(decode(example)).toBeDefined()
})

it("has nothing in it that a slash command would fill in", () => {
  expect(guide).not.toMatch(/\$(\d|ARGUMENTS)|!`/)
})
