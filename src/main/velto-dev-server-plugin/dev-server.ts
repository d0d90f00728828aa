// One `npm run dev` process: started in a group of its own, watched until it prints its address, ended with all that
// it started.
import { type ChildProcess, spawn } from "node:child_process"
import { stripVTControlCharacters } from "node:util"
import { childEnvironment } from "@zodezidez/core/util/child-environment"
import { tail } from "@zodezidez/core/util/cut"
import { closePipes, endTree, hasExited } from "@zodezidez/core/util/process-tree"
import { withoutSentenceEnd } from "@zodezidez/core/util/web-address"

const READY_TIMEOUT_MS = 120_000
const MAX_OUTPUT_LENGTH = 30_000
const STOP_GRACE_MS = 4000
const LOOPBACK_URL =
  /https?:\/\/(?:localhost|127(?:\.\d{1,3}){3}|\[::1\]|::1)(?::\d+|(?![:\d]))(?:[/?#][^\s"'`<>\p{Cc}]*)?/iu
/** An address that ends the output counts once no more has come for so long. */
const SILENCE_MS = 2000

export interface DevServer {
  /** The address, or why there is none. After a failure the process may still run. */
  readonly ready: Promise<string>
  readonly exited: Promise<void>
  /** Never fails. A second call joins the first. */
  stop(): Promise<void>
}

const devCommand = (platform: NodeJS.Platform, env: NodeJS.ProcessEnv): [string, string[]] =>
  platform === "win32" ? [env.ComSpec || "cmd.exe", ["/d", "/s", "/c", "npm run dev"]] : ["npm", ["run", "dev"]]

const ESCAPE = "\x1b"
/** A colour code that has only begun. */
const OPEN_CODE = new RegExp(`${ESCAPE}\\[?[\\d;]*$`)

/** Reads one stream piece by piece. A piece may end in the middle of the port, or of a colour code in front of it. */
const urlFinder = (found: (url: string) => void) => {
  let rest = ""
  let silence: NodeJS.Timeout | undefined
  return (piece: string) => {
    clearTimeout(silence)
    const text = rest + piece
    rest = tail(text.slice(Math.max(text.lastIndexOf("\n"), text.lastIndexOf("\r")) + 1), MAX_OUTPUT_LENGTH)
    const readable = stripVTControlCharacters(text.replace(OPEN_CODE, ""))
    const match = LOOPBACK_URL.exec(readable)
    if (!match) return
    const url = withoutSentenceEnd(match[0])
    if (match.index + match[0].length === readable.length) silence = setTimeout(found, SILENCE_MS, url)
    else found(url)
  }
}

const waitForUrl = (child: ChildProcess, abort: AbortSignal) => {
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  let output = ""
  const fail = (message: string) =>
    reject(new Error(`${message}\n\n${stripVTControlCharacters(output) || "(no output)"}`))

  const streams = [child.stdout, child.stderr].flatMap((stream) => stream ?? [])
  for (const stream of streams) {
    const read = urlFinder(resolve)
    stream.setEncoding("utf8").on("data", (piece: string) => {
      output = tail(output + piece, MAX_OUTPUT_LENGTH)
      read(piece)
    })
  }
  child.on("error", reject)
  child.on("close", (code, signal) =>
    fail(
      `The dev server exited before printing a loopback URL (code ${code ?? "unknown"}, signal ${signal ?? "none"}).`,
    ),
  )
  const late = `The dev server did not print a loopback URL within ${READY_TIMEOUT_MS / 60_000} minutes.`
  const timer = setTimeout(() => fail(late), READY_TIMEOUT_MS)
  const cancel = () => reject(new Error("Starting the dev server was cancelled."))
  abort.addEventListener("abort", cancel)
  if (abort.aborted) cancel()

  return promise.finally(() => {
    clearTimeout(timer)
    abort.removeEventListener("abort", cancel)
    // Later output is read and dropped, or the process would block on a full pipe.
    for (const stream of streams) stream.removeAllListeners("data").resume()
  })
}

export const startDevServer = (directory: string, abort: AbortSignal): DevServer => {
  const child = spawn(...devCommand(process.platform, process.env), {
    cwd: directory,
    env: childEnvironment(),
    stdio: ["ignore", "pipe", "pipe"],
    detached: process.platform !== "win32",
    windowsHide: true,
  })
  const exited = new Promise<void>((resolve) => child.once("exit", () => resolve()))
  void exited.then(() => closePipes(child))
  let stopping: Promise<void> | undefined
  return {
    ready: waitForUrl(child, abort),
    exited,
    stop: () => (stopping ??= hasExited(child) ? Promise.resolve() : endTree(child, STOP_GRACE_MS)),
  }
}
