// The order of messages and sessions. Identifiers alone don't keep it: their time field wraps, and clients with a
// clock of their own make some of them.

interface Created {
  readonly id: string
  readonly time: { readonly created: number }
}

/** Oldest first: by creation time, then by identifier. */
export const byCreation = (a: Created, b: Created) =>
  a.time.created - b.time.created || (a.id < b.id ? -1 : a.id > b.id ? 1 : 0)
