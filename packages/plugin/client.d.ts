// The client of this server's own HTTP API.

export interface Call {
  /** Values for the placeholders of the route. */
  readonly path?: Readonly<Record<string, string>>
  readonly query?: Readonly<Record<string, unknown>>
  readonly body?: unknown
  readonly headers?: Readonly<Record<string, string>>
  readonly signal?: AbortSignal
  /** Rejects when the call fails, in place of answering with the error. */
  readonly throwOnError?: boolean
}

export interface Answer {
  readonly data?: any
  readonly error?: unknown
  readonly request?: Request
  readonly response?: Response
}

export interface Client {
  readonly auth: {
    /** Stores a credential for the provider `path.id`. */
    set(call: Call): Promise<Answer>
  }
  readonly session: {
    get(call: Call): Promise<Answer>
    /** A message with its parts, named by `path.id` and `path.messageID`. */
    message(call: Call): Promise<Answer>
  }
}
