// The browser that tests run in: the machine's own Chromium, else the headless one that comes with the packages.
// That one shows pages only; it can't install the app or open its window.
import { existsSync } from "node:fs"
import { delimiter, join } from "node:path"

const names = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"]

export const testBrowser = async () => {
  const folders = (process.env.PATH ?? "").split(delimiter)
  const installed = names.flatMap((name) => folders.map((folder) => join(folder, name))).find(existsSync)
  if (installed) return { path: installed, installed: true }
  // The tests of the window would be skipped.
  if (process.env.CI === "true") throw new Error("With CI=true the tests need an installed Chromium")
  const { default: packaged } = await import("@sparticuz/chromium")
  return { path: await packaged.executablePath(), installed: false }
}
