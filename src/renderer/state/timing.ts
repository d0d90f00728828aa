// Waiting for a time, and giving up after one.

export const sleep = (milliseconds: number) => new Promise<void>((resolve) => setTimeout(resolve, milliseconds))

/** Ends as `promise` does, or fails with a "TimeoutError" when the time runs out first. */
export function raceTimeout<Value>(promise: Promise<Value>, milliseconds: number, message: string): Promise<Value> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(Object.assign(new Error(message), { name: "TimeoutError" })), milliseconds)
    promise.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}
