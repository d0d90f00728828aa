// The rules for what the user has typed into the connection form.
import { homedir } from "node:os"
import type { SshBrowseRequest, SshConnectionFields } from "../../../bridge/records/ssh.ts"
import type { SshAccess } from "../connection/connection.ts"
import { expandSshPath } from "../profiles/expand-path.ts"
import { isProjectPath, type SshWorkspaceRecord } from "./record.ts"

const DEFAULT_PORT = 22

export interface SshConnectionRequest {
  /** Its fingerprint is the one that the user has just trusted, if any. */
  readonly access: SshAccess
  readonly path: string
  readonly operationID: string | undefined
}

/**
 * The first broken rule decides the message: host, then user, then path, then port. `checkPath` is
 * a callback so that its error takes its place in that order.
 */
function checked(fields: SshBrowseRequest, checkPath: () => string): SshConnectionRequest {
  const { port = DEFAULT_PORT, privateKeyPassphrase, password } = fields
  // An IPv6 address stands in brackets wherever a port may follow it.
  const host = fields.host.trim().replace(/^\[(.+)\]$/, "$1")
  const username = fields.username.trim()
  if (!host || /[\s/\\]/.test(host)) throw new Error("Укажите корректный SSH-хост")
  if (!username || /\s/.test(username)) throw new Error("Укажите SSH-пользователя")
  const path = checkPath()
  // The default replaces only an undefined port, so 0 gets here and is refused, as are fractions
  // and NaN.
  if (!Number.isInteger(port) || port < 1 || port > 65_535) throw new Error("Укажите корректный SSH-порт")
  const privateKeyPath = expandSshPath(fields.privateKeyPath ?? "", homedir())
  // Empty secrets and an empty key path are left out instead of being kept as "". The agent is
  // used unless the form says exactly false.
  const access = {
    host,
    port,
    username,
    ...(privateKeyPath && { privateKeyPath }),
    ...(privateKeyPassphrase && { privateKeyPassphrase }),
    ...(password && { password }),
    useAgent: fields.useAgent !== false,
    fingerprint: fields.trustedFingerprint?.trim() || undefined,
  }
  return { access, path, operationID: fields.operationID?.trim() || undefined }
}

export const connectRequest = (fields: SshConnectionFields) =>
  checked(fields, () => {
    // Only the start is trimmed, because a folder's name may end with a space.
    const path = fields.remotePath.trimStart()
    if (!isProjectPath(path)) throw new Error("Укажите папку проекта на SSH-сервере, например /root/project")
    return path
  })

export const browseRequest = (fields: SshBrowseRequest) =>
  checked(fields, () => {
    // An empty path starts at the root. "/a/.." and "/./a" are refused, while "/.git" and "/a/..b"
    // pass, since the dots must fill a whole segment.
    const path = fields.path || "/"
    if (!path.startsWith("/") || /[\\\0]|\/\.\.?(?:\/|$)/.test(path)) {
      throw new Error("Укажите корректный путь к удалённой папке")
    }
    // "/a//" becomes "/a"; "/" becomes empty and then "/" again.
    return path.replace(/\/+$/, "") || "/"
  })

/** The form never shows a stored secret, so one that it leaves empty is kept. */
export function updateRequest(fields: SshConnectionFields, stored: SshWorkspaceRecord): SshConnectionRequest {
  // The form is checked as typed before anything stored is filled in. The branches below go
  // through `connectRequest` again, so the merged fields obey the same rules.
  const request = connectRequest(fields)
  const { password, privateKeyPath } = request.access
  if (fields.authentication === "password" && !password && stored.password) {
    return connectRequest({ ...fields, password: stored.password, useAgent: false })
  }
  // A key path left empty means the stored key. With "/key" stored and "/other" typed the request
  // stays as typed, because the old passphrase belongs to the old key.
  const isSameKey = stored.privateKeyPath && (privateKeyPath ?? stored.privateKeyPath) === stored.privateKeyPath
  if (fields.authentication !== "key" || !isSameKey) return request
  return connectRequest({
    ...fields,
    privateKeyPath: stored.privateKeyPath,
    privateKeyPassphrase: fields.privateKeyPassphrase || stored.privateKeyPassphrase,
    password: undefined,
  })
}
