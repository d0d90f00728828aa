// Checks the types and lengths of the SSH connection fields; the SSH service then applies its own rules. Secrets are
// passed on untouched.
import type { SshBrowseRequest, SshConnectionFields, SshUpdateRequest } from "../../../bridge/records/ssh.ts"
import { isPositiveSafeInteger } from "../../util/integers.ts"
import { isOneOf, recordInput, refuse, requiredName, shortText } from "./input.ts"
import { workspaceRef } from "./workspace.ts"

const MAX_LENGTH = 4096
const BAD_PATH = "Укажите корректный путь к удалённой папке"

/**
 * Passes a fitting value on unchanged. Null is not absent and has to fit like any other value, so
 * it is refused with the field's own message.
 */
const optional = <Value>(value: unknown, fits: (value: unknown) => value is Value, message: string) =>
  value === undefined || fits(value) ? value : refuse(message)

/**
 * An empty text fits; `sshWorkspaceRequest` drops it later from the options.
 */
const isText = (value: unknown): value is string => typeof value === "string" && value.length <= MAX_LENGTH
/**
 * Whole numbers from 1 to 65,535. The text "22" is not converted.
 */
const isPort = (value: unknown): value is number => isPositiveSafeInteger(value) && value <= 65_535
const isAuthentication = (value: unknown) => isOneOf(value, ["key", "password"])
const isBoolean = (value: unknown) => typeof value === "boolean"
/**
 * Checks the length and the characters but not where the hyphens stand, so 36 hyphens pass.
 */
const isOperationID = (value: unknown): value is string => isText(value) && /^[\da-f-]{36}$/i.test(value)

export const sshWorkspaceRequest = (value: unknown): SshConnectionFields => {
  const input = recordInput(value)
  const host = requiredName(input.host, "Укажите SSH-хост")
  const username = requiredName(input.username, "Укажите SSH-пользователя")
  // `optional` has refused null by the time `??` runs, so the empty text stands in for an absent
  // path only.
  const remotePath = optional(input.remotePath, isText, BAD_PATH) ?? ""
  // The fields are evaluated from top to bottom, so with several bad ones the topmost decides
  // which message is shown.
  const options = {
    port: optional(input.port, isPort, "Укажите корректный SSH-порт"),
    privateKeyPath: shortText(input.privateKeyPath, "Укажите корректный путь к SSH-ключу", MAX_LENGTH),
    privateKeyPassphrase: optional(input.privateKeyPassphrase, isText, "Укажите корректный пароль SSH-ключа"),
    password: optional(input.password, isText, "Укажите корректный SSH-пароль"),
    authentication: optional(input.authentication, isAuthentication, "Некорректный способ SSH-авторизации"),
    useAgent: optional(input.useAgent, isBoolean, "Некорректная настройка SSH agent"),
    trustedFingerprint: shortText(input.trustedFingerprint, "Некорректный fingerprint SSH-сервера"),
    operationID: optional(input.operationID, isOperationID, "Некорректный идентификатор SSH-операции"),
  } satisfies Partial<SshConnectionFields>
  // Compares with `undefined` and the empty text because a test for truth would also drop
  // `useAgent: false`.
  const given = Object.entries(options).filter(([, option]) => option !== undefined && option !== "")
  return { host, username, remotePath, ...Object.fromEntries(given) }
}

export const sshWorkspaceUpdateRequest = (value: unknown): SshUpdateRequest => {
  const workspace = workspaceRef(recordInput(value).workspace)
  // A malformed reference has been refused above with its own message; this one is for a valid
  // local project. The connection fields are checked after both.
  if (workspace.kind !== "ssh") return refuse("Укажите SSH-проект")
  return { workspace, ...sshWorkspaceRequest(value) }
}

/** Browsing comes before a folder is chosen, so the page's `remotePath` is ignored. */
export const sshDirectoryBrowseRequest = (value: unknown): SshConnectionFields & SshBrowseRequest => {
  const input = recordInput(value)
  // Only the blanks at its end can belong to an absolute path.
  const path = optional(input.path, isText, BAD_PATH)?.trimStart()
  // An empty path is present but has no leading slash, so it is refused, while an absent one
  // passes.
  if (path !== undefined && !path.startsWith("/")) return refuse(BAD_PATH)
  // The fixed folder overrides the page's value before the check, so even a null `remotePath` gets
  // through. A path of " /home " arrives as "/home ".
  return { ...sshWorkspaceRequest({ ...input, remotePath: "/temporary" }), ...(path && { path }) }
}
