/** How the real app starts and ends: a second start, every way to quit, and the modes without a window of its own. */

import { execFileSync } from "node:child_process"
import { globSync, readdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { afterAll, beforeAll, describe, expect, test } from "vitest"
import { type App, hasAppWindow, NO_APP_WINDOW, startApp } from "./testing/app.ts"
import { startSite } from "./testing/site.ts"

const modeOf = (app: App) => app.page.evaluate(async () => (await window.veltoShell?.info())?.mode)
const platformOf = (page: App["page"]) => page.evaluate(() => veltoDesktop.getPlatform())
const commandLines = () => execFileSync("ps", ["-eww", "-o", "args"], { encoding: "utf8" }).split("\n")

describe.skipIf(!hasAppWindow)(hasAppWindow ? "with a window" : NO_APP_WINDOW, () => {
  let app: App
  const browserProcesses = () => commandLines().filter((line) => line.includes(app.userData))

  beforeAll(async () => {
    app = await startApp()
    await app.page.evaluate(() => localStorage.setItem("probe", "kept"))
  })
  afterAll(() => app?.close())

  test("a second start ends by itself and brings the first window back", async () => {
    const devTools = await app.page.context().newCDPSession(app.page)
    const state = async () => (await devTools.send("Browser.getWindowForTarget")).bounds.windowState
    await app.page.evaluate(() => veltoDesktop.minimizeWindow())
    await expect.poll(state).toBe("minimized")

    const second = app.machine.startHost()
    await second.printed(/already running/)
    expect(await second.exited).toBe(0)
    expect(readdirSync(join(app.userData, "logs", "velto-code"))).toHaveLength(1)
    await expect.poll(state).toBe("normal")
  })

  test("no command line holds a ticket", () => {
    expect(browserProcesses()).not.toEqual([])
    expect(browserProcesses().filter((line) => line.includes("ticket"))).toEqual([])
  })

  test.each([
    ["closing the window", () => app.page.evaluate(() => void setTimeout(() => veltoDesktop.closeWindow())), 0],
    ["SIGTERM", () => app.host.stop("SIGTERM"), 0],
    ["SIGKILL", () => app.host.stop("SIGKILL"), "SIGKILL"],
  ])("after %s no process is left, and the next start finds the page's storage", async (_, end, exit) => {
    await end()
    expect(await app.host.exited).toBe(exit)
    await expect.poll(browserProcesses).toEqual([])
    await app.restart()
    expect(await modeOf(app)).toBe("app")
    expect(await app.page.evaluate(() => localStorage.getItem("probe"))).toBe("kept")
  })

  test.runIf(process.platform === "linux")(
    "a changed manifest reaches the profile, and the storage stays",
    async () => {
      const look = () =>
        app.page.evaluate(() => [matchMedia("(display-mode: unframed)").matches, localStorage.getItem("probe")])
      expect(await look()).toEqual([true, "kept"])
      await app.restart({ XDG_CURRENT_DESKTOP: "GNOME" })
      expect(await look()).toEqual([false, "kept"])
      await app.restart({ XDG_CURRENT_DESKTOP: "GNOME" })
      expect(await look()).toEqual([false, "kept"])
      expect(globSync(".local/**/*.desktop", { cwd: app.home })).toEqual([])
    },
  )

  test("a browser that can no longer run the app shows a plain window, and says what is missing", async () => {
    const browser = app.machine.desktop.env.RADAD_BROWSER
    const without = join(app.home, "browser-without-apps")
    const script = `#!/bin/sh\ncase "$*" in *--no-startup-window*) exit 3;; esac\nexec "${browser}" "$@"`
    writeFileSync(without, script, { mode: 0o755 })
    await app.restart({ RADAD_BROWSER: without, XDG_CURRENT_DESKTOP: "GNOME" })
    expect(await modeOf(app)).toBe("plain")
    expect(app.host.output()).toMatch(/without the in-app browser: .+\nPins and theme/)
    await app.page.reload()
    expect(await platformOf(app.page)).toBe(process.platform)
  })

  test("the development address gets the bridge, although another server delivers it", async () => {
    const site = await startSite((_, response) => response.writeHead(200, { "content-type": "text/html" }).end("dev"))
    await app.restart({ RADAD_RENDERER_URL: site.url }).finally(site.close)
    expect(app.page.url()).toBe(`${site.url}/#/`)
    expect(await platformOf(app.page)).toBe(process.platform)
  })
})

describe("without a display", () => {
  let app: App
  const addressIn = (output: string) => output.match(/http:\/\/127\.0\.0\.1\S+/g) ?? []
  const visit = async (address: string) => {
    const page = await app.page.context().newPage()
    await page.goto(address)
    return page
  }

  beforeAll(async () => {
    app = await startApp({
      env: process.platform === "linux" ? { DISPLAY: "", WAYLAND_DISPLAY: "" } : { RADAD_BROWSER: "none" },
    })
  })
  afterAll(() => app?.close())

  test("it prints one address, which works once, and the page there survives a reload", async () => {
    const [address, ...others] = addressIn(app.host.output())
    expect(others).toEqual([])
    await app.page.reload()
    expect(await modeOf(app)).toBe("tab")

    const late = await visit(address!)
    await expect(platformOf(late)).rejects.toThrow("Нет связи с приложением")
    await late.getByRole("dialog", { name: "Нет связи с Zodez Idez" }).waitFor()
  })

  test("a profile folder that can't be written ends the start with one sentence that names it", async () => {
    const folder = join(app.home, "file", "profile")
    writeFileSync(join(app.home, "file"), "")
    const host = app.machine.startHost({ RADAD_TEST_PROFILE_DIR: folder })
    expect(await host.exited).toBe(1)
    expect(host.output()).toBe(`Zodez Idez can't write to its profile folder ${folder}: not a directory\n`)
  })

  test("a second start prints a new address, and the next run keeps the port", async () => {
    const second = app.machine.startHost()
    const [address] = await second.printed(/http:\S+(?=\n)/)
    expect(await platformOf(await visit(address))).toBe(process.platform)
    await app.restart()
    expect(new URL(app.page.url()).origin).toBe(new URL(address).origin)
  })
})
