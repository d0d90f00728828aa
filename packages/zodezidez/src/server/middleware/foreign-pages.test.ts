/*
 * Runs the refusal over a table of headers and rules. A row only says whether the request may go
 * on; the wording of the reason is not compared.
 */
import { expect, it } from "vitest"
import { refusal } from "./foreign-pages.ts"

const loopback = { loopback: "127.0.0.1" }

// In the rows of nas:4096 and evil.com:4096 the origin and the host agree. What separates them is
// the loopback rule, under which the name in the host header has to be a local one.
it.each([
  ["a program", {}, {}, true],
  ["an allowed page of another site", { origin: "qz://renderer", "sec-fetch-site": "cross-site" }, loopback, true],
  ["a foreign page", { origin: "https://evil.com", host: "localhost:4096" }, loopback, false],
  ["a page that hides its origin", { origin: "null" }, {}, false],
  ["an image on a foreign page", { "sec-fetch-site": "cross-site" }, {}, false],
  ["an address typed by the user", { "sec-fetch-site": "none" }, {}, true],
  ["a page whose name leads here", { origin: "http://evil.com:4096", host: "evil.com:4096" }, loopback, false],
  ["another machine's page of this server", { origin: "http://nas:4096", host: "nas:4096" }, {}, true],
  ["this machine by name", { host: "LOCALHOST:4096" }, loopback, true],
  ["this machine by its newer address", { host: "[::1]:4096" }, loopback, true],
  ["this machine by a foreign name", { host: "evil.com" }, loopback, false],
  ["this machine by the address that it listens on", { host: "127.0.0.2:80" }, { loopback: "127.0.0.2" }, true],
])("%s", (_, headers, rules, passes) => {
  expect(refusal(headers as never, rules) === undefined).toBe(passes)
})
