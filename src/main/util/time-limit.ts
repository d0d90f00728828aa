/** Gives up waiting for what may never answer, or much later. The work itself goes on. */

export function withTimeLimit<Value>(milliseconds: number, message: string, work: Promise<Value>): Promise<Value> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(message)), milliseconds)
    work.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}
