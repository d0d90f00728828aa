// The composer glides between its place under the logo and its place under the transcript.
import type { Attachment } from "svelte/attachments"
import { reducedMotion } from "../../kit/index.ts"

const TIMING = { duration: 420, easing: "cubic-bezier(0.16, 1, 0.3, 1)" }

/** Notes where the slot is before the view updates. Call it while the component that changes the layout starts. */
export function composerMove(layout: () => unknown): Attachment<HTMLElement> {
  let slot: HTMLElement | undefined
  let source: DOMRect | undefined

  $effect.pre(() => {
    layout()
    source = slot?.getBoundingClientRect()
  })

  $effect(() => {
    layout()
    if (!slot || !source || reducedMotion()) return
    const { left, top, width, height } = slot.getBoundingClientRect()
    if (!width || !height) return
    const from = `translate(${source.left - left}px, ${source.top - top}px) scale(${source.width / width}, ${source.height / height})`
    const move = slot.animate({ transform: [from, "none"], transformOrigin: ["top left", "top left"] }, TIMING)
    return () => move.cancel()
  })

  return (element) => {
    slot = element
  }
}
