// Opens an authenticated connection to a host whose key is the trusted one. Every connection is opened here.
import { type EventEmitter, setMaxListeners } from "node:events"
import type { Client, ConnectConfig } from "ssh2"
import { sshAgentPath } from "./agent.ts"
import {
  abortError,
  ConnectionLostError,
  isRefused,
  isSessionRefused,
  isSignInFailure,
  isSilence,
  NoAnswerError,
  NoSessionError,
  sshConnectionErrorMessage,
} from "./errors.ts"
import { PrivateKeyError, privateKeyProblem, readPrivateKey } from "./private-key.ts"

const READY_TIMEOUT_MS = 15_000
const OPENING_TIMEOUT_MS = 15_000
const SSH_KEEPALIVE_INTERVAL_MS = 15_000
const SSH_KEEPALIVE_COUNT_MAX = 3

export interface SshAccess {
  readonly host: string
  readonly port: number
  readonly username: string
  readonly privateKeyPath?: string
  readonly privateKeyPassphrase?: string
  readonly password?: string
  readonly useAgent: boolean
  /** The only host key that is accepted, as its SHA-256 in hex. Without one, none is. */
  readonly fingerprint?: string | undefined
}

export interface Connection {
  readonly client: Client
  /** Aborted, with a `ConnectionLostError`, when the connection has ended for whatever reason. */
  readonly closed: AbortSignal
  end(): void
  /** Signs in once more. */
  another(): Promise<Connection>
}

export class UntrustedHostKeyError extends Error {
  readonly fingerprint: string

  constructor(fingerprint: string) {
    super("Ключ SSH-сервера изменился. Подключите проект заново и сверьте fingerprint.")
    this.fingerprint = fingerprint
  }
}

async function openClient(config: ConnectConfig, trusted: string | undefined, signal?: AbortSignal) {
  // Most runs of the app never need the library.
  const { default: ssh2 } = await import("ssh2")
  if (signal?.aborted) throw abortError()
  const client = new ssh2.Client()
  const closing = new AbortController()
  setMaxListeners(0, closing.signal)

  return new Promise<Omit<Connection, "another">>((resolve, reject) => {
    let refused: UntrustedHostKeyError | undefined
    const close = (error?: Error) => {
      signal?.removeEventListener("abort", abort)
      closing.abort(new ConnectionLostError(error))
      reject(refused ?? error ?? closing.signal.reason)
    }
    const fail = (error: Error) => {
      close(error)
      client.destroy()
    }
    const abort = () => fail(abortError())
    const end = () => {
      close()
      client.end()
    }
    const hostVerifier = (presented: string) => {
      if (presented !== trusted) refused = new UntrustedHostKeyError(presented)
      return presented === trusted
    }
    client.on("error", (cause) => fail(new Error(sshConnectionErrorMessage(cause), { cause })))
    client.on("end", close).on("close", close)
    client.on("ready", () => {
      signal?.removeEventListener("abort", abort)
      resolve({ client, closed: closing.signal, end })
    })
    try {
      // Without `setNoDelay` every command waits for a delayed acknowledgement or two.
      client.connect({ ...config, hostHash: "sha256", hostVerifier }).setNoDelay(true)
    } catch (cause) {
      if (!/privateKey/.test(String(cause))) throw cause
      throw new PrivateKeyError(privateKeyProblem(String(cause), ssh2.utils, config), { cause })
    }
    signal?.addEventListener("abort", abort)
  })
}

async function signedInClient(access: SshAccess, signal?: AbortSignal) {
  const { host, port, username, privateKeyPath, privateKeyPassphrase, password, fingerprint } = access
  const config: ConnectConfig = {
    host,
    port,
    username,
    ...(privateKeyPath && { privateKey: await readPrivateKey(privateKeyPath, privateKeyPassphrase) }),
    ...(privateKeyPassphrase && { passphrase: privateKeyPassphrase }),
    ...(password && { password }),
    readyTimeout: READY_TIMEOUT_MS,
    keepaliveInterval: SSH_KEEPALIVE_INTERVAL_MS,
    keepaliveCountMax: SSH_KEEPALIVE_COUNT_MAX,
  }
  const agent = access.useAgent ? await sshAgentPath() : undefined
  try {
    return await openClient({ ...config, ...(agent && { agent }) }, fingerprint, signal)
  } catch (error) {
    if (!agent || !(privateKeyPath || password) || error instanceof UntrustedHostKeyError) throw error
    // The key and the password have been tried before the agent, and once is enough. So it is with a silent host.
    if (isRefused(error) || isSilence(error)) throw error
    if (!(error instanceof PrivateKeyError)) return openClient(config, fingerprint, signal)
    // The agent may hold the very key whose file can't be opened. If not, the file is what the user can mend.
    const { privateKey: _, ...withoutKey } = config
    return openClient({ ...withoutKey, agent }, fingerprint, signal).catch((failure: unknown) => {
      throw isSignInFailure(failure) ? error : failure
    })
  }
}

/** The signal ends the opening only. */
export async function connectedClient(access: SshAccess, signal?: AbortSignal): Promise<Connection> {
  return { ...(await signedInClient(access, signal)), another: () => connectedClient(access) }
}

export async function withConnection<Result>(
  opening: Promise<Connection>,
  work: (connection: Connection) => Promise<Result>,
): Promise<Result> {
  const connection = await opening
  try {
    return await work(connection)
  } finally {
    connection.end()
  }
}

export type Callback<Value> = (error: Error | null | undefined, value?: Value) => void

/**
 * A call of the library as a promise. It fails when the signal is aborted: a lost connection may never call back. With a
 * limit it also fails when the host is silent for that long.
 */
export function ask<Value = void>(
  until: AbortSignal,
  call: (done: Callback<Value>) => unknown,
  limitMs?: number,
): Promise<Value> {
  const { promise, resolve, reject } = Promise.withResolvers<Value>()
  const abort = () => reject(until.reason)
  const timer = limitMs && setTimeout(() => reject(new NoAnswerError()), limitMs)
  until.addEventListener("abort", abort)
  try {
    until.throwIfAborted()
    call((error, value) => (error ? reject(error) : resolve(value as Value)))
  } catch (error) {
    reject(error)
  }
  return promise.finally(() => {
    clearTimeout(timer)
    until.removeEventListener("abort", abort)
  })
}

/** The outcome, or the signal's reason when that comes first. */
export function waitFor<Value>(until: AbortSignal, outcome: Promise<Value>) {
  // When the signal had been aborted before, nobody else listens.
  outcome.catch(() => {})
  return ask<Value>(until, (done) => outcome.then((value) => done(null, value), done))
}

/** Every channel and every forwarded port is opened by this. */
export const openOn = <Opened>(
  { client, closed }: Connection,
  open: (client: Client, done: Callback<Opened>) => unknown,
): Promise<Opened> => ask(closed, (done) => open(client, done), OPENING_TIMEOUT_MS)

/**
 * Opens a channel for commands, SFTP or a terminal. Some hosts allow only one or two on a connection: each further one
 * gets another connection, which ends with it.
 */
export async function openSession<Channel extends Pick<EventEmitter, "on">>(
  connection: Connection,
  open: (client: Client, done: Callback<Channel>) => unknown,
): Promise<Channel> {
  try {
    return await openOn(connection, open)
  } catch (error) {
    if (!isSessionRefused(error)) throw error
  }
  const further = await connection.another()
  if (connection.closed.aborted) further.end()
  connection.closed.addEventListener("abort", further.end)
  try {
    const channel = await openOn(further, open)
    channel.on("close", further.end)
    return channel
  } catch (error) {
    further.end()
    throw isSessionRefused(error) ? new NoSessionError(error) : error
  }
}
