/**
 * What the bridge script draws itself lies in a shadow root, out of reach of the page's styles. It takes the page's
 * tokens, and the system's colours where the page has not loaded.
 */

const STYLES = `
  dialog, menu {
    box-sizing: border-box;
    border: 1px solid var(--line-control, GrayText);
    background: var(--surface-overlay, Canvas) padding-box;
    color: var(--text, CanvasText);
    font: var(--type-ui, 13px / 20px system-ui);
    app-region: no-drag;
  }
  button { border: 0; background: none; color: inherit; font: inherit; }
  :focus-visible { outline: 2px solid var(--accent, Highlight); outline-offset: 1px; }

  menu {
    inset: auto;
    width: 184px;
    margin: 0;
    padding: var(--space-4, 4px);
    border-radius: var(--radius-lg, 10px);
    box-shadow: var(--shadow-overlay);
    user-select: none;
  }
  menu button {
    display: block;
    width: 100%;
    height: var(--control, 28px);
    padding: 0 var(--space-8, 8px);
    border-radius: var(--radius-sm, 6px);
    text-align: start;
  }
  menu button.active { background: var(--fill-hover, ButtonFace); }
  menu button[aria-disabled="true"] { opacity: 0.45; }
  hr { margin: var(--space-4, 4px) -4px; border: 0; border-top: 1px solid var(--line, GrayText); }

  dialog {
    width: 440px;
    padding: var(--space-20, 20px);
    border-radius: var(--radius-xl, 12px);
    box-shadow: var(--shadow-dialog);
  }
  dialog::backdrop { background: var(--scrim, rgb(0 0 0 / 0.3)); }
  form { display: grid; gap: var(--space-8, 8px); }
  h2 { margin: 0; font: var(--type-heading, 600 15px / 22px system-ui); }
  p { margin: 0; color: var(--text-secondary, CanvasText); }
  p[role="alert"] { color: var(--danger, red); }
  footer { display: flex; justify-content: end; gap: var(--space-8, 8px); margin-top: var(--space-8, 8px); }
  input, footer button {
    box-sizing: border-box;
    height: var(--control-lg, 32px);
    padding: 0 var(--space-12, 12px);
    border: 1px solid var(--line-control, GrayText);
    border-radius: var(--radius, 8px);
    background: var(--surface-raised, Field);
    color: inherit;
    font: inherit;
  }
  footer button { font-weight: var(--weight-medium, 500); }
  footer button[type="submit"] {
    border-color: transparent;
    background: var(--accent, Highlight);
    color: var(--on-accent, HighlightText);
  }
`

/**
 * Properties are set on the object, not written as attributes, so they take their DOM names, such
 * as `tabIndex` and `ariaLabel`. String children become text nodes, so a title or a path with `<`
 * in it is shown as it is and not parsed as markup.
 */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const node = Object.assign(document.createElement(tag), properties)
  node.append(...children)
  return node
}

/** Answers the element to remove when the overlay has served. */
export function mountOverlay(content: HTMLElement, parent: Element = document.body ?? document.documentElement) {
  const holder = element("div")
  // The holder makes no box of its own, so it adds no gap or item to the layout of the parent.
  holder.style.display = "contents"
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(STYLES)
  // The root has to be open: the edit menu finds the entry under the pointer through
  // `composedPath()` in a window listener, and with a closed root that path would end at the
  // holder.
  const root = holder.attachShadow({ mode: "open" })
  // The sheet applies only inside this root, while custom properties are inherited across its
  // border. That is how `var(--text, CanvasText)` finds the page's token, or falls back to the
  // system's colour.
  root.adoptedStyleSheets = [sheet]
  root.append(content)
  // The content is in the document when this returns, so callers may call `showModal` or
  // `showPopover` at once; both throw on a detached element.
  parent.append(holder)
  return holder
}
