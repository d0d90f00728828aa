// The failure of an HTTP request that was answered, from the account service or from an agent server.

export class HttpError extends Error {
  override readonly name = "HttpError"
  readonly status: number
  /** The seconds after which the request may be worth another try. */
  readonly retryAfter: number | undefined

  constructor(message: string, status: number, retryAfter?: number) {
    super(message)
    this.status = status
    this.retryAfter = retryAfter
  }
}

/** Whether the other side no longer accepts the sign-in. */
export const isUnauthorized = (error: unknown): error is HttpError => error instanceof HttpError && error.status === 401
