/*
 * Checks the plain functions behind workspace forwarding with literal values, without starting a
 * server.
 */
import { expect, it } from "vitest"
import * as ProxyUtil from "../proxy-util.ts"
import * as Fence from "./fence.ts"
import { isLocalWorkspaceRoute, workspaceProxyURL } from "./rules.ts"

// `/session/status` meets its forward rule before the one for `/session`. `/sessions` matches
// none, since paths are compared with a slash added.
it.each([
  ["GET", "/session", true],
  ["GET", "/session/ses_1/message", true],
  ["DELETE", "/experimental/workspace/wrk_1", true],
  ["GET", "/session/status", false],
  ["POST", "/session/ses_1/prompt_async", false],
  ["GET", "/sessions", false],
])("%s %s stays on the control plane: %s", (method, path, stays) => {
  expect(isLocalWorkspaceRoute(method, path)).toBe(stays)
})

// The server address loses its own query, and `%26` must stay encoded or `b` would become a
// parameter.
it("leaves out of a forwarded request what means something only here", () => {
  const url = workspaceProxyURL("https://box/api/?own=1", "/file?workspace=wrk_1&path=a%26b&directory=/here")
  expect(url.href).toBe("https://box/api/file?path=a%26b")
  const incoming = {
    host: "here",
    origin: "https://page",
    "x-zodezidez-directory": "/here",
    authorization: "a",
    b: "1",
  }
  expect(ProxyUtil.headers(incoming, { Authorization: "other" })).toEqual({ authorization: "other", b: "1" })
})

// A missing aggregate counts as -1, so a new one at 0 has moved.
it("fences what has moved or is gone", () => {
  expect(Fence.diff({ same: 1, moved: 1, gone: 1 }, { same: 1, moved: 2, new: 0 })).toEqual({
    moved: 2,
    gone: -1,
    new: 0,
  })
})

it.each([
  ['{"a":1.5,"b":2}', { b: 2 }],
  ["7", undefined],
  ["{", undefined],
])("reads the fence %s as %o", (header, state) => {
  expect(Fence.parse({ "x-zodezidez-sync": header })).toEqual(state)
})
