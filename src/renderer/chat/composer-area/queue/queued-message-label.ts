/** The one line that stands for a queued prompt. */
import { type PromptContent, promptTitle } from "../../../chat-state/run/prompt.ts"

export const queuedMessageLabel = (message: PromptContent) => promptTitle(message) || "Вложение"
