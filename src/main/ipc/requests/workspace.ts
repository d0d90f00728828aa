// Checks the references that nearly every request carries: its project, its chat, its scope.
import type { ScopeRequest } from "../../../bridge/records/agent-settings.ts"
import type { Scope } from "../../../bridge/records/common.ts"
import type { SessionRef, WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { givenName, isOneOf, recordInput, refuse, requiredName } from "./input.ts"

const BAD_WORKSPACE = "Некорректная ссылка на проект"

/**
 * Copies only the field that belongs to the kind, so a directory sent along with an SSH project is
 * dropped.
 */
export const workspaceRef = (value: unknown): WorkspaceTarget => {
  const { kind, directory, workspaceID } = recordInput(value)
  // A directory keeps its outer blanks, while the `workspaceID` below is trimmed.
  if (kind === "local") return { kind, directory: givenName(directory, BAD_WORKSPACE) }
  if (kind === "ssh") return { kind, workspaceID: requiredName(workspaceID, BAD_WORKSPACE) }
  return refuse(BAD_WORKSPACE)
}

export const sessionRequest = (value: unknown): SessionRef => {
  const input = recordInput(value)
  // Comes before the project, so a request with both wrong is refused for the chat.
  const sessionID = requiredName(input.sessionID, "Идентификатор чата не указан")
  return { workspace: workspaceRef(input.workspace), sessionID }
}

/**
 * Nothing is assumed for a missing scope: it is refused like an unknown one.
 */
const zodezidezScope = (value: unknown): Scope =>
  isOneOf(value, ["project", "global"]) ? value : refuse("Не указана область настроек")

export const zodezidezScopeRequest = (value: unknown): ScopeRequest => {
  const input = recordInput(value)
  // The project is checked before the scope.
  return { workspace: workspaceRef(input.workspace), scope: zodezidezScope(input.scope) }
}
