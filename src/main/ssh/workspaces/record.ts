// A stored SSH project: all that it takes to reach it again without asking the user.
import { createHash } from "node:crypto"
import { isPlainObject } from "@zodezidez/core/util/merge"
import type { SshWorkspaceView } from "../../../bridge/records/ssh.ts"
import type { SshAccess } from "../connection/connection.ts"

export interface SshWorkspaceRecord extends SshAccess {
  readonly id: string
  readonly workspaceID: string
  /** The same as `remotePath`. */
  readonly directory: string
  readonly remotePath: string
  readonly fingerprint: string
}

/**
 * For user u on host h, port 22 and path /a, the hashed text is "u@h:22/a". The same four values
 * give the same id, so connecting again replaces the record, while a change to one of them makes
 * another project. Host names that differ only in case give different ids.
 */
export const stableWorkspaceID = ({ username, host, port }: SshAccess, remotePath: string) =>
  createHash("sha256").update(`${username}@${host}:${port}${remotePath}`).digest("hex")

export function workspaceRecord(access: SshAccess, remotePath: string, fingerprint: string): SshWorkspaceRecord {
  // `credentials` may still carry the fingerprint of `access`. The explicit one has to come after
  // the spread below, or it would be overwritten.
  const { host, port, username, ...credentials } = access
  const id = stableWorkspaceID(access, remotePath)
  return { id, workspaceID: id, directory: remotePath, host, port, username, remotePath, ...credentials, fingerprint }
}

/**
 * "/a" passes; "/", "a" and an empty string don't.
 */
export const isProjectPath = (path: string) => path.startsWith("/") && path !== "/"

/**
 * Guards what is parsed from the store. An optional secret may be absent but must be text when
 * present, so null fails the check.
 */
export function isStoredWorkspace(value: unknown): value is SshWorkspaceRecord {
  if (!isPlainObject(value)) return false
  const { remotePath } = value
  const isText = (name: string) => typeof value[name] === "string"
  return (
    ["id", "host", "username", "fingerprint"].every(isText) &&
    ["privateKeyPath", "privateKeyPassphrase", "password"].every((name) => value[name] === undefined || isText(name)) &&
    typeof value.port === "number" &&
    typeof value.useAgent === "boolean" &&
    typeof remotePath === "string" &&
    isProjectPath(remotePath) &&
    value.directory === remotePath
  )
}

/** What the page may know. */
export function publicWorkspace(record: SshWorkspaceRecord): SshWorkspaceView {
  // The passphrase and fingerprint stay behind, and the password only decides `authentication`; an
  // empty password counts as "key".
  const { id, host, port, username, remotePath, privateKeyPath, password, useAgent } = record
  return {
    workspaceID: id,
    directory: remotePath,
    host,
    port,
    username,
    remotePath,
    ...(privateKeyPath && { privateKeyPath }),
    authentication: password ? "password" : "key",
    useAgent,
  }
}
