// The running terminals of all pages, each under its page and the id that the page gave it. A terminal ends with its
// page; its output is passed on as it comes and is not kept.
import { contains } from "@zodezidez/core/util/path"
import type { TerminalEvent } from "../../bridge/records/terminal.ts"
import type { ShellPage } from "../shell/contract.ts"
import { canonicalDirectory } from "../util/canonical-directory.ts"
import type { Terminal } from "./contract.ts"
import { createFlowControl } from "./flow-control.ts"
import { gatherOutput } from "./gather-output.ts"

export interface OpenedTerminal {
  readonly terminal: Terminal
  /** Absent on an SSH host, where the same path is another folder. */
  readonly localDirectory?: string
}

interface RunningTerminal extends OpenedTerminal {
  kill(): void
}

/** It is entered before its terminal is made, so that a second start and a stop find it. */
interface Entry {
  readonly started: Promise<boolean>
  running?: RunningTerminal
  /** Takes the entry out of the table, after which its terminal sends nothing more. */
  forget(): void
}

const terminalStorageID = (page: ShellPage, id: string) => `${page.id}:${id}`

export type Terminals = ReturnType<typeof createTerminals>

export function createTerminals() {
  const entries = new Map<string, Entry>()

  function stop(entry: Entry | undefined) {
    entry?.forget()
    entry?.running?.kill()
  }

  function enter(page: ShellPage, id: string, opening: Promise<OpenedTerminal | undefined>): Entry {
    const key = terminalStorageID(page, id)
    const isCurrent = () => entries.get(key) === entry
    const send = (event: TerminalEvent) => page.push("terminal:event", event)
    const subscriptions = [page.onDestroyed(() => stop(entry))]

    function connect(opened: OpenedTerminal) {
      const { terminal } = opened
      const flow = createFlowControl(terminal)
      subscriptions.push(page.onTerminalAcknowledged((of, characters) => of === id && flow.acknowledged(characters)))
      const output = gatherOutput((data) => isCurrent() && send({ id, type: "terminal-output", data }))
      terminal.onData((data) => {
        if (!isCurrent()) return
        flow.sent(data.length)
        output.add(data)
      })
      terminal.onExit(({ exitCode, failure }) => {
        output.flush()
        if (isCurrent()) send({ id, type: "terminal-exit", code: exitCode, ...(failure && { failure }) })
        entry.forget()
      })
      const kill = () => {
        flow.release()
        terminal.kill()
      }
      entry.running = { ...opened, kill }
    }

    async function begin() {
      try {
        const opened = await opening
        if (opened && isCurrent()) connect(opened)
        // The terminal was stopped, or its page went, while it was being opened.
        else opened?.terminal.kill()
        return entry.running !== undefined
      } finally {
        if (!entry.running) entry.forget()
      }
    }

    const entry: Entry = {
      started: begin(),
      forget() {
        if (isCurrent()) entries.delete(key)
        for (const unsubscribe of subscriptions.splice(0)) unsubscribe()
      },
    }
    entries.set(key, entry)
    return entry
  }

  return {
    /** Whether a terminal runs under the id. `open` is called only when none does and none is being made. */
    async start(page: ShellPage, id: string, open: () => Promise<OpenedTerminal | undefined>): Promise<boolean> {
      if (page.isDestroyed) return false
      return (entries.get(terminalStorageID(page, id)) ?? enter(page, id, open())).started
    },

    find: (page: ShellPage, id: string) => entries.get(terminalStorageID(page, id))?.running?.terminal,

    /** Its exit is not reported. */
    stop: (page: ShellPage, id: string) => stop(entries.get(terminalStorageID(page, id))),

    /** Kills the terminals that were started in a folder or below it. Their pages hear of the exit as usual. */
    async killWithin(directory: string) {
      const folder = await canonicalDirectory(directory)
      const kills = [...entries.values()].map(async ({ running }) => {
        if (!running?.localDirectory) return
        if (contains(folder, await canonicalDirectory(running.localDirectory))) running.kill()
      })
      await Promise.all(kills)
    },

    stopAll() {
      for (const entry of entries.values()) stop(entry)
    },
  }
}
