/**
 * A desktop for the app under test: scripts that stand where it looks for its browser, its dialogs and its opener.
 * They record how they were called, so the app itself needs to know nothing of tests.
 */

import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { delimiter, join } from "node:path"

const quoted = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`

const BROWSER_FLAGS = [
  "--headless",
  "--screen-info={1920x1200}",
  "--password-store=basic",
  "--use-fake-device-for-media-stream",
  "--mute-audio",
  // Beside the host's pipe, for the test to join.
  "--remote-debugging-port=0",
]

export type Desktop = ReturnType<typeof createDesktop>

export function createDesktop(folder: string, browser: string) {
  mkdirSync(folder, { recursive: true })
  const answer = join(folder, "answer")
  const script = (name: string, body: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${body}\n`, { mode: 0o755 })
  const log = (name: string) => join(folder, `${name}.calls`)
  // One write for each call, its arguments parted by the unit separator.
  const record = (name: string) => `IFS=$(printf '\\037'); printf '%s\\0' "$*" >> ${quoted(log(name))}`

  script("browser", `exec ${quoted(browser)} "$@" ${BROWSER_FLAGS.map(quoted).join(" ")}`)
  script("xdg-open", record("xdg-open"))
  script("dbus-send", record("dbus-send"))
  script("zenity", `${record("zenity")}\n[ -f ${quoted(answer)} ] && cat ${quoted(answer)} && rm ${quoted(answer)}`)

  return {
    /** First on PATH: a test may put further programs here. */
    folder,
    env: {
      RADAD_BROWSER: join(folder, "browser"),
      PATH: `${folder}${delimiter}${process.env.PATH}`,
      // Nothing draws on it, but the app asks for one.
      DISPLAY: "nowhere",
      DBUS_SESSION_BUS_ADDRESS: "disabled:",
    },
    /** The arguments of each call. */
    calls: (name: "xdg-open" | "dbus-send" | "zenity") =>
      (existsSync(log(name)) ? readFileSync(log(name), "utf8") : "")
        .split("\0")
        .slice(0, -1)
        .map((call) => call.split("\x1f")),
    /** For the next dialog only. Without an answer it is cancelled. */
    answerDialog(text: string | undefined) {
      if (text === undefined) rmSync(answer, { force: true })
      else writeFileSync(answer, `${text}\n`)
    },
  }
}
