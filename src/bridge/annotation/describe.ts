// Tells the agent which element the user means: where it is in the document, what it says, and where it is on screen.
import type { BrowserRect } from "../records/browser.ts"

const READABLE_ID = /^[A-Za-z][\w:.-]*$/
const MAX_LABEL_LENGTH = 96

// A form's fields hide its own properties: with <input name="id"> in it, `form.id` is that input. So everything is
// read through the prototype.
const read = <Name extends keyof Element>(element: Element, name: Name): Element[Name] =>
  Reflect.get(Element.prototype, name, element)

const tagOf = (element: Element) => read(element, "tagName").toLowerCase()

const placeAmongItsKind = (element: Element) => {
  let place = 1
  for (let it = read(element, "previousElementSibling"); it; it = read(it, "previousElementSibling")) {
    if (tagOf(it) === tagOf(element)) place++
  }
  return place
}

/** From the root to the element; the walk up ends at the first usable id. */
export const elementPath = (element: Element) => {
  const parts: string[] = []
  for (let it: Element | null = element; it && it !== document.documentElement; it = read(it, "parentElement")) {
    const id = read(it, "id")
    if (READABLE_ID.test(id)) {
      parts.unshift(`${tagOf(it)}#${CSS.escape(id)}`)
      break
    }
    const classes = [...read(it, "classList")].slice(0, 3).map((name) => `.${CSS.escape(name)}`)
    parts.unshift(`${tagOf(it)}${classes.join("")}:nth-of-type(${placeAmongItsKind(it)})`)
  }
  return ["html", ...parts].join(" > ")
}

export const elementLabel = (element: Element) => {
  const source = element.getAttribute("aria-label") || element.getAttribute("title") || read(element, "textContent")
  const text = (source ?? "").replace(/\s+/g, " ").trim().slice(0, MAX_LABEL_LENGTH)
  // The cut may have halved a surrogate pair.
  return text ? `${tagOf(element)}: ${text.replace(/[\ud800-\udbff]$/, "")}` : tagOf(element)
}

/** The element's box within the viewport, grown to whole pixels. */
export const rectFor = (element: Element): BrowserRect => {
  const box = element.getBoundingClientRect()
  const x = Math.floor(Math.max(0, box.left))
  const y = Math.floor(Math.max(0, box.top))
  const width = Math.max(0, Math.ceil(Math.min(innerWidth, box.right)) - x)
  const height = Math.max(0, Math.ceil(Math.min(innerHeight, box.bottom)) - y)
  return { x, y, width, height }
}
