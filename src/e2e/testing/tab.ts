// The app in a tab of a browser that the test starts. A tab opens addresses and asks for paths by itself; here it hands
// both to the test's desktop, so that a test reads the same with a window and without one.
import { spawnSync } from "node:child_process"
import { join } from "node:path"
import { chromium } from "playwright-core"
import type { Desktop } from "./desktop.ts"
import { browserForTests } from "./host.ts"

declare function runOnDesktop(program: "xdg-open" | "zenity", argument: string): Promise<string>

/** Runs in the page, before the bridge script. */
function useDesktop() {
  window.open = (url) => {
    void runOnDesktop("xdg-open", String(url))
    return null
  }
  const { showModal } = HTMLDialogElement.prototype
  HTMLDialogElement.prototype.showModal = async function () {
    showModal.call(this)
    const path = this.querySelector<HTMLInputElement>('input[aria-label="Полный путь"]')
    if (!path) return
    path.value = await runOnDesktop("zenity", this.ariaLabel ?? "")
    this.close(path.value && "chosen")
  }
}

export async function openTab(address: string, desktop: Desktop) {
  const args = ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"]
  const browser = await chromium.launch({ executablePath: browserForTests.path, args })
  const permissions = ["clipboard-read", "clipboard-write"]
  const context = await browser.newContext({ viewport: { width: 1368, height: 860 }, permissions })
  const page = await context.newPage()
  await page.exposeFunction("runOnDesktop", (program: string, argument: string) =>
    spawnSync(join(desktop.folder, program), [argument], { encoding: "utf8" }).stdout.replace(/\n$/, ""),
  )
  await page.addInitScript(useDesktop)
  await page.goto(address)
  return { browser, page, pageAt: () => Promise.reject(new Error("A tab has no embedded views")) }
}
