// Who must let go of a project directory when its instance is disposed.
export type Disposer = (directory: string) => Promise<void>

const disposers = new Set<Disposer>()

/** Returns the function that takes the disposer out again. */
export const registerDisposer = (disposer: Disposer) => {
  disposers.add(disposer)
  return () => {
    disposers.delete(disposer)
  }
}

/** Runs every disposer at once and waits for all of them. One that fails holds up neither the others nor the caller. */
export const disposeInstance = async (directory: string): Promise<void> => {
  await Promise.allSettled([...disposers].map(async (dispose) => dispose(directory)))
}
