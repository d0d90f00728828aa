import { afterEach, expect, it, vi } from "vitest"
import { isAllowedCorsOrigin, isAllowedRequestOrigin } from "./origin.ts"

afterEach(() => vi.unstubAllEnvs())

it.each([
  [undefined, true],
  ["", true],
  ["http://localhost:3000", true],
  ["http://localhost", false],
  ["https://localhost:3000", false],
  ["http://127.0.0.1:80", true],
  ["qz://renderer", true],
  ["tauri://localhost", true],
  ["http://tauri.localhost", true],
  ["https://example.org", true],
  ["https://app.example.org", true],
  ["https://a.b-1.example.org", true],
  ["https://app.example.org:8443", false],
  ["https://badexample.org", false],
  ["https://evil.com/.example.org", false],
  ["http://app.example.org", false],
  ["app://mine", true],
  ["app://mine/", false],
  ["null", false],
])("pages of %s may read answers: %s", (origin, allowed) => {
  vi.stubEnv("ZODEZIDEZ_WEBSITE_URL", "https://example.org/home")
  expect(isAllowedCorsOrigin(origin, { cors: ["app://mine"] })).toBe(allowed)
})

it("a page that the server sent itself may send requests", () => {
  expect(isAllowedRequestOrigin("http://10.0.0.5:4096", "10.0.0.5:4096")).toBe(true)
  expect(isAllowedRequestOrigin("http://10.0.0.5:4097", "10.0.0.5:4096")).toBe(false)
  expect(isAllowedRequestOrigin("null", undefined)).toBe(false)
})
