// Asks the agent servers which chats are running.
import type { ChatInfo } from "../../../../bridge/records/chat.ts"
import { chatKey, workspaceKey } from "../../../../bridge/records/workspace.ts"
import { isBusy } from "../../../chat-state/run-events.ts"
import { desktopApi } from "../../desktop-api.ts"
import type { RunningChat } from "./running-session-registry.ts"

/** `known` chats that the overview does not list yet are asked one by one. A failed query counts as no answer. */
export async function queryRunningChats(listed: readonly ChatInfo[], known: readonly RunningChat[]) {
  const listedKeys = new Set(listed.map(chatKey))
  const unlisted = known.filter((chat) => !listedKeys.has(chatKey(chat)))
  const projects = Map.groupBy(listed, ({ workspace }) => workspaceKey(workspace))
  const answers = await Promise.all([...unlisted.map(queryChat), ...[...projects.values()].map(queryProject)])
  return answers.flat()
}

async function queryChat(chat: RunningChat): Promise<RunningChat[]> {
  const status = (await desktopApi.getRunStatus(chat).catch(() => undefined)) ?? chat.status
  return isBusy(status) ? [{ ...chat, status }] : []
}

async function queryProject(chats: ChatInfo[]): Promise<RunningChat[]> {
  const statuses = chats[0] && (await desktopApi.listRunStatuses(chats[0].workspace).catch(() => undefined))
  return chats.flatMap(({ workspace, sessionID, directory }) => {
    const status = statuses?.[sessionID]
    return isBusy(status) ? { workspace, sessionID, directory, status } : []
  })
}
