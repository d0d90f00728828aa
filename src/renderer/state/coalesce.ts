// For reloads that bursts of events ask for: one runs, and at most one waits.

/** Calls made during a run share the single run that follows it; each answers the outcome of its own run. */
export function coalesce(run: () => Promise<unknown>): () => Promise<void> {
  let running: Promise<void> | undefined
  let waiting: Promise<void> | undefined

  function start() {
    waiting = undefined
    running = run()
      .then(() => {})
      .finally(() => (running = undefined))
    return running
  }

  return () => {
    if (running) waiting ??= running.then(start, start)
    return waiting ?? start()
  }
}
