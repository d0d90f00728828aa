/** Gives up waiting for a browser or a page that may never answer. */

export function withTimeLimit<Value>(milliseconds: number, what: string, work: Promise<Value>): Promise<Value> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(`${what} took more than ${milliseconds / 1000} s`)), milliseconds)
    work.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}
