// The record through which the host reaches a running agent server, on this machine or on an SSH host.

export interface ServerHandle {
  /** Without a trailing slash. */
  readonly url: string
  readonly username: string
  readonly password: string
  /** The account token that this server was started with, empty without one. A 401 from it condemns only this token. */
  readonly token: string
  /** Completes when the server has exited or was killed. A second call joins the first. */
  readonly stop: () => Promise<void>
}
