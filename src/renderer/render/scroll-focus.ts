/** Makes a box a tab stop only while it has something to scroll, so that the keyboard reaches all of its content. */

/** The box's first child must hold its content: once the box is at its limit, only that child grows. */
export function focusableWhileScrolling(box: HTMLElement): () => void {
  const observer = new ResizeObserver(() => {
    if (box.scrollWidth > box.clientWidth || box.scrollHeight > box.clientHeight) box.tabIndex = 0
    else box.removeAttribute("tabindex")
  })
  observer.observe(box)
  if (box.firstElementChild) observer.observe(box.firstElementChild)
  return () => observer.disconnect()
}
