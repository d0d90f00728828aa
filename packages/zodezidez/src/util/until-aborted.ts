/** Waits for work that goes on whatever becomes of the one who waits. Its failure after an abort is heard by nobody. */
export const untilAborted = <A>(work: Promise<A>, signal: AbortSignal | null | undefined) =>
  new Promise<A>((resolve, reject) => {
    const abort = () => reject(signal?.reason)
    if (signal?.aborted) abort()
    signal?.addEventListener("abort", abort)
    work.then(resolve, reject).finally(() => signal?.removeEventListener("abort", abort))
  })
