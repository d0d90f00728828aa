/*
 * Exercises createSystem on a made-up desktop: a temporary folder is the whole PATH, and small
 * shell scripts in it play zenity and xdg-open. A mock takes the calls to the page, so each test
 * sees whether the system or the page was asked.
 */
import { mkdtempSync, readFileSync, realpathSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterEach, describe, expect, test, vi } from "vitest"
import { createTestPage } from "../../testing/shell.ts"
import type { Pages } from "../page/pages.ts"
import { createSystem } from "./system.ts"

afterEach(() => vi.unstubAllEnvs())

/** A desktop that has exactly these programs, each a line of shell script. */
function desktop(programs: Record<string, string>) {
  const home = realpathSync(mkdtempSync(join(tmpdir(), "desktop-")))
  for (const [name, line] of Object.entries(programs))
    writeFileSync(join(home, name), `#!/bin/sh\n${line}`, { mode: 0o755 })
  // The folder is the only entry, so programs installed on the real machine are not found. The
  // scripts also use $PATH as the name of this folder.
  vi.stubEnv("PATH", home)
  // Without a display no dialog tool would be looked for, as on a build machine.
  vi.stubEnv("DISPLAY", ":0")
  const askPage = vi.fn()
  const pages = { connected: () => ({ remote: { call: askPage } }) } as unknown as Pages
  const system = createSystem({ pages, mode: () => "app", home, signal: new AbortController().signal })
  return { system, home, askPage, page: createTestPage() }
}

const SAVE = { fileName: "a.png", filter: { name: "PNG image", extensions: ["png"] } }

describe.runIf(process.platform === "linux")("on Linux", () => {
  // The trailing slash of "/usr/" goes when the path is resolved. Code 1 is a refusal and gives
  // nothing, while 255 is above 1 and counts as a broken dialog.
  test.each([
    ["echo /usr/", "/usr"],
    ["exit 1", undefined],
    ["echo /no/such", "Такой папки нет"],
    ["exit 255", "Не удалось открыть системный диалог"],
  ])("a picker that does %j gives %s", async (zenity, expected) => {
    const { system, page } = desktop({ zenity })
    expect(await system.pickDirectory(page).catch(({ message }) => message)).toBe(expected)
  })

  test("without a picker the page asks until the path exists, and a save is a download", async () => {
    const { system, page, home, askPage } = desktop({})
    // "relative" is no absolute path, so the page is asked again with that answer and a problem;
    // "~" then becomes the home folder.
    askPage.mockResolvedValueOnce("relative").mockResolvedValueOnce("~")
    expect(await system.pickDirectory(page)).toBe(home)
    expect(askPage).toHaveBeenLastCalledWith(
      "askPath",
      expect.objectContaining({ value: "relative", problem: "Такой папки нет" }),
    )
    expect(await system.saveFile(page, SAVE, Uint8Array.of(1))).toBe(true)
    expect(askPage).toHaveBeenLastCalledWith("download", "a.png", Uint8Array.of(1))
  })

  test("a save writes where the dialog says", async () => {
    const { system, page, home } = desktop({ zenity: 'echo "$PATH/chosen.png"' })
    expect(await system.saveFile(page, SAVE, Buffer.from("png"))).toBe(true)
    expect(readFileSync(join(home, "chosen.png"), "utf8")).toBe("png")
  })

  test("without an opener a link fails; without a file manager's service the entry's folder is opened", async () => {
    await expect(desktop({}).system.openUrl("https://a.test/")).rejects.toThrow("Не удалось открыть ссылку")
    // There is no dbus-send here, so the first command cannot start and xdg-open gets the parent
    // folder.
    const { system, home } = desktop({ "xdg-open": 'echo "$1" > "$PATH/opened"' })
    await system.reveal("/a b/c")
    // Polled because startProgram stops waiting for a slow opener, which may write its file later.
    await expect.poll(() => readFileSync(join(home, "opened"), "utf8"), { timeout: 20_000 }).toBe("/a b\n")
  })
})
