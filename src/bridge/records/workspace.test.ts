/*
 * Pins the exact text of chat keys, the project equality built on it, and the trimming of a
 * request's project object.
 */
import { expect, test } from "vitest"
import { chatKey, sameWorkspace, withWorkspaceRef } from "./workspace.ts"

const local = (directory: string) => ({ kind: "local", directory }) as const

test("keys keep the spelling under which pins are stored", () => {
  // The last separator stays without a session, so this prefix cannot match chats of "/ab".
  expect(chatKey({ workspace: local("/a"), sessionID: "" })).toBe("local\0/a\0")
  expect(chatKey({ workspace: { kind: "ssh", workspaceID: "w" }, sessionID: "s" })).toBe("ssh\0w\0s")
})

test("a project is its kind and its text, as it stands", () => {
  expect(sameWorkspace(local("/a"), local("/a"))).toBe(true)
  expect(sameWorkspace(local("/a"), local("/a/"))).toBe(false)
  // Same text, but the keys differ by kind: `local\0w` against `ssh\0w`.
  expect(sameWorkspace(local("w"), { kind: "ssh", workspaceID: "w" })).toBe(false)
})

test("a request keeps its own fields and loses those of the page's project object", () => {
  const workspace = { kind: "ssh", workspaceID: "w", directory: "/srv", pinned: true } as const
  // Strict, so a leftover `directory` or `pinned` fails even when undefined.
  expect(withWorkspaceRef({ workspace, sessionID: "s", requestID: "q" })).toStrictEqual({
    workspace: { kind: "ssh", workspaceID: "w" },
    sessionID: "s",
    requestID: "q",
  })
})
