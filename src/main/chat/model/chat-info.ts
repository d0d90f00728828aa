// A server's session as an entry of a chat list.

import { relativeDayLabel } from "../../../bridge/activity-time.ts"
import { lastSegment } from "../../../bridge/last-segment.ts"
import type { ChatInfo, ChatModel } from "../../../bridge/records/chat.ts"
import { chatTimestamp } from "./activity-time.ts"
import { fieldsOf, type Loose, present, textOf } from "./loose.ts"

export type Session = Loose & { readonly id: string }

export const hasSessionID = (record: Loose): record is Session => typeof record.id === "string"

/** A project's root folder. The server's project for all folders outside Git has none. */
export function projectRoot(project: unknown): string | undefined {
  const root = textOf(fieldsOf(project).worktree)
  return root === "/" ? undefined : root
}

export const getProjectDirectory = (session: Loose) =>
  textOf(session.directory) ?? textOf(fieldsOf(session.project).worktree) ?? ""

/**
 * The folder of the project under which a chat is listed. The folders outside Git share one project with those that have
 * no commit yet, and it names the root of the one that was opened last.
 */
export const chatProjectRoot = (session: Loose) =>
  (fieldsOf(session.project).id === "global" ? undefined : projectRoot(session.project)) ?? getProjectDirectory(session)

export const getProjectName = (session: Loose) =>
  textOf(fieldsOf(session.project).name) ?? lastSegment(chatProjectRoot(session)) ?? "Проект"

export const getSessionRevertMessageID = (session: Loose) => textOf(fieldsOf(session.revert).messageID)

function sessionModel(session: Loose): ChatModel | undefined {
  const model = fieldsOf(session.model)
  const [id, providerID] = [textOf(model.id), textOf(model.providerID)]
  return id && providerID ? present({ id, providerID, variant: textOf(model.variant) }) : undefined
}

/** Takes the chat for a local one; whoever lists an SSH project replaces `workspace`. */
export function toChatInfo(session: Session, now = Date.now()): ChatInfo {
  const { updated, created } = fieldsOf(session.time)
  const activityAt = chatTimestamp(updated) ?? chatTimestamp(created) ?? 0
  const directory = getProjectDirectory(session)
  return present({
    id: session.id,
    sessionID: session.id,
    workspace: { kind: "local", directory },
    title: textOf(session.title) ?? "Без названия",
    time: relativeDayLabel(activityAt, now),
    activityAt,
    project: getProjectName(session),
    directory,
    model: sessionModel(session),
    agentID: textOf(session.agent),
  })
}
