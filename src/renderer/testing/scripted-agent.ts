// Plays the agent of one chat of the in-page host: each step changes the host's records and pushes the events that
// the real host would.
import type * as Chat from "../../bridge/records/chat.ts"
import type { ProjectRunEvent, RunEvent } from "../../bridge/records/run-event.ts"
import type { SessionRef } from "../../bridge/records/workspace.ts"
import { assistantMessage, textBlock } from "./records.ts"

export type Without<Event, Field extends string> = Event extends unknown ? Omit<Event, Field> : never

/** An event without the fields that name its chat. */
export type ChatEvent = Without<ProjectRunEvent, keyof SessionRef>

/** What the in-page host knows. A test may change it at any time. */
export interface HostRecords {
  projects: Chat.ChatProject[]
  chats: Chat.ChatInfo[]
  /** By session id, oldest first. */
  histories: Record<string, Chat.ChatMessage[]>
  /** By session id; a chat that is not here is idle. */
  statuses: Record<string, Chat.RunStatus>
  /** By session id: the message before which the chat was taken back. */
  reverts: Record<string, string>
  /** Child session id to parent session id. */
  parents: Record<string, string>
  questions: Chat.QuestionRequest[]
  permissions: Chat.PermissionRequest[]
}

const pageSize = 50

export function historyPage(host: HostRecords, sessionID: string, before?: string): Chat.MessagePage {
  const history = host.histories[sessionID] ?? []
  const end = before ? history.findIndex(({ id }) => id === before) : history.length
  const messages = structuredClone(history.slice(Math.max(0, end - pageSize), end))
  const revertMessageID = host.reverts[sessionID]
  return {
    messages,
    ...(end > pageSize && { nextCursor: messages[0]?.id }),
    ...(revertMessageID && { revertMessageID }),
  }
}

export class ScriptedAgent {
  readonly chat: SessionRef
  readonly #host: HostRecords
  readonly #push: (event: RunEvent) => void
  #step: Chat.ChatMessage | undefined
  #streamed = ""

  constructor(chat: SessionRef, host: HostRecords, push: (event: RunEvent) => void) {
    this.chat = chat
    this.#host = host
    this.#push = push
  }

  /** An event of this chat. */
  push(event: ChatEvent) {
    this.#push({ ...this.chat, ...event } as RunEvent)
  }

  start() {
    this.#host.statuses[this.chat.sessionID] = "busy"
    this.push({ type: "session-status", status: "busy" })
  }

  /** Ends the current assistant message and begins the next. */
  nextStep() {
    this.#endStep()
    const { sessionID } = this.chat
    const history = this.#host.histories[sessionID] ?? []
    const step = assistantMessage(`${sessionID}-answer-${history.length}`, [], { completed: undefined })
    this.#host.histories[sessionID] = [...history, step]
    this.#step = step
    this.push({ type: "message-role", messageID: step.id, role: "assistant" })
    return step
  }

  /** As on the real server, streamed text reaches the history only when its part ends. */
  say(delta: string) {
    const step = this.#step ?? this.nextStep()
    this.#streamed += delta
    this.push({ type: "assistant-delta", messageID: step.id, partID: textID(step), partType: "text", delta })
  }

  /** Adds a block to the current message, or replaces the one with its id. */
  part(block: Chat.ChatBlock) {
    const step = this.#step ?? this.nextStep()
    this.#endText(step)
    this.#store(step, block)
  }

  ask(request: Chat.QuestionRequest) {
    this.#host.questions.push(request)
    this.push({ type: "question-asked", request })
  }

  askPermission(request: Chat.PermissionRequest) {
    this.#host.permissions.push(request)
    this.push({ type: "permission-asked", request })
  }

  /** Settles the run; with `failure` as a failed answer. */
  finish(failure?: { message: string; kind?: "billing" | "stop" }) {
    const step = this.#step ?? this.nextStep()
    this.#endStep()
    if (failure) {
      step.failed = true
      step.completed = undefined
      this.push({ type: "error", ...failure })
    }
    delete this.#host.statuses[this.chat.sessionID]
    this.push({ type: "session-settled", ...historyPage(this.#host, this.chat.sessionID) })
    this.push({ type: "session-status", status: "idle" })
  }

  #endStep() {
    if (!this.#step) return
    this.#endText(this.#step)
    this.#step.completed = true
    this.#step = undefined
  }

  #endText(step: Chat.ChatMessage) {
    if (!this.#streamed) return
    step.text += (step.text && "\n") + this.#streamed
    this.#store(step, textBlock(textID(step), this.#streamed))
    this.#streamed = ""
  }

  #store(step: Chat.ChatMessage, block: Chat.ChatBlock) {
    const index = step.blocks.findIndex(({ id }) => id === block.id)
    step.blocks = index < 0 ? [...step.blocks, block] : step.blocks.with(index, block)
    this.push({ type: "message-part", messageID: step.id, block })
  }
}

const textID = (step: Chat.ChatMessage) => `${step.id}-part-${step.blocks.length}`
