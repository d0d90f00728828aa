/** The real window: its bridge, and the guards that make a browser's window behave like the app's own. */

import { once } from "node:events"
import { mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { afterAll, beforeAll, describe, expect, test } from "vitest"
import { pushChannels, requestChannels } from "../bridge/channels.ts"
import { type App, hasAppWindow, NO_APP_WINDOW, startApp } from "./testing/app.ts"
import { startSite } from "./testing/site.ts"

describe.skipIf(!hasAppWindow)(hasAppWindow ? "the window" : NO_APP_WINDOW, () => {
  let app: App
  let site: Awaited<ReturnType<typeof startSite>>
  const logFolder = (userData: string) => join(userData, "logs", "velto-code")
  // Names in the log folder, both those planted before the start and the app's own.
  const logs = () => readdirSync(logFolder(app.userData))
  // Takes the log that isn't one of the planted "old" ones and parses it line by line, one JSON
  // object to a line. It reads the file afresh on each call, so it can be polled.
  const loggedCodes = () =>
    readFileSync(join(logFolder(app.userData), logs().find((name) => !name.startsWith("old"))!), "utf8")
      .trim()
      .split("\n")
      .map((line) => JSON.parse(line).code)

  beforeAll(async () => {
    // Whatever the path, the answer is the same three bytes, labelled as a picture.
    site = await startSite((_, response) => response.writeHead(200, { "content-type": "image/png" }).end("png"))
    app = await startApp({
      env: {
        ZODEZIDEZ_WEBSITE_URL: site.url,
        ZODEZIDEZ_GATEWAY_URL: site.url,
        ZODEZIDEZ_SUPPORT_URL: "https://help.test",
      },
      prepare({ userData }) {
        mkdirSync(logFolder(userData), { recursive: true })
        for (let age = 1; age <= 12; age++) {
          const file = join(logFolder(userData), `old-${age}.log`)
          writeFileSync(file, "")
          // Age lowers the modification time: old-1 gets 999 seconds after the epoch and old-12
          // gets 988, so a lower number means a newer file.
          utimesSync(file, 1000 - age, 1000 - age)
        }
      },
    })
  })
  afterAll(async () => {
    await app?.close()
    site.close()
  })

  /** Puts markup over whatever the page shows. */
  const show = (html: string) =>
    app.page.evaluate((markup) => {
      // One probe at a time; a second element with the same id would leave the selectors pointing
      // at the stale one.
      document.querySelector("#probe")?.remove()
      document.body.insertAdjacentHTML("beforeend", `<dialog id="probe">${markup}</dialog>`)
      // A modal dialog lies above the page's other content and dialogs, so clicks reach the
      // markup.
      document.querySelector<HTMLDialogElement>("#probe")!.showModal()
    }, html)

  test("has the whole bridge and the shell's first message, also after a reload", async () => {
    // Run before and after the reload with the same expectations, since a reload builds the page's
    // side of the bridge anew.
    const look = () =>
      app.page.evaluate(async () => ({
        members: Object.keys(veltoDesktop).length,
        platform: await veltoDesktop.getPlatform(),
        info: await window.veltoShell?.info(),
        showsTicket: location.href.includes("ticket"),
      }))
    const { platform } = process
    // The expected size comes from the channel tables themselves: entries of both, merged by key,
    // that have a non-empty name. A new named channel thus raises the count without a change here.
    const members = Object.values({ ...requestChannels, ...pushChannels }).filter(({ name }) => name).length
    const info = { mode: "app", platform, websiteUrl: site.url, supportUrl: "https://help.test" }
    expect(await look()).toEqual({ members, platform, info, showsTicket: false })
    await app.page.reload()
    expect(await look()).toEqual({ members, platform, info, showsTicket: false })
    expect(await app.page.title()).toBe("Zodez Idez")
  })

  test("a frame has no bridge, and a foreign one is refused even with a good ticket", async () => {
    // One frame shares the app's origin. The other is sandboxed without allow-same-origin, which
    // gives it an opaque origin.
    await show(
      `<iframe name="own" src="/index.html"></iframe><iframe name="foreign" sandbox="allow-scripts" srcdoc="x"></iframe>`,
    )
    // The frame must have its own document before a script is evaluated in it.
    await expect.poll(() => app.page.frame("foreign")?.url()).toBe("about:srcdoc")
    const ticket = await app.page.evaluate(() => sessionStorage.getItem("velto-bridge-ticket")!)
    // Runs inside a frame, so it can use nothing from the test but its argument. The ticket
    // travels as the WebSocket subprotocol. Both outcomes resolve, so a refusal can be compared as
    // a value.
    const knock = (protocol: string) =>
      new Promise((resolve) => {
        const socket = new WebSocket("ws://zodezidez.localhost/bridge", protocol)
        socket.onopen = () => resolve("admitted")
        socket.onerror = () => resolve("refused")
      })
    expect(await app.page.frame("foreign")!.evaluate(knock, ticket)).toBe("refused")
    // Covers both frames: sharing the app's origin isn't enough to get the bridge.
    for (const frame of app.page.mainFrame().childFrames()) {
      expect(await frame.evaluate(() => "veltoDesktop" in window)).toBe(false)
    }
    // The ticket was good: the page itself comes back with it.
    await app.page.reload()
    expect(await app.page.evaluate(() => veltoDesktop.getPlatform())).toBe(process.platform)
  })

  test("outside addresses open in the system browser, others nowhere, and the page stays", async () => {
    await show(`<a href="file:///etc/passwd">file</a> <a href="other:thing" target="_blank">other</a>
      <a href="https://a.test/link">link</a> <a href="https://a.test/blank" target="_blank">blank</a>`)
    for (const name of ["file", "other", "link", "blank"])
      await app.page.getByRole("link", { name, exact: true }).click()
    // The same two ways out, a new window and a navigation, but from script and without a click.
    await app.page.evaluate(() => {
      window.open("https://a.test/open")
      location.assign("https://a.test/assign")
    })
    // Already in alphabetical order, as the opened addresses are sorted before the comparison. The
    // file and "other:" links must add nothing to the list.
    const opened = ["assign", "blank", "link", "open"].map((name) => `https://a.test/${name}`)
    await expect.poll(() => app.openedUrls().sort()).toEqual(opened)
    // The probe exists in this document alone, so finding it shows that no navigation replaced the
    // page. The next line shows that no further page was opened.
    expect(await app.page.locator("#probe").count()).toBe(1)
    expect(app.page.context().pages()).toHaveLength(1)
  })

  test("a download passes the guard", async () => {
    await show(`<a href="data:text/plain,kept" download="chip.txt">chip</a>`)
    await app.page.getByRole("link", { name: "chip" }).click()
    // Until the file is there the read throws, and the poll tries again.
    await expect.poll(() => readFileSync(join(app.home, "Downloads", "chip.txt"), "utf8")).toBe("kept")
  })

  test("the page sees the browser's keys before they are cancelled, and never the palette's", async () => {
    await show("<input autofocus>")
    const seen = await app.page.evaluateHandle(() => {
      const seen = { palette: 0, keys: [] as { event: KeyboardEvent; wasCancelled: boolean }[] }
      const note = (event: KeyboardEvent) => {
        // Bare modifier presses are left out. The flag is copied at once and the event itself is
        // kept, so the test can compare the state when the page saw the key with the final one.
        if (!["Control", "Alt"].includes(event.key)) seen.keys.push({ event, wasCancelled: event.defaultPrevented })
      }
      veltoDesktop.onCommandPalette(() => seen.palette++)
      window.addEventListener("keydown", note)
      document.querySelector<HTMLElement>("#probe input")!.addEventListener("keydown", (event) => {
        // For "w" the field notes the event and stops it, so the window's listener never gets it.
        // The key must be cancelled even when the page ends the propagation.
        if (event.key !== "w") return
        note(event)
        event.stopPropagation()
      })
      return seen
    })
    for (const keys of ["F5", "Control+w", "Control+a", "Control+p"]) await app.page.keyboard.press(keys)
    // Control+p is pressed last, so once the palette has been counted the earlier keys have been
    // dispatched too.
    await expect.poll(() => seen.evaluate(({ palette }) => palette)).toBe(1)
    // F5 and Control+w reach the page uncancelled and are cancelled afterwards; Control+a stays
    // with the page. There is no row for "p", because the palette's key isn't shown to the page.
    expect(
      await seen.evaluate(({ keys }) => keys.map((it) => [it.event.key, it.wasCancelled, it.event.defaultPrevented])),
    ).toEqual([
      ["F5", false, true],
      ["w", false, true],
      ["a", false, false],
    ])
  })

  test("a text field has an edit menu that acts on it, and plain text has none", async () => {
    await show(`<p>text</p><input value="привет" size="6">`)
    const field = app.page.locator("#probe input")
    const entry = (name: string) => app.page.getByRole("menuitem", { name })
    // Each choice opens the menu anew with a right click near the field's left edge.
    const choose = async (name: string) => {
      await field.click({ button: "right", position: { x: 12, y: 8 } })
      await entry(name).click()
    }
    await app.page.locator("#probe p").click({ button: "right" })
    // Counting doesn't wait, so this looks at the moment right after the click on plain text.
    expect(await entry("Вставить").count()).toBe(0)

    await choose("Выделить всё")
    await choose("Вырезать")
    expect(await field.inputValue()).toBe("")
    await field.click({ button: "right" })
    // The field was emptied by the cut, so there is nothing selected to copy.
    expect(await entry("Копировать").isDisabled()).toBe(true)
    // Closes the menu, so that the next right click meets the field and not an open menu.
    await app.page.keyboard.press("Escape")
    await choose("Вставить")
    await expect.poll(() => field.inputValue()).toBe("привет")
    // Undo takes back the paste and not the cut before it, so the field is empty again.
    await choose("Отменить")
    expect(await field.inputValue()).toBe("")
  })

  test("an outside picture comes through the host", async () => {
    // The site sends no CORS header, so a fetch by the page itself couldn't read these bytes. The
    // result is a data address built from the type and the body.
    const picture = await app.page.evaluate((url) => window.veltoShell?.fetchPicture(url), site.url)
    expect(picture).toBe(`data:image/png;base64,${btoa("png")}`)
  })

  test("of twelve older logs nine stay, and the new one begins with its start", () => {
    // Of old-1 to old-12 the three oldest go, 10, 11 and 12. With the new log that makes ten
    // files. Single digits keep the text sort in numeric order.
    expect(
      logs()
        .filter((name) => name.startsWith("old"))
        .sort(),
    ).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9].map((age) => `old-${age}.log`))
    expect(loggedCodes()[0]).toBe("diagnostics-started")
  })

  // Has to stay last: it kills the page and stops the host that the tests above share.
  test("a killed page process is logged and brings one dialog", async () => {
    const devTools = await app.page.context().browser()!.newBrowserCDPSession()
    const { processInfo } = await devTools.send("SystemInfo.getProcessInfo")
    // Listening starts before the kill, or the event could pass unnoticed.
    const crashed = once(app.page as unknown as EventTarget, "crash")
    // The process list comes from the browser, as Playwright's page doesn't tell its process id.
    // SIGKILL is signal 9, the code that the dialog shows.
    for (const { type, id } of processInfo) if (type === "renderer") process.kill(id, "SIGKILL")
    await crashed
    await expect.poll(loggedCodes).toContain("renderer-gone")
    await expect.poll(() => app.dialogs().length).toBe(1)
    // The dialogs are compared after the host has stopped, so a second one raised in the meantime
    // would be in the list too.
    await app.host.stop()
    expect(app.dialogs()).toEqual([
      expect.arrayContaining([
        "--text=Окно Zodez Idez неожиданно завершилось\n\nПричина: killed\nКод: 9",
        "--ok-label=Перезапустить",
      ]),
    ])
  })
})
