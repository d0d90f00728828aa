// Work that may take minutes and must not outlive the app, such as a commit's hooks or a push.

export interface LongWork {
  /** The work ends with its signal, and only fails after it has tidied up. */
  run<Result>(work: (stopped: AbortSignal) => Promise<Result>, project?: string): Promise<Result>
  /** Ends what runs, or what runs for that project. Later work is not affected: the user may sign in again. */
  stop(project?: string): Promise<void>
}

export function createLongWork(): LongWork {
  const running = new Map<Promise<unknown>, { stopping: AbortController; project: string | undefined }>()
  return {
    async run(work, project) {
      const stopping = new AbortController()
      const result = work(stopping.signal)
      running.set(result, { stopping, project })
      return result.finally(() => running.delete(result))
    },
    async stop(project) {
      const meant = [...running].filter(([, work]) => project === undefined || work.project === project)
      for (const [, { stopping }] of meant) stopping.abort(new Error("Операция прервана"))
      await Promise.allSettled(meant.map(([result]) => result))
    },
  }
}
