// Starts a local MCP server and exchanges messages with it, one JSON text a line. Closing the connection ends the
// server together with everything that it has started.
import { access } from "node:fs/promises"
import { finished } from "node:stream"
import { setTimeout as sleep } from "node:timers/promises"
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js"
import { type JSONRPCMessage, JSONRPCMessageSchema } from "@modelcontextprotocol/sdk/types.js"
import * as Child from "@zodezidez/core/process/child"
import { closePipes, hasExited, signalGroup } from "@zodezidez/core/util/process-tree"
import { Deferred, Effect, PlatformError } from "effect"
import { ChildProcess } from "effect/process"
import * as Process from "../util/process.ts"
import { Lines } from "./lines.ts"

export interface Options {
  readonly command: ReadonlyArray<string>
  readonly cwd: string
  /** Laid over what child processes inherit. */
  readonly environment: Readonly<Record<string, string>>
}

/** A server gets this long to end by itself, and again to heed a signal. */
const grace = 2000

/** A message may carry a file, so this only stops a server that never ends its line. */
const maximumMessage = 256 * 1024 * 1024

const keptErrorLines = 20
const keptOfErrorLine = 1000
const maximumErrorLine = 64 * 1024

/**
 * The processes below one, level by level. Some of them lead process groups of their own, which a signal to the
 * server's group does not reach.
 */
const descendants = async (root: number) => {
  const found = new Set<number>()
  if (process.platform === "win32") return found
  for (let level = [root]; level.length > 0; ) {
    const { text } = await Process.text(["pgrep", "-P", level.join(",")], { nothrow: true })
    level = text.split("\n").flatMap((line) => (/^\d+$/.test(line) && !found.has(Number(line)) ? [Number(line)] : []))
    for (const pid of level) found.add(pid)
  }
  return found
}

const launch = async ({ command: [program = "", ...args], cwd, environment }: Options) => {
  await access(cwd)
  const command = ChildProcess.make(program, args, { cwd, env: environment, extendEnv: true })
  try {
    return await Effect.runPromise(Child.start(command, cwd))
  } catch (error) {
    // The launcher's own words are shorter, and tell the same.
    throw error instanceof PlatformError.PlatformError ? (error.cause ?? error) : error
  }
}

export class StdioTransport implements Transport {
  onclose?: () => void
  onerror?: (error: Error) => void
  onmessage?: (message: JSONRPCMessage) => void
  readonly #options: Options
  readonly #errorLines: Array<string> = []
  #child: Promise<Child.Child> | undefined
  #closing: Promise<void> | undefined
  #isReady = false

  constructor(options: Options) {
    this.#options = options
  }

  /** What the server wrote last to its standard error. */
  get errorOutput() {
    return this.#errorLines.join("\n")
  }

  async start() {
    this.#child = launch(this.#options)
    const child = await this.#child
    const { process: server, outputs } = child
    const messages = new Lines(maximumMessage, (line) => this.#receive(line))
    outputs[1]!.on("data", (chunk: Buffer) => {
      if (!messages.add(chunk)) void this.close()
    })
    const errors = new Lines(maximumErrorLine, (line) => {
      if (line.trim()) this.#errorLines.push(line.slice(0, keptOfErrorLine).toWellFormed())
      if (this.#errorLines.length > keptErrorLines) this.#errorLines.shift()
    })
    outputs[2]!.on("data", (chunk: Buffer) => errors.add(chunk))
    server.stdin?.on("error", (error) => this.onerror?.(error))
    // What the server has started may hold its pipes open, but answers no more.
    server.once("exit", () => closePipes(server))
    // Not when the process ends: its last answer may still be on the way.
    finished(outputs[1]!, () => {
      void this.close()
      finished(outputs[2]!, () => {
        errors.add(Buffer.from("\n"))
        this.onclose?.()
      })
    })
  }

  #receive(line: string) {
    try {
      this.onmessage?.(JSONRPCMessageSchema.parse(JSON.parse(line)))
    } catch (error) {
      // Some servers print other things too.
      this.onerror?.(error as Error)
    }
  }

  /** The client library calls this once the server has introduced itself. */
  setProtocolVersion() {
    this.#isReady = true
  }

  async send(message: JSONRPCMessage) {
    const stdin = (await this.#child)?.process.stdin
    if (!stdin?.writable) throw new Error("Not connected")
    await new Promise<void>((resolve, reject) => {
      stdin.write(`${JSON.stringify(message)}\n`, (error) => (error ? reject(error) : resolve()))
    })
  }

  close() {
    this.#closing ??= this.#end()
    return this.#closing
  }

  async #end() {
    const child = await this.#child?.catch(() => undefined)
    if (!child) return
    const pid = child.process.pid!
    for (const descendant of hasExited(child.process) ? [] : await descendants(pid)) {
      try {
        process.kill(descendant, "SIGTERM")
      } catch {
        // The descendant has ended by itself.
      }
    }
    // A server that has taken up its work may have something to finish.
    child.process.stdin?.end()
    const ended = Effect.runPromise(Deferred.await(child.ended))
    if (this.#isReady) await Promise.race([ended, sleep(grace, undefined, { ref: false })])
    await Effect.runPromise(Effect.ignore(Child.stop(child, { forceKillAfter: grace })))
    if (signalGroup(pid, "SIGTERM")) setTimeout(() => signalGroup(pid, "SIGKILL"), grace).unref()
  }
}
