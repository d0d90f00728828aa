// A clean shell that a host keeps for a connection and that runs the commands it is given one after another: only its
// start waits for the login shell and the user's start-up files.
import { randomUUID } from "node:crypto"
import type { ClientChannel } from "ssh2"
import { type Connection, openSession, waitFor } from "./connection.ts"
import { NoAnswerError, NoCommandsError, NotPosixShellError, StartUpFilesError } from "./errors.ts"
import { type RunningCommand, watchCommand } from "./running-command.ts"
import { ANY_SHELL_SCRIPT, BEFORE_ANNOUNCEMENT, findAnnouncement, hostScript, KEPT_SHELL, orderText } from "./script.ts"

/** Of what start-up files print: with each piece it is searched from its beginning. */
const MAX_GREETING_LENGTH = 1024 * 1024
/** More than start-up files usually take. */
const DOUBT_MS = 10_000
/** What a host's first login may take beyond that, as from a cold disk. */
const COLD_START_MS = 15_000
const START_TIMEOUT_MS = 30_000

export interface Command {
  readonly text: string
  readonly input: string | Uint8Array
  /** For each of the two outputs. */
  readonly maxBytes: number
}

export interface Shell {
  /** The id of its process, and of the group of all that its commands start. */
  readonly group: string
  /** Fulfilled when the host or `close` has ended it. */
  readonly closed: Promise<unknown>
  /** Only when nothing is left of the command before. */
  run(command: Command): RunningCommand
  /** Asks all its processes to end. */
  signal(): void
  close(): void
}

interface Greeting {
  readonly text: string
  /** Nothing while the channel is open. */
  readonly exitCode?: number
}

/** What a host prints, until a script is announced or the channel has closed. */
const greeting = (channel: ClientChannel) =>
  new Promise<Greeting>((resolve) => {
    let text = ""
    const read = (chunk: Buffer) => {
      text += chunk.toString("latin1")
      if (!findAnnouncement(text) && text.length < MAX_GREETING_LENGTH) return
      channel.off("data", read)
      resolve({ text })
    }
    channel.on("data", read).on("error", () => {})
    channel.stderr.resume()
    channel.on("close", (exitCode?: number | null) => resolve({ text, exitCode: exitCode ?? 1 }))
  })

const open = (connection: Connection, text: string) =>
  openSession<ClientChannel>(connection, (client, done) => client.exec(text, done))

async function greetingWithoutInput(connection: Connection, text: string) {
  const channel = await open(connection, text)
  channel.end()
  return waitFor(connection.closed, greeting(channel))
}

/** Why a host has ended a shell that it never announced. */
async function whyNotRun(connection: Connection, { text, exitCode = 0 }: Greeting) {
  if (findAnnouncement((await greetingWithoutInput(connection, ANY_SHELL_SCRIPT)).text)) return new NotPosixShellError()
  return exitCode === 0 ? new StartUpFilesError() : new NoCommandsError(Buffer.from(text, "latin1").toString())
}

/**
 * Why a shell is still not announced. One without any input gets past start-up files that read all there is. It may also
 * have been the quicker login, so the shell is given more time.
 */
async function whyNotBegun(connection: Connection) {
  const patience = new Promise((resolve) => setTimeout(resolve, COLD_START_MS).unref())
  const other = await greetingWithoutInput(connection, hostScript(":"))
  if (!findAnnouncement(other.text)) return whyNotRun(connection, other)
  await patience
  return new StartUpFilesError()
}

async function announcedGroup(connection: Connection, channel: ClientChannel) {
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const fail = (reason: Promise<Error>) => void reason.then(reject, reject)
  const doubt = setTimeout(() => fail(whyNotBegun(connection)), DOUBT_MS)
  const limit = setTimeout(() => reject(new NoAnswerError()), START_TIMEOUT_MS)
  void greeting(channel).then((answer) => {
    const group = findAnnouncement(answer.text)
    if (group) resolve(group)
    else fail(whyNotRun(connection, answer))
  })
  try {
    return await waitFor(connection.closed, promise)
  } finally {
    clearTimeout(doubt)
    clearTimeout(limit)
  }
}

export async function startShell(connection: Connection): Promise<Shell> {
  const channel = await open(connection, KEPT_SHELL)
  const closed = new Promise((resolve) => channel.on("close", resolve))
  channel.write(BEFORE_ANNOUNCEMENT)
  try {
    const group = await announcedGroup(connection, channel)
    return {
      group,
      closed,
      run({ text, input, maxBytes }) {
        const mark = randomUUID()
        const running = watchCommand(channel, mark, maxBytes)
        channel.write(orderText(text, mark, Buffer.byteLength(input)))
        if (input.length > 0) channel.write(input)
        return running
      },
      signal: () => channel.signal("TERM"),
      close: () => channel.close(),
    }
  } catch (error) {
    channel.close()
    throw error
  }
}
