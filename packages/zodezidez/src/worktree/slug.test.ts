/*
 * Checks that unusable characters collapse into single hyphens or nothing.
 */
import { expect, it } from "vitest"
import { slugify } from "./slug.ts"

it.each([
  ["  My Feature/Branch!! ", "my-feature-branch"],
  ["***", ""],
])("%j becomes %j", (name, slug) => {
  expect(slugify(name)).toBe(slug)
})
