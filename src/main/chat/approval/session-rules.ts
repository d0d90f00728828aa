// A mode counts in a chat by rules that its session carries behind all others. This finds them, and puts them there
// where they are missing.
import { mergeDeep } from "@zodezidez/core/util/merge"
import { requestJson, type ServerAddress } from "../../server/request.ts"
import { type PermissionRule, updateSessionPermission } from "../client/sessions.ts"
import type { Session } from "../model/chat-info.ts"
import { type Loose, recordOf, recordsOf } from "../model/loose.ts"
import { approvalModeFromPermission, approvalModeSessionPermissions, completeRules } from "./presets.ts"

/** Who can say what counts in a project, the nearest last: the user for all projects, a folder above, its own file. */
export const sources = ["user", "above", "project"] as const

export interface CountingRules {
  readonly permission: Loose | undefined
  readonly source: (typeof sources)[number]
  /** The server goes by the same ones in a session that carries none. */
  readonly areServers: boolean
}

export async function permissionOnServer(server: ServerAddress, path: string, query = {}) {
  const config = recordOf(await requestJson(server, path, { query }))
  if (!config) throw new Error("Сервер вернул некорректную конфигурацию")
  return recordOf(config.permission)
}

export const permissionOfUser = (server: ServerAddress) => permissionOnServer(server, "/global/config")

/** Rules that are no mode are left to the server, where it knows them. */
export const needsNoRules = ({ permission, areServers }: CountingRules) =>
  areServers && approvalModeFromPermission(permission) === "custom"

export async function sessionRules(server: ServerAddress, { permission }: CountingRules): Promise<PermissionRule[]> {
  const mode = approvalModeFromPermission(permission)
  if (mode !== "custom") return approvalModeSessionPermissions(mode)
  return completeRules(mergeDeep((await permissionOfUser(server)) ?? {}, permission ?? {}))
}

const isSame = (own: Loose | undefined, { permission, pattern, action }: PermissionRule) =>
  own?.permission === permission && own.pattern === pattern && own.action === action

/** `rules` are those of `sessionRules`. */
export async function bringRules(
  server: ServerAddress,
  directory: string,
  session: Session,
  counting: CountingRules,
  rules: readonly PermissionRule[],
) {
  const own = recordsOf(session.permission)
  if (own.length === 0 && needsNoRules(counting)) return
  const last = own.slice(-rules.length)
  if (rules.every((rule, index) => isSame(last[index], rule))) return
  await updateSessionPermission(server, { sessionID: session.id, directory }, rules)
}
