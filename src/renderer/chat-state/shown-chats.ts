// The chats that controllers show at the moment. Each tells the user of its chat's failures; the app does so for all
// other chats.
import type { SessionRef } from "../../bridge/records/workspace.ts"
import type { OpenChat } from "./open-chat.svelte.ts"

const controlled = new Set<OpenChat>()

export function keepShown(chat: OpenChat) {
  controlled.add(chat)
  return () => void controlled.delete(chat)
}

/** A chat that is still being opened gets no events yet. */
export const isShown = (ref: SessionRef) => [...controlled].some((chat) => chat.is(ref) && !chat.opening)
