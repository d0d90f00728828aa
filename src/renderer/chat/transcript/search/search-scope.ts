// Several transcripts can be on screen at once. This says which of them answers Ctrl+F.

let main: Element | undefined
let current: Element | undefined

export function registerMainSearchScope(element: Element) {
  main = element
  current = element
  return () => {
    if (main === element) main = undefined
    releaseSearchScope(element)
  }
}

export function setChatSearchScope(element: Element) {
  current = element
}

/** For a transcript that goes away. */
export function releaseSearchScope(element: Element) {
  if (current === element) current = main
}

export function restoreMainSearchScope() {
  current = main ?? current
}

export const isActiveSearchScope = (element: Element | undefined) =>
  element !== undefined && (element === current || element.contains(document.activeElement))
