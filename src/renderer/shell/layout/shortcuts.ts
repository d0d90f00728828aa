// The keys that work everywhere in the window.
import type { KeyPress } from "../../../bridge/keys.ts"
import type { Direction } from "./history.ts"

export function historyDirection(press: KeyPress, platform: string): Direction | undefined {
  const { code, altKey, ctrlKey, metaKey } = press
  const [held, back, forward] =
    platform === "darwin"
      ? [metaKey && !altKey, "BracketLeft", "BracketRight"]
      : [altKey && !metaKey, "ArrowLeft", "ArrowRight"]
  if (!held || ctrlKey) return undefined
  if (code === back) return -1
  return code === forward ? 1 : undefined
}

/** A character or a paste. On Windows AltGr, which types characters, comes as Control with Alt. */
export const entersText = ({ key, code, ctrlKey, altKey, metaKey }: KeyPress) =>
  ctrlKey === altKey && !metaKey ? key.length === 1 : code === "KeyV" && !altKey

/** There the same keys move the caret, or belong to the site. */
export const takesOwnKeys = (target: EventTarget | null) =>
  target instanceof HTMLElement &&
  (target.isContentEditable || target.matches("input, textarea, select, [role=textbox], controlledframe"))
