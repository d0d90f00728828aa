/*
 * Checks the plain functions behind the SSH dialog's fields: what a request contains, what a
 * profile overwrites, which profile fits a stored project, and how folder paths are joined and
 * cut.
 */
import { expect, it } from "vitest"
import type { SshWorkspaceView } from "../../../bridge/records/ssh.ts"
import {
  childFolder,
  connectionRequest,
  fieldsOf,
  matchingProfile,
  parentFolder,
  withProfile,
} from "./connection-fields.ts"

/**
 * Holds the secrets of both ways at once, so a leftover of the unused way would show up in the
 * request.
 */
const typed = {
  ...fieldsOf(),
  host: "h",
  username: "anna",
  privateKeyPath: "~/key",
  privateKeyPassphrase: "phrase",
  password: "word",
}

it.each([
  ["key", { useAgent: true, privateKeyPath: "~/key", privateKeyPassphrase: "phrase" }],
  ["password", { useAgent: false, password: "word" }],
] as const)("sends only the secrets of the way '%s'", (authentication, sent) =>
  expect(connectionRequest({ ...typed, authentication })).toEqual({
    host: "h",
    port: 22,
    username: "anna",
    authentication,
    ...sent,
  }),
)

// The typed port does not survive: a profile without one sets it back to 22.
it("a profile without a user or a key keeps the typed ones", () =>
  expect(withProfile({ ...typed, port: "2222" }, { name: "p", host: "other" })).toEqual({ ...typed, host: "other" }))

it("a stored project finds the profile of its user, else one without a user", () => {
  const profiles = [
    { name: "other port", host: "h", port: 2222, username: "anna" },
    { name: "anybody", host: "h" },
    { name: "anna's", host: "h", username: "anna" },
  ]
  // At port 2222 only the profile of anna is left, and boris can't use it, hence undefined.
  const nameFor = (username: string, port = 22) =>
    matchingProfile(profiles, { host: "h", port, username } as SshWorkspaceView)?.name
  expect([nameFor("anna"), nameFor("boris"), nameFor("boris", 2222)]).toEqual(["anna's", "anybody", undefined])
})

// The root is the edge case: its slash must not double on the way in, nor vanish on the way back.
it.each([
  ["/", "srv", "/srv"],
  ["/srv", "app", "/srv/app"],
])("goes from %s into %s and back", (parent, name, child) =>
  expect([childFolder(parent, name), parentFolder(child)]).toEqual([child, parent]),
)
