// An interactive shell in the project's folder, on a connection that ends with it. A script enters the folder and then
// becomes the shell: a command typed into the shell could answer a question of its start-up files instead.
import type { ClientChannel } from "ssh2"
import type { Terminal, TerminalExit } from "../../terminals/contract.ts"
import { type Connection, openSession } from "./connection.ts"
import { exec } from "./exec.ts"
import { shellQuote } from "./quote.ts"
import { BEFORE_ANNOUNCEMENT, findAnnouncement, hostScript } from "./script.ts"

/** Clears the screen, in an order of its own by which it is known. */
const BEGIN = "\x1b[2J\x1b[3J\x1b[H"
/** Most shells begin to take pasted text when they wait for a command. */
const AT_PROMPT = "2004"
/** What takes the whole screen has a second one for that. It may be tmux, with work that the user has begun there. */
const FULL_SCREEN = "1049"
const SIGN = new RegExp(`\x1b\\[\\?(${AT_PROMPT}|${FULL_SCREEN})h`)
/** Start-up files that ask something are given empty lines by then, and those that open tmux have done so. */
const QUESTION_MS = 3000
/** More than start-up files usually take. */
const START_UP_MS = 10_000

/** A line of our own: of what comes before it, the start-up files may have left something. */
const INPUT_MARK = "velto:input"

const terminalScript = (directory: string) => `
while IFS= read -r velto || exit; do test "$velto" != ${INPUT_MARK} || break; done
printf '${BEGIN}'
cd ${shellQuote(directory)} 2>/dev/null || { echo 'Папка проекта не найдена'; exit 1; }
exec "\${SHELL:-/bin/sh}" -l`

/** Only a host with a /proc knows. */
const isElsewhere = (connection: Connection, shell: string, directory: string) =>
  exec(connection, `at=$(readlink /proc/${shell}/cwd) && test "$at" != "$(cd ${shellQuote(directory)} && pwd -P)"`, {
    timeoutMs: START_UP_MS,
  }).then(
    ({ exitCode }) => exitCode === 0,
    () => false,
  )

/** Looks at all that is printed until something is found. */
const search = <Found>(channel: ClientChannel, find: (printed: string) => Found) =>
  new Promise<NonNullable<Found>>((resolve) => {
    let end = ""
    channel.on("data", function read(text: string) {
      end = end.slice(-100) + text
      const found = find(end)
      if (!found) return
      channel.off("data", read)
      resolve(found)
    })
  })

/** The terminal's own answer to a question of the shell, which nobody has typed. */
const isReport = (text: string) => text.startsWith("\x1b") && /[cR\\]$/.test(text)

/** What the user types. It waits while a line of our own may be typed, or the shell would run the two as one. */
function openKeyboard(channel: ClientChannel) {
  let free: Promise<unknown> = Promise.resolve()
  let isInUse = false
  return {
    write(text: string) {
      if (text && !isReport(text)) isInUse = true
      void free.then(() => channel.write(text))
    },
    /** Leaves the user alone who has begun: what waits for a command may be a program that they have started. */
    typeForUser(work: () => Promise<unknown>) {
      if (!isInUse) free = work()
    },
  }
}

type Keyboard = ReturnType<typeof openKeyboard>

/** Answers when the user may have the terminal, with what was printed for them. The channel is then paused. */
function entered(
  connection: Connection,
  channel: ClientChannel,
  keyboard: Keyboard,
  directory: string,
): Promise<string> {
  const { promise, resolve } = Promise.withResolvers<string>()
  const enter = ` cd ${shellQuote(directory)}`
  let printed = ""
  let shell: string | undefined
  let isShown = false

  const show = (text: string) => {
    if (isShown) return
    isShown = true
    clearTimeout(question)
    clearTimeout(timer)
    channel.off("data", read).pause()
    resolve(text)
  }
  const read = (text: string) => {
    printed += text
    const begin = printed.indexOf(BEGIN)
    if (begin !== -1) show(printed.slice(begin))
  }
  /** Start-up files have opened another shell instead, as some do in a terminal only. */
  const takeOver = () => {
    if (shell) return
    channel.write(`${enter}; clear\r`)
    show(printed)
  }
  const question = setTimeout(() => channel.write(BEFORE_ANNOUNCEMENT), QUESTION_MS)
  const timer = setTimeout(takeOver, START_UP_MS)

  channel.on("data", read).on("close", () => show(printed))
  // Perhaps only when the user has left that other shell.
  void search(channel, findAnnouncement).then((group) => {
    shell = group
    clearTimeout(question)
    // On a line of its own: the user may have typed on.
    channel.write(`\n${INPUT_MARK}\n`)
  })
  void search(channel, (text) => SIGN.exec(text)?.[1]).then((sign) => {
    if (sign === FULL_SCREEN) return show(printed)
    keyboard.typeForUser(async () => {
      if (!shell) takeOver()
      else if (await isElsewhere(connection, shell, directory)) channel.write(`${enter}\r`)
    })
  })
  return promise
}

export async function openRemoteTerminal(connection: Connection, directory: string): Promise<Terminal> {
  const { closed, end } = connection
  const pty = { term: "xterm-256color", cols: 80, rows: 24 }
  const opening = openSession<ClientChannel>(connection, (client, done) =>
    client.exec(hostScript(terminalScript(directory)), { pty }, done),
  )
  const channel = await opening.catch((error: unknown) => {
    end()
    throw error
  })

  const exited = new Promise<TerminalExit>((resolve) => {
    channel.on("close", (exitCode?: number | null, signal?: string) =>
      // As when its host restarts.
      resolve({ exitCode: exitCode ?? 1, ...(signal && { failure: `процесс завершён сигналом ${signal}` }) }),
    )
    channel.on("error", () => resolve({ exitCode: 1 }))
    closed.addEventListener("abort", () => resolve({ exitCode: 1, failure: closed.reason.message }))
  })
  void exited.then(end)
  channel.setEncoding("utf8")
  const keyboard = openKeyboard(channel)
  const first = await entered(connection, channel, keyboard, directory)

  return {
    write: keyboard.write,
    resize: (columns, rows) => channel.setWindow(rows, columns, 0, 0),
    pause: () => void channel.pause(),
    resume: () => void channel.resume(),
    kill() {
      channel.close()
      end()
    },
    onData(listener) {
      if (first) listener(first)
      channel.on("data", listener).resume()
    },
    onExit: (listener) => void exited.then(listener),
  }
}
