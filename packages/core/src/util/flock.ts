// Lock directories: exclusion between processes of one user.

interface Global {
  readonly state: string
}

let known: Global | undefined

/** Records the state directory, below which locks lie unless a caller names another place. */
export const setGlobal = (global: Global) => {
  known = global
}

export const lockRoot = () => {
  if (!known) throw new Error("Flock global not set")
  return `${known.state}/locks`
}
