/** The stack of open modals. Everything outside the topmost is inert and hidden from assistive technology. */

interface Modal {
  root: Element
  /** The body's children that were there when the modal opened. What is appended later lies above it. */
  covered: HTMLElement[]
}

let stack = $state.raw<readonly Modal[]>([])
const before = new Map<HTMLElement, { inert: boolean; ariaHidden: string | null }>()

export function makeInertOutside(root: Element): void {
  const children = document.querySelectorAll<HTMLElement>("body > :not([data-above-modals])")
  stack = [...stack, { root, covered: [...children].filter((child) => child !== root) }]
  coverForTopmost()
}

/** Releases the modal of that root, or else the topmost. */
export function releaseInertOutside(root = stack.at(-1)?.root): void {
  stack = stack.filter((modal) => modal.root !== root)
  coverForTopmost()
}

export function isTopmostModal(root: Element): boolean {
  return stack.at(-1)?.root === root
}

/** For shortcuts of the whole window, which should rest while a dialog is open, and for what the dialog can't dim. */
export function hasOpenModal(): boolean {
  return stack.length > 0
}

function coverForTopmost(): void {
  const covered = stack.at(-1)?.covered ?? []
  for (const [element, state] of before) {
    if (covered.includes(element)) continue
    Object.assign(element, state)
    before.delete(element)
  }
  for (const element of covered) {
    if (!before.has(element)) before.set(element, { inert: element.inert, ariaHidden: element.ariaHidden })
    element.inert = true
    element.ariaHidden = "true"
  }
}
