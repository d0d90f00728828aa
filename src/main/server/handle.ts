// The record through which the host reaches a running agent server, on this machine or on an SSH host.

export interface ServerHandle {
  /** Without a trailing slash. */
  readonly url: string
  readonly username: string
  readonly password: string
  /** The account token that this server was started with, empty without one. */
  readonly token: string
  /** Aborted when the connection to an SSH host has ended. Its reason is an error that says so to the user. */
  readonly lost?: AbortSignal
  /** Completes when the server has exited or was killed. A second call joins the first. */
  readonly stop: () => Promise<void>
}
