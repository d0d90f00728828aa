// One client's view of a terminal. Until the client has passed on what it was given first, what follows waits here.

/** Holds the program's exit code, and nothing when the terminal was removed. */
export interface End {
  readonly exitCode?: number
}

export interface Callbacks {
  readonly onData: (chunk: string) => void
  readonly onEnd: (end: End) => void
}

export class Subscriber {
  private readonly callbacks: Callbacks
  /** Takes the subscriber off its terminal. */
  private readonly leave: (subscriber: Subscriber) => void
  private state: "waiting" | "active" | "detached" = "waiting"
  private pending: Array<string> = []
  private ended: End | undefined

  constructor(callbacks: Callbacks, leave: (subscriber: Subscriber) => void) {
    this.callbacks = callbacks
    this.leave = leave
  }

  data(chunk: string) {
    if (this.state === "active") this.attempt(() => this.callbacks.onData(chunk))
    else this.pending.push(chunk)
  }

  end(end: End) {
    if (this.state === "active") this.attempt(() => this.callbacks.onEnd(end))
    else if (this.state === "waiting") this.ended = end
  }

  activate() {
    if (this.state !== "waiting") return
    this.state = "active"
    const { pending, ended } = this
    this.pending = []
    this.attempt(() => {
      for (const chunk of pending) this.callbacks.onData(chunk)
      if (ended) this.callbacks.onEnd(ended)
    })
  }

  detach() {
    this.state = "detached"
    this.pending = []
    this.ended = undefined
    this.leave(this)
  }

  /** A client that fails is gone; the terminal and its other clients go on. */
  private attempt(run: () => void) {
    try {
      run()
    } catch {
      this.detach()
    }
  }
}
