// Work that may take minutes and must not outlive the app, such as a commit's hooks or a push.

export interface LongWork {
  /** The work ends with its signal, and only fails after it has tidied up. */
  run<Result>(work: (stopped: AbortSignal) => Promise<Result>): Promise<Result>
  /** Ends what runs. Later work is not affected: the user may sign in again. */
  stop(): Promise<void>
}

export function createLongWork(): LongWork {
  const running = new Map<Promise<unknown>, AbortController>()
  return {
    async run(work) {
      const stopping = new AbortController()
      const result = work(stopping.signal)
      running.set(result, stopping)
      return result.finally(() => running.delete(result))
    },
    async stop() {
      for (const stopping of running.values()) stopping.abort(new Error("Операция прервана"))
      await Promise.allSettled(running.keys())
    },
  }
}
