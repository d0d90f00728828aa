// `Promise.try`, which Node 22 lacks.

/** Runs a function at once; what it throws becomes a rejection. */
export const promiseTry = async <A>(run: () => A): Promise<Awaited<A>> => await run()
