/** Copies a text to the clipboard, through a selection where the clipboard interface is missing or refuses. */

/** Answers whether it worked; a failure is also logged. */
export async function copyText(text: string): Promise<boolean> {
  let clipboardError: unknown
  if (navigator.clipboard) {
    try {
      await navigator.clipboard.writeText(text)
      return true
    } catch (error) {
      clipboardError = error
    }
  }
  if (copyThroughSelection(text)) return true
  console.warn("Не удалось скопировать текст", clipboardError)
  return false
}

function copyThroughSelection(text: string): boolean {
  const focused = document.activeElement
  const area = document.createElement("textarea")
  area.readOnly = true
  area.value = text
  area.style.cssText = "position: fixed; top: 0; opacity: 0; pointer-events: none"
  document.body.append(area)
  try {
    area.select()
    return document.execCommand("copy")
  } catch (error) {
    console.warn("Не удалось скопировать текст через выделение", error)
    return false
  } finally {
    area.remove()
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  }
}
