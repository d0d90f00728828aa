// Before a turn is reverted, the last turn of every sub-agent it started is reverted too, the deepest first.
import type { SessionRef } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import type { IsCurrent } from "../../state/latest.ts"
import { readBack } from "../history/read-back.ts"
import { isUser, subtaskSessionsFrom } from "../messages/turn.ts"
import type { PresentedMessage } from "../presented-message.ts"

/** Answers what the user should know about it. Stops quietly once the chat is left. */
export async function revertDescendants(
  chat: SessionRef,
  messageID: string,
  messages: readonly PresentedMessage[],
  stillOpen: IsCurrent,
): Promise<string[]> {
  // Starts with the chat itself, so a sub-agent whose task names an ancestor cannot lead the walk
  // back to it.
  const visited = new Set([chat.sessionID])
  const failed: string[] = []
  const warnings: string[] = []

  // A failed listing rejects the whole call, whereas a child that fails is only recorded and its
  // siblings go on. Named sessions that the server does not list as children of `parent` are
  // skipped without a report.
  async function revertChildren(parent: SessionRef, named: string[]) {
    if (named.length === 0) return
    const children = await desktopApi.listChildSessions(parent)
    for (const sessionID of named) {
      if (!children.includes(sessionID) || visited.has(sessionID) || !stillOpen()) continue
      visited.add(sessionID)
      await revertLastTurn({ workspace: chat.workspace, sessionID }).catch(() => failed.push(sessionID))
    }
  }

  async function revertLastTurn(child: SessionRef) {
    const page = await readBack(child, ({ messages }) => messages.some(isUser))
    const prompt = page.messages.findLast(isUser)
    if (!prompt || !stillOpen()) return
    // The descendants come before the child's own revert. If listing them fails, the child is left
    // unreverted and lands in `failed`; if only a grandchild's revert fails, that one is recorded
    // and the child is still reverted.
    await revertChildren(child, subtaskSessionsFrom(page.messages, prompt.id))
    if (!stillOpen()) return
    const { warning } = await desktopApi.revertChatMessage(child, prompt.id)
    if (warning) warnings.push(warning)
  }

  const named = subtaskSessionsFrom(messages, messageID)
  // Only the listing of the chat's own children can reject here. No child was reverted in that
  // case, so all the named ones are reported.
  const unreverted = await revertChildren(chat, named).then(
    () => failed,
    () => named,
  )
  return unreverted.length > 0 ? [childRevertFailureText(unreverted), ...warnings] : warnings
}

function childRevertFailureText(failed: readonly string[]) {
  const which = failed.length === 1 ? "одной дочерней сессии" : `${failed.length} дочерних сессий`
  return `Основной чат откачен, но не удалось откатить изменения ${which}. Повторите откат этих подзадач вручную.`
}
