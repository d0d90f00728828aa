import { expect, it } from "vitest"
import { withReferences } from "./references.ts"

it.each([
  [
    "an edited address",
    "https://a/?k={env:K}&x=1",
    "https://a/?k=s3cret&x=1",
    "https://b/?k=s3cret",
    "https://b/?k={env:K}",
  ],
  ["two references", "{env:A}:{env:B}", "alpha:beta", "beta/alpha", "{env:B}/{env:A}"],
  ["references side by side", "{env:A}{env:B}", "alphabeta", "alphabeta!", "{env:A}{env:B}!"],
  ["a moved argument", ["run", "{env:K}"], ["run", "k"], ["run", "-k", "k"], ["run", "-k", "{env:K}"]],
  ["a text that was added to", "{file:p.md}", "Проверяй", "Проверяй всё", "{file:p.md} всё"],
  ["a replaced value", "{env:K}", "s3cret", "other", "other"],
  ["a variable that is not set", "a{env:K}", "a", "b", "b"],
])("puts references back into %s", (_, spelled, resolved, edited, written) => {
  expect(withReferences(edited, spelled, resolved)).toEqual(written)
})
