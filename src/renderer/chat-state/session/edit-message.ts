// Editing an earlier prompt: the chat is cut back to before it, and the new text is sent in its place. One that was
// never sent goes alone, also in a new chat, and the new text comes where any new prompt comes.
import { desktopApi } from "../../state/desktop-api.ts"
import type { MessageHistoryOps } from "../history/message-history-ops.ts"
import { waitForRunStatus } from "../history/wait-for-run-status.ts"
import { findMessage } from "../live/message-list.ts"
import type { OpenChat } from "../open-chat.svelte.ts"
import type { PromptContent } from "../run/prompt.ts"
import type { RunController } from "../run/run-controller.ts"
import type { RunParts } from "../run/run-parts.ts"

/** "checkpoint" also rolls the project's files back; "messages" leaves them. */
export type EditMode = "checkpoint" | "messages"

export interface MessageEdit {
  messageID: string
  content: PromptContent
  mode: EditMode
}

type EditParts = Pick<RunParts, "chat" | "draft"> & { controller: RunController; historyOps: MessageHistoryOps }

const waitFailures = {
  unknown: "Сервер вернул неизвестный статус после отката. Повторите отправку.",
  timeout: "Сервер не подтвердил завершение отката. Повторите отправку.",
}

export async function submitEditedMessage({ chat, draft, controller, historyOps }: EditParts, edit: MessageEdit) {
  const { starter } = controller
  const content = { ...edit.content, prompt: edit.content.prompt.trim() }
  const message = findMessage(chat, edit.messageID)
  if (!message || message.source === "admitted") return false
  if (!starter.canSend(content, chat.options.model())) return false

  // The editor goes with its message, so the draft is the only place left for the text.
  const keepInDraft = () => draft.add(content)
  if (message.source) {
    chat.messages = chat.messages.filter((other) => other !== message)
    return starter.submitMessage(content, chat.options.model(), keepInDraft)
  }

  const stillOpen = chat.visit.watch()
  const cutBack =
    edit.mode === "checkpoint"
      ? (await historyOps.revertLastTurn(message.id)) && (await becomesIdle(chat))
      : await historyOps.deleteMessagesFrom(message.id)

  if (!cutBack || !stillOpen() || !starter.canSend(content, chat.options.model())) {
    if (!findMessage(chat, message.id)) keepInDraft()
    return false
  }
  chat.revertedMessageID = ""
  return starter.submitMessage(content, chat.options.model(), keepInDraft)
}

async function becomesIdle(chat: OpenChat) {
  const { ref } = chat
  try {
    const outcome = await waitForRunStatus(() => desktopApi.getRunStatus(ref))
    if (outcome !== "idle") throw new Error(waitFailures[outcome])
    return true
  } catch (error) {
    chat.onError(error)
    return false
  }
}
