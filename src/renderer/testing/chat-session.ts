// A chat session controller of its own, as a side chat has, with chat "a" open and chat "b" beside it.
import { onTestFinished } from "vitest"
import type { ChatMessage } from "../../bridge/records/chat.ts"
import { ChatSessionController } from "../chat-state/chat-session-controller.ts"
import { forgetQueues } from "../chat-state/run/prompt-queue.svelte.ts"
import { errorMessage } from "../state/errors.ts"
import { answered } from "./app.ts"
import { chatInfo, createDesktop, workspace } from "./desktop.ts"
import type { HostRecords } from "./scripted-agent.ts"

/**
 * Chat "a" starts with `history`, unless `records.histories` has an "a" of its own, which is
 * spread later and wins. A `chats` list in `records` replaces the two default chats, so it has to
 * list "a" itself if the test needs that record.
 */
export async function openChatSession(history: ChatMessage[] = [], records: Partial<HostRecords> = {}) {
  const histories = { a: history, ...records.histories }
  const desktop = createDesktop({ chats: [chatInfo("a"), chatInfo("b")], ...records, histories })
  const errors: string[] = []
  const chat = new ChatSessionController({
    workspace: () => workspace,
    directory: () => workspace.directory,
    model: () => ({ modelID: "test-model", providerID: "velto", reasoningEffort: "", agentID: "" }),
    onChatsChanged: () => {},
    onError: (error) => errors.push(errorMessage(error)),
  })
  chat.start()
  // Registered before the first `open`, so the controller is also destroyed when opening fails.
  onTestFinished(() => {
    chat.destroy()
    forgetQueues()
  })

  // Opening can set off further bridge calls, so one more task is waited for before the test
  // looks.
  async function open(sessionID: string) {
    await chat.open({ sessionID, directory: workspace.directory })
    await answered()
  }
  await open("a")

  return {
    desktop,
    chat,
    errors,
    open,
    agent: desktop.agent("a"),
    // The returned promise is left to the test, which can act while the send is still held.
    submit(prompt: string) {
      chat.prompt = prompt
      return chat.submit()
    },
    texts: () => chat.messages.map(({ text }) => text),
    // Calls are recorded before they are answered, so held and failed sends are listed too.
    sent: () => desktop.calls("sendPrompt").map(([request]) => request.prompt),
  }
}
