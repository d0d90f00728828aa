/** Embedded views in the real window: loading, history, the page script, local files and stored data. */

import { mkdirSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { afterAll, beforeAll, describe, expect, test } from "vitest"
import { ANNOTATION_MESSAGES } from "../bridge/records/browser.ts"
import type { EmbeddedView, EmbeddedViewOptions } from "../bridge/shell-messages.ts"
import { type App, hasAppWindow, NO_APP_WINDOW, startApp } from "./testing/app.ts"
import { startSite } from "./testing/site.ts"

/** In the page. */
declare const view: EmbeddedView
/**
 * Filled by open below: a row is the event's name followed by whatever the view passed to the
 * listener, in order of arrival.
 */
declare const heard: [name: string, ...args: unknown[]][]

/**
 * Views get this partition unless a test passes another. The last test stores data under it and
 * clears it again.
 */
const PARTITION = "persist:durev-odirazi-default"
const SITE_PAGE = `<link rel="icon" href="/icon.png">target`
/** Its frame has another site, hence a process of its own, and tells whether the wheel was cancelled there. */
const framing = (url: string) => `<script>onmessage = ({ data }) => { document.title = data }</script>
  <iframe src="${url.replace("127.0.0.1", "localhost")}/framed"></iframe>`
/**
 * The timeout puts the reading of defaultPrevented after the dispatch, when listeners that run
 * later have had their chance to cancel. The target origin is "*" because the parent page lives on
 * another origin.
 */
const FRAMED = `<script>
  addEventListener("wheel", (event) => setTimeout(() => parent.postMessage("cancelled: " + event.defaultPrevented, "*")))
</script>`

// Without an app window the suite is skipped, and its title then gives the reason. The tests share
// one app and one site and run in order; some go on with the view that an earlier one left open.
describe.skipIf(!hasAppWindow)(hasAppWindow ? "a view" : NO_APP_WINDOW, () => {
  let app: App
  let site: Awaited<ReturnType<typeof startSite>>

  beforeAll(async () => {
    // A page's title is its own path, so a test can wait for the title to know which page is
    // shown. "/broken" drops the connection without a byte. "/framing" and "/framed" answer before
    // the x-frame-options header is set, because "/framed" has to load in an ordinary frame; the
    // remaining pages forbid framing and must show in a view all the same.
    site = await startSite((request, response) => {
      if (request.url === "/broken") return response.destroy()
      if (request.url === "/framing") return response.end(framing(site.url))
      if (request.url === "/framed") return response.end(FRAMED)
      response.writeHead(200, { "content-type": "text/html", "x-frame-options": "DENY" })
      response.end(`<title>${request.url}</title>${SITE_PAGE}`)
    })
    app = await startApp()
  })
  afterAll(async () => {
    // If the start of the app failed, there is no app to close, but the site still has to be.
    await app?.close()
    site.close()
  })

  // Replaces the view under test. It disposes of the previous one, reuses or makes the "probe"
  // dialog, creates the view inside it and publishes view and heard as globals of the app's page,
  // where later evaluate calls find them by bare name. The given options come last and override
  // the defaults.
  const open = (options: Partial<EmbeddedViewOptions>) =>
    app.page.evaluate(
      async (given) => {
        // Before the first open there is no such global, and the bare name would throw a
        // ReferenceError; Reflect.get gives undefined instead.
        Reflect.get(window, "view")?.dispose()
        const container = document.querySelector<HTMLDialogElement>("#probe") ?? document.createElement("dialog")
        container.id = "probe"
        container.style.cssText = "width: 600px; height: 400px"
        document.body.append(container)
        // Closing first lets showModal run again on a reused dialog and puts it on top of dialogs
        // opened since. On a new dialog close does nothing.
        container.close()
        container.showModal()
        const pageScript = await veltoDesktop.getBrowserAnnotationPreload()
        // The spread follows pageScript so that a test can put a wrong script in its place.
        const view = window.veltoShell!.createView(container, { pageScript, ...given })
        // A new array for each view, so counts of events start from zero after open.
        const heard: unknown[][] = []
        const names = [
          "navigation-started",
          "navigated",
          "document-ready",
          "load-failed",
          "favicon-updated",
          "message",
        ] as const
        for (const name of names) view.on(name, (...args: unknown[]) => heard.push([name, ...args]))
        Object.assign(window, { view, heard })
      },
      { url: site.url, partition: PARTITION, ...options },
    )
  // Gives a list of argument lists without the name: one event with one argument comes out as
  // [[argument]].
  const heardOf = (name: string) =>
    app.page.evaluate((wanted) => heard.filter(([it]) => it === wanted).map(([, ...args]) => args), name)
  const titled = (title: string) => expect.poll(() => app.page.evaluate(() => view.title())).toBe(title)
  // Two hops: the test evaluates in the app's page, which asks the view to evaluate the expression
  // in the embedded site.
  const inView = (expression: string) => app.page.evaluate((it) => view.evaluate(it), expression)

  test("reports title and icons from a script that the site cannot reach", async () => {
    await open({ url: `${site.url}/first` })
    await titled("/first")
    await inView("document.title = 'changed'")
    await titled("changed")
    // The brackets are the events, the arguments of one event, and the list of icons in its
    // argument. A single event is expected, so the changed title must not report the icons again.
    expect(await heardOf("favicon-updated")).toEqual([[[`${site.url}/icon.png`]]])
    expect(await inView("[typeof veltoDesktop, typeof veltoViewReport]")).toEqual(["undefined", "undefined"])
  })

  test("passes the palette's keys to the page", async () => {
    const palette = await app.page.evaluateHandle(() => {
      const presses: true[] = []
      veltoDesktop.onCommandPalette(() => presses.push(true))
      return presses
    })
    // Uses the view that the previous test left at "/first". The key goes to the embedded page,
    // while the listener that counts it sits in the app's page.
    await (await app.view(/first$/)).keyboard.press("Control+p")
    await expect.poll(() => palette.jsonValue()).toEqual([true])
  })

  test("cancels the wheel with Ctrl, which would zoom the whole app, over the site, its frames and beside it", async () => {
    const { page } = app
    await open({ url: `${site.url}/wheel` })
    await titled("/wheel")
    const { x, y, width } = (await page.locator("controlledframe").boundingBox())!
    await page.keyboard.down("Control")
    // The same check at two points: 50 pixels inside the view, listened to in the site, and 50
    // pixels to the right of its edge, listened to in the app's page.
    for (const [document, left] of [
      [await app.view(/wheel$/), x + 50],
      [page, x + width + 50],
    ] as const) {
      const cancelled = await document.evaluateHandle(() => {
        const turns: boolean[] = []
        // As in the framed page, the flag is read after the dispatch, so the order of the
        // listeners doesn't matter.
        window.addEventListener("wheel", (event) => setTimeout(() => turns.push(event.defaultPrevented)))
        return turns
      })
      // The wheel turns wherever the pointer is, so the pointer has to move first.
      await page.mouse.move(left, y + 50)
      await page.mouse.wheel(0, 100)
      await expect.poll(() => cancelled.jsonValue()).toEqual([true])
    }

    await open({ url: `${site.url}/framing` })
    await page.mouse.move(x + 50, y + 50)
    // Turns the wheel anew at each poll, because a turn made before the inner frame has loaded its
    // listener would go unheard.
    const titleAfterTurn = async () => {
      await page.mouse.wheel(0, 100)
      return page.evaluate(() => view.title())
    }
    await expect.poll(titleAfterTurn).toBe("cancelled: true")
    // Left down, the key would turn the later tests' input into shortcuts.
    await page.keyboard.up("Control")
  })

  test("keeps a history without the blank page, finds text and zooms", async () => {
    await open({ url: `${site.url}/one` })
    await titled("/one")
    const state = () => app.page.evaluate(() => view.navigationState())
    // Nothing to go back to after the first load: a blank page that preceded it must not count as
    // a step.
    expect(await state()).toEqual({ canGoBack: false, canGoForward: false, zoomFactor: 1 })
    await app.page.evaluate((url) => view.load(url), `${site.url}/two`)
    await titled("/two")
    await app.page.evaluate(() => view.back())
    await titled("/one")
    await app.page.evaluate(() => view.setZoom(1.5))
    await expect.poll(state).toEqual({ canGoBack: false, canGoForward: true, zoomFactor: 1.5 })
    await app.page.evaluate(() => view.setZoom(1))
    // The page's text is "target", so part of a word is enough to be found.
    expect(await app.page.evaluate(async () => [await view.find("targ"), await view.find("absent")])).toEqual([
      true,
      false,
    ])

    // pushState changes the address without a new document, hence isInPlace in the event below.
    await inView("history.pushState(null, '', '/inside')")
    await expect.poll(() => app.page.evaluate(() => view.url())).toBe(`${site.url}/inside`)
    expect((await heardOf("navigation-started")).at(-1)).toEqual([
      { url: `${site.url}/inside`, isMainFrame: true, isInPlace: true },
    ])
    // The page script still answers in a document that came back from the history.
    const before = (await heardOf("message")).length
    await app.page.evaluate((ping) => view.send(ping), ANNOTATION_MESSAGES.ping)
    await expect.poll(async () => (await heardOf("message")).length).toBe(before + 1)
  })

  test("reports a failed load, and not its error page", async () => {
    await open({ url: `${site.url}/broken` })
    // The poll waits for the first failure; until then the element is undefined and doesn't match.
    await expect
      .poll(async () => (await heardOf("load-failed"))[0])
      .toEqual([{ url: `${site.url}/broken`, isMainFrame: true, code: -324, description: "ERR_EMPTY_RESPONSE" }])
    await app.page.evaluate((url) => view.load(url), `${site.url}/mended`)
    // Exactly one document is ready although two loads were started: the error page of the first
    // must not be counted. The same holds for "navigated" below.
    await expect.poll(() => heardOf("document-ready")).toHaveLength(1)
    await titled("/mended")
    expect(await heardOf("navigated")).toEqual([[{ url: `${site.url}/mended`, isMainFrame: true }]])
  })

  // One option at a time is wrong while the others keep the defaults of open, so each row shows
  // that its own option is enough for a refusal.
  test.each([{ pageScript: "file:///other.js" }, { partition: "persist:other" }, { url: "javascript:1" }])(
    "is refused with %o",
    async (options) => {
      // Opening doesn't throw. The refusal shows later, as a rejected call and one "load-failed"
      // event.
      await open(options)
      await expect(app.page.evaluate(() => view.contentsID())).rejects.toThrow("не может открыть")
      expect(await heardOf("load-failed")).toHaveLength(1)
    },
  )

  test("shows a project's file with its modules, but lets it read nothing as data or outside the project", async () => {
    // The space and the Cyrillic letters get percent-encoded in the file's address, so the path
    // must survive the way there and back.
    const project = join(app.home, "мой проект")
    mkdirSync(join(project, "pages"), { recursive: true })
    writeFileSync(join(project, "pages", "index.html"), `<script type="module" src="../main.js"></script>`)
    writeFileSync(join(project, "main.js"), `document.title = "from module"`)
    writeFileSync(join(project, "framed.html"), `<script src="framed.js"></script>`)
    writeFileSync(join(project, "framed.js"), `parent.postMessage("from frame", "*")`)
    writeFileSync(join(project, "secret.txt"), "secret")
    writeFileSync(join(app.home, "outside.js"), "")
    symlinkSync(join(app.home, "outside.js"), join(project, "link.js"))
    const url = `${pathToFileURL(join(project, "pages", "index.html"))}?a=1`
    await open({ url, projectDirectory: project })
    await titled("from module")
    expect(await heardOf("navigated")).toEqual([[{ url, isMainFrame: true }]])

    // Turns a promise into one of two words, so a refusal comes back as a value and not as an
    // exception. The work must be an expression that yields a promise.
    const outcome = (work: string) => inView(`${work}.then(() => "got it", () => "refused")`)
    // A leading slash means the project's folder, not the disk's root. The query makes it a new
    // module address, so the module loaded by the page isn't simply reused.
    expect(await outcome(`import("/main.js?again")`)).toBe("got it")
    // The link lies inside the project but its target doesn't, and the target decides.
    expect(await outcome(`import("/link.js")`)).toBe("refused")
    expect(await outcome(`fetch("/secret.txt")`)).toBe("refused")
    // The promise's resolve function is assigned as the frame's onload handler. Reading the
    // document of a frame from another origin throws, which outcome turns into "refused".
    const framed = `new Promise((onload) => document.body.append(Object.assign(document.createElement("iframe"), { src: "/secret.txt", onload })))`
    expect(await outcome(`${framed}.then(() => frames[0].document)`)).toBe("refused")

    // Sends the frame added above to another page. Its script runs and can post to the parent,
    // though the parent can't read its document.
    await inView(`onmessage = ({ data }) => { document.title = data }; frames[0].location = "/framed.html"`)
    await titled("from frame")
  })

  test("keeps a partition's data apart, until it is cleared", async () => {
    // Opens a new view on the partition and reads what that view finds, so whatever is returned
    // has outlived the previous view.
    const storedIn = async (partition: string) => {
      await open({ url: `${site.url}/data`, partition })
      await titled("/data")
      return inView("[document.cookie, localStorage.getItem('a')]")
    }
    // Called for its side effect: it leaves a view open on the default partition, where the next
    // line writes.
    await storedIn(PARTITION)
    await inView("document.cookie = 'a=1'; localStorage.setItem('a', '1')")
    expect(await storedIn("persist:durev-odirazi-other")).toEqual(["", null])
    expect(await storedIn(PARTITION)).toEqual(["a=1", "1"])
    // The view on this partition is still open while its data are cleared.
    expect(await app.page.evaluate((partition) => veltoDesktop.clearBrowserData(partition), PARTITION)).toBe(true)
    expect(await storedIn(PARTITION)).toEqual(["", null])
  })
})
