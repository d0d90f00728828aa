// Takes turns for code that works with plain promises: tasks of one key run one after another, in the order of the
// calls. `keyed-mutex.ts` is its twin for fibers.
import { realTarget } from "./real-path.ts"

export type KeyedQueue = <A>(key: string, task: () => A | Promise<A>) => Promise<A>

export const createKeyedQueue = (): KeyedQueue => {
  const tails = new Map<string, Promise<void>>()
  return (key, task) => {
    const result = (tails.get(key) ?? Promise.resolve()).then(task)
    const release = () => {
      if (tails.get(key) === tail) tails.delete(key)
    }
    const tail = result.then(release, release)
    tails.set(key, tail)
    return result
  }
}

const files = createKeyedQueue()
const lookups = createKeyedQueue()

/** Runs a task while no other task of this process holds the same file, whatever path names it. */
export const withPathLock = async <A>(path: string, task: () => A | Promise<A>) =>
  // The look-ups take turns too, or a later call whose look-up is quicker would write first.
  files(await lookups(path, () => realTarget(path)), task)
