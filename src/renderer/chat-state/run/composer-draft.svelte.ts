// What the user has typed and attached but not sent. It follows the user from chat to chat.
import type { PromptAttachment, StagedDocument } from "../../../bridge/records/chat.ts"
import { copyPrompt, joinPromptText, type PromptContent } from "./prompt.ts"

export class ComposerDraft implements PromptContent {
  prompt = $state("")
  attachments = $state.raw<PromptAttachment[]>([])
  stagedDocuments = $state.raw<StagedDocument[]>([])

  /** A copy, with `extra` after the text. */
  read(extra = ""): PromptContent {
    return { ...copyPrompt(this), prompt: extra ? joinPromptText(this.prompt, extra) : this.prompt }
  }

  replace({ prompt, attachments, stagedDocuments }: PromptContent) {
    this.prompt = prompt
    this.attachments = attachments
    this.stagedDocuments = stagedDocuments
  }

  /** Gives back a prompt that could not be sent, without losing what was typed since. */
  add({ prompt, attachments, stagedDocuments }: PromptContent) {
    this.replace({
      prompt: this.prompt.trim() ? joinPromptText(this.prompt, prompt) : prompt,
      attachments: [...this.attachments, ...attachments],
      stagedDocuments: [...this.stagedDocuments, ...stagedDocuments],
    })
  }

  clear() {
    this.replace({ prompt: "", attachments: [], stagedDocuments: [] })
  }
}
