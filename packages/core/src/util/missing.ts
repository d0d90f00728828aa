// Tells a file that isn't there from every other failure to read it.

export const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === "ENOENT"

/** What a look at a file gives, or undefined when there is no such file. */
export const unlessMissing = async <A>(value: Promise<A>): Promise<A | undefined> => {
  try {
    return await value
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}
