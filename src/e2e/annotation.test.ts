// The element picker in a view of the real window, on a site that forbids framing and inline styles.
import type { Page } from "playwright-core"
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest"
import { type AnnotationSelection, ANNOTATION_MESSAGES as names } from "../bridge/records/browser.ts"
import type { EmbeddedView } from "../bridge/shell-messages.ts"
import { type App, hasAppWindow, NO_APP_WINDOW, startApp } from "./testing/app.ts"
import { startSite } from "./testing/site.ts"

/** In the UI page. */
declare const picker: { view: EmbeddedView; heard: unknown[][] }
/** In the site. */
declare const seen: string[]

/**
 * Each element is a trap for the description: line breaks inside a text, an id that starts with a
 * digit, a class with a colon, inputs whose names hide the form's own `id` and `tagName`, and a
 * text of 100 letters. The site listens in the capture phase, so it would notice an event that is
 * stopped later.
 */
const SITE = `<!doctype html><meta charset="utf-8"><title>Сайт</title>
<main id="main"><div>first</div><div class="a b"><span> Привет,
  мир </span></div></main>
<div id="1st" class="a b:c d e f"><button aria-label="Close">X</button></div>
<form id="search"><input type="hidden" name="id"><input type="hidden" name="tagName"><p>${"я".repeat(100)}</p></form>
<script>
  const seen = []
  for (const type of ["click", "keydown"]) document.addEventListener(type, (event) => seen.push(event.key ?? type), true)
</script>`

describe.skipIf(!hasAppWindow)(hasAppWindow ? "the picker" : NO_APP_WINDOW, () => {
  let server: Awaited<ReturnType<typeof startSite>>
  let app: App
  let site: Page
  // Shared by the tests and not reset, because the picker ignores a start whose number is not
  // higher than the last.
  let operation = 0

  // The view lives in the UI page, so name and arguments travel there as data.
  const send = (name: string, ...args: unknown[]) =>
    app.page.evaluate((message) => picker.view.send(message.name, ...message.args), { name, args })

  /** The script's messages since the last call, once the one named has come. */
  const heardUntil = async (name: string) => {
    await app.page.waitForFunction((last) => picker.heard.some(([heard]) => heard === last), name)
    // Empties the list while reading it, so the next call starts afresh.
    return app.page.evaluate(() => picker.heard.splice(0))
  }

  const start = async () => {
    await send(names.start, ++operation)
    // The list must hold this one message, so a stray one from an earlier step fails here.
    expect(await heardUntil(names.started)).toEqual([[names.started, operation]])
  }

  const pick = async (selector: string) => {
    await start()
    await site.click(selector)
    const [[, selection, answered] = []] = await heardUntil(names.selected)
    expect(answered).toBe(operation)
    return selection as AnnotationSelection
  }

  const highlights = () => site.locator("[data-durev-odirazi-annotation]")
  const seenBySite = () => site.evaluate(() => seen.splice(0))

  beforeAll(async () => {
    server = await startSite((_, response) => {
      response.setHeader("content-type", "text/html")
      // The policy forbids framing and inline styles, so both the view and the highlight have to
      // work without them.
      response.setHeader("content-security-policy", "frame-ancestors 'none'; style-src 'none'").end(SITE)
    })
    app = await startApp()
    await app.page.evaluate(async (url) => {
      const container = document.body.appendChild(document.createElement("div"))
      container.style.cssText = "position: fixed; inset: 0; z-index: 10000; display: flex; background: white"
      const pageScript = await veltoDesktop.getBrowserAnnotationPreload()
      const view = window.veltoShell!.createView(container, { url, partition: "persist:durev-odirazi-a", pageScript })
      const heard: unknown[][] = []
      // Attached right after the view is made, so that the script's first message is not missed;
      // `heardUntil` below waits for it.
      view.on("message", (...message) => heard.push(message))
      Object.assign(window, { picker: { view, heard } })
    }, `${server.url}/page?a#b`)
    site = await app.view(/\/page\?a#b$/)
    await site.waitForLoadState()
    await heardUntil(names.ready)
  }, 120_000)

  // Drops the events that the previous test left in the site's list.
  beforeEach(async () => void (await seenBySite()))

  afterAll(async () => {
    await app?.close()
    server.close()
  })

  test("reports the clicked element; the site sees neither that click nor a trace of the picker", async () => {
    const selection = await pick("span")
    expect(selection).toMatchObject({
      url: site.url(),
      title: "Сайт",
      elementPath: "html > main#main > div.a.b:nth-of-type(2) > span:nth-of-type(1)",
      elementLabel: "span: Привет, мир",
    })
    const box = await site.locator("span").evaluate((span) => span.getBoundingClientRect().toJSON())
    // The bounds are whole pixels that enclose the element: a top of 20.4 becomes 20, a right edge
    // of 80.2 becomes 81.
    expect(selection.bounds.y).toBe(Math.floor(box.top))
    expect(selection.bounds.x + selection.bounds.width).toBe(Math.ceil(box.right))
    expect(await seenBySite()).toEqual([])
    expect(await highlights().count()).toBe(0)
    expect(await site.evaluate(() => document.documentElement.style.cursor)).toBe("")

    // With the picking over, a click reaches the site again.
    await site.click("span")
    expect(await seenBySite()).toEqual(["click"])
  })

  // A path begins at the nearest usable id. `1st` is passed over, so the button's path begins at
  // the body, with three of the five classes and the colon escaped. The form is found by `search`
  // despite its input named `id`. The 100 letters are cut to 96.
  test.for([
    ["button", "html > body:nth-of-type(1) > div.a.b\\:c.d:nth-of-type(1) > button:nth-of-type(1)", "button: Close"],
    ["form p", "html > form#search > p:nth-of-type(1)", `p: ${"я".repeat(96)}`],
  ] as const)("describes %s", async ([selector, elementPath, elementLabel]) => {
    expect(await pick(selector)).toMatchObject({ elementPath, elementLabel })
  })

  test("one highlight follows the pointer; Escape cancels, and only other keys reach the site", async () => {
    await site.click("span")
    await start()
    // A second start without a cancel must not add a second highlight: the locator below throws if
    // it matches two elements.
    await start()
    await site.hover("button")
    const width = (selector: ReturnType<Page["locator"]>) => selector.evaluate((it) => it.getBoundingClientRect().width)
    const button = await width(site.locator("button"))
    await expect.poll(async () => Math.abs((await width(highlights())) - button), { timeout: 20_000 }).toBeLessThan(2)

    await site.keyboard.press("a")
    await site.keyboard.press("Escape")
    expect(await heardUntil(names.cancelled)).toEqual([[names.cancelled, operation]])
    // The click is the one before the start. Escape is missing, as the picker kept it.
    expect(await seenBySite()).toEqual(["click", "a"])
  })

  test("a cancel removes the picker without a word, and a start that is not newer is ignored", async () => {
    await start()
    await send(names.cancel, ++operation)
    // The same number, a fraction, a string and a number beyond the exact integers are all
    // refused.
    for (const stale of [operation, operation + 0.5, "99", 2 ** 53]) await send(names.start, stale)
    // The answer to this ping marks the end of the wait. Hearing nothing else shows that neither
    // the cancel nor a refused start was answered.
    await send(names.ping)
    expect(await heardUntil(names.ready)).toEqual([[names.ready]])
    expect(await highlights().count()).toBe(0)
  })
})
