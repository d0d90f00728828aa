/*
 * Pairs text as found with the address expected from it, covering brackets, closing punctuation
 * and lists without blanks.
 */
import { expect, test } from "vitest"
import { withoutSentenceEnd } from "./web-address.ts"

test.each([
  ["http://localhost:8080/,", "http://localhost:8080/"],
  ["http://[::1]:8080/).", "http://[::1]:8080/"],
  ["http://localhost:3000/](http://localhost:3000/)", "http://localhost:3000/"],
  ["http://localhost:3000/(group)/index.html?a=1,2&b[]=3]...", "http://localhost:3000/(group)/index.html?a=1,2&b[]=3"],
  ["http://localhost:3000/a_(b)", "http://localhost:3000/a_(b)"],
  ["http://localhost:3000/привет»,", "http://localhost:3000/привет"],
  ["http://localhost:3000/**", "http://localhost:3000/"],
  ["http://localhost:3000/?to=http://a/;http://[::1]:3000/", "http://localhost:3000/?to=http://a/"],
])("%s is cut to %s", (found, address) => expect(withoutSentenceEnd(found)).toBe(address))
