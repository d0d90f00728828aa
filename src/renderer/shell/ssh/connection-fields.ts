// The fields of the SSH dialog, and the plain decisions about them: what is sent, which profile fits, where a folder is.
import type { SshAuthentication, SshConnectionProfile, SshWorkspaceView } from "../../../bridge/records/ssh.ts"

const DEFAULT_PORT = 22

export interface ConnectionFields {
  host: string
  port: string
  username: string
  remotePath: string
  authentication: SshAuthentication
  privateKeyPath: string
  privateKeyPassphrase: string
  password: string
  useAgent: boolean
}

/** Secrets never come back from the host, so they start empty also for a stored project. */
export const fieldsOf = (stored?: SshWorkspaceView): ConnectionFields => ({
  host: stored?.host ?? "",
  port: String(stored?.port ?? DEFAULT_PORT),
  username: stored?.username ?? "",
  remotePath: stored?.remotePath ?? "",
  authentication: stored?.authentication ?? "key",
  privateKeyPath: stored?.privateKeyPath ?? "",
  privateKeyPassphrase: "",
  password: "",
  useAgent: stored?.useAgent ?? true,
})

/** What was typed for the other way of signing in is not sent. */
export function connectionRequest(fields: ConnectionFields) {
  const { host, username, authentication, privateKeyPath, privateKeyPassphrase, password } = fields
  const byKey = authentication === "key"
  return {
    host,
    port: Number(fields.port),
    username,
    authentication,
    useAgent: byKey && fields.useAgent,
    ...(byKey && privateKeyPath.trim() ? { privateKeyPath } : {}),
    ...(byKey && privateKeyPassphrase ? { privateKeyPassphrase } : {}),
    ...(!byKey && password ? { password } : {}),
  }
}

export const withProfile = (fields: ConnectionFields, profile: SshConnectionProfile): ConnectionFields => ({
  ...fields,
  host: profile.host,
  port: String(profile.port ?? DEFAULT_PORT),
  username: profile.username || fields.username,
  privateKeyPath: profile.privateKeyPath || fields.privateKeyPath,
})

export function matchingProfile(profiles: SshConnectionProfile[], stored: SshWorkspaceView) {
  const ofServer = profiles.filter(({ host, port = DEFAULT_PORT }) => host === stored.host && port === stored.port)
  return ofServer.find(({ username }) => username === stored.username) ?? ofServer.find(({ username }) => !username)
}

export const childFolder = (path: string, name: string) => `${path.replace(/\/$/, "")}/${name}`

export const parentFolder = (path: string) => path.replace(/\/[^/]+\/?$/, "") || "/"

/** The host tells a fingerprint in hexadecimal digits; `ssh` and `ssh-keygen -l` print it this way. */
export function openSshFingerprint(hex: string) {
  const bytes = (hex.match(/[\da-f]{2}/gi) ?? []).map((pair) => Number.parseInt(pair, 16))
  return `SHA256:${btoa(String.fromCharCode(...bytes)).replace(/=+$/, "")}`
}
