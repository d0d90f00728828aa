// The chats that controllers show at the moment. Each tells the user of its chat's failures; the app does so for all
// other chats.
import type { SessionRef } from "../../bridge/records/workspace.ts"
import type { OpenChat } from "./open-chat.svelte.ts"
import { questionDrafts } from "./question-drafts.svelte.ts"
import { chatsWithQueue, forgetQueue } from "./run/prompt-queue.svelte.ts"

const controlled = new Set<OpenChat>()

export function keepShown(chat: OpenChat) {
  controlled.add(chat)
  return () => void controlled.delete(chat)
}

const viewsOf = (ref: SessionRef) => [...controlled].filter((chat) => chat.is(ref))

/** A chat that is still being opened gets no events yet. */
export const isShown = (ref: SessionRef) => viewsOf(ref).some((chat) => !chat.opening)

/** Those that are shown, and those for which a prompt waits. */
export const chatsInUse = () => [...[...controlled].flatMap(({ session }) => session ?? []), ...chatsWithQueue()]

/** For a chat that is gone: its views close, and what waits for it can never be sent. */
export function endUse(ref: SessionRef) {
  for (const chat of viewsOf(ref)) chat.options.onDeleted?.()
  forgetQueue(ref)
  questionDrafts.forget(({ sessionID }) => sessionID === ref.sessionID)
}
