// A chat that was opened fades in once its history is there.
import type { Attachment } from "svelte/attachments"
import { reducedMotion } from "../../kit/index.ts"
import { whenChanged } from "../../state/when-changed.svelte.ts"
import type { ChatViewProps } from "./chat-view-props.ts"

const FADE = { opacity: [0, 1], translate: ["0 10px", "0 0"] }

export const entryFade =
  (view: () => ChatViewProps): Attachment<HTMLElement> =>
  (content) => {
    // Stays true once the view has had no session, so a session chosen after that fades in even
    // when `opening` isn't set for it.
    let sawEmptySession = false
    let fadingSession = $state("")

    whenChanged(
      () => view().sessionID ?? "",
      (sessionID) => {
        sawEmptySession ||= !sessionID
        fadingSession = view().opening || sawEmptySession ? sessionID : ""
      },
    )
    // Empty while the history is loading, so the fade starts when `opening` ends and not over a
    // blank transcript.
    whenChanged(
      () => (view().opening ? "" : fadingSession),
      (sessionID) => {
        if (!sessionID || reducedMotion()) return
        const fade = content.animate(FADE, { duration: 180, easing: "cubic-bezier(0.16, 1, 0.3, 1)" })
        return () => fade.cancel()
      },
    )
  }
