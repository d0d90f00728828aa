/** Tells the owner of a menu about a press anywhere else, before the pressed element can stop the event. */
import type { Attachment } from "svelte/attachments"

export interface ClickOutsideOptions {
  enabled: boolean
  /** A selector of elements that count as inside, such as a menu that was moved to the app shell. */
  ignore?: string
  onOutside: () => void
}

export function clickOutside(options: ClickOutsideOptions): Attachment {
  return (element) => {
    const onPress = ({ target }: PointerEvent) => {
      if (!options.enabled || !(target instanceof Element) || element.contains(target)) return
      if (options.ignore && target.closest(options.ignore)) return
      options.onOutside()
    }
    document.addEventListener("pointerdown", onPress, true)
    return () => document.removeEventListener("pointerdown", onPress, true)
  }
}
