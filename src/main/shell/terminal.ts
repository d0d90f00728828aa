/** The shell's lines for the person who started the app from a terminal. */

export const say = (line: string) => console.log(line)

export const reasonOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

export const sayFailure = (what: string, error: unknown) => console.error(`${what}: ${reasonOf(error)}`)
