// 50 MB through a terminal tab, against a bare pseudo-terminal and a bare widget: the aim is at most twice their sum.
// And Ctrl+C in an endless flood, which should end it on screen within a second.

import { readFileSync, writeFileSync } from "node:fs"
import { createRequire } from "node:module"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { spawn } from "@lydell/node-pty"
import { type Bench, timed } from "@zodezidez/core/testing/bench"
import type { Page } from "playwright"
import { TERMINAL_OPTIONS } from "../../renderer/action-tabs/terminal/terminal-options.ts"
import { openProject } from "../testing/chat.ts"
import { openPanel } from "../testing/panel.ts"
import { startSignedIn } from "../testing/signed-in.ts"
import { terminalOf } from "../testing/terminal.ts"

const LINE = `${"0123456789".repeat(10).slice(1)}\n`
const LINES_OF_A_CHUNK = 500
const CHUNKS = 1000

const barePseudoTerminal = (file: string) =>
  new Promise((exited) => {
    const terminal = spawn("cat", [file], { cols: 150, rows: 12 })
    terminal.onData(() => {})
    terminal.onExit(exited)
  })

/** A widget of the same size and look in the same window, fed from inside the page. */
async function bareWidget(page: Page) {
  const script = createRequire(join(import.meta.dirname, "../../renderer/")).resolve("@xterm/xterm")
  await page.evaluate(readFileSync(script, "utf8"))
  const input = { options: TERMINAL_OPTIONS, chunk: LINE.repeat(LINES_OF_A_CHUNK), chunks: CHUNKS }
  return timed(() =>
    page.evaluate(async ({ options, chunk, chunks }) => {
      const box = document.body.appendChild(document.createElement("div"))
      box.style.cssText = "position: fixed; inset: 0; z-index: 1000"
      const widget = new (Reflect.get(window, "Terminal"))({ ...options, cols: 150, rows: 12 })
      widget.open(box)
      // In rounds, as the widget refuses more than 50 million waiting characters.
      for (let round = 0; round < 10; round++) {
        for (let count = 0; count < chunks / 10; count++) widget.write(chunk)
        await new Promise((written) => widget.write("", written))
      }
      widget.dispose()
      box.remove()
    }, input),
  )
}

/** Looks at every frame; a locator would look ever more seldom. */
const shown = (page: Page, text: string) =>
  page.waitForFunction((text) => document.querySelector(".xterm-rows")?.textContent.includes(text), text, {
    timeout: 120_000,
  })

export const bench: Bench = async () => {
  const it = await startSignedIn({ watchNetwork: false })
  try {
    const { page } = it.app
    const file = join(it.app.home, "flood.txt")
    writeFileSync(file, LINE.repeat(LINES_OF_A_CHUNK * CHUNKS))
    await openProject(it)
    const terminal = terminalOf(await openPanel(it.app, "bottom"))
    await terminal.run("PS1=ready-$((6 * 7))")
    await shown(page, "ready-42")

    const pseudoTerminal = await timed(() => barePseudoTerminal(file))
    const widget = await bareWidget(page)
    const tab = await timed(async () => {
      await terminal.run(`cat ${file}; echo end-$((6 * 7))`)
      await shown(page, "end-42")
    })

    await terminal.run(`yes ${LINE.trim()}`)
    await sleep(3000)
    const interrupt = await timed(async () => {
      await page.keyboard.press("Control+c")
      await shown(page, "ready-42")
    })

    return [
      {
        what: "terminal, 50 MB",
        value: tab,
        baseline: ["bare pseudo-terminal and widget", pseudoTerminal + widget],
        aim: { times: 2 },
      },
      { what: "terminal, Ctrl+C in a flood", value: interrupt, aim: { most: 1000 } },
    ]
  } finally {
    await it.close()
  }
}
