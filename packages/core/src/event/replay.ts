// The rules by which the log takes an event that was made on another server. They keep an aggregate's history the same
// on every server, and leave it to its owner.

export interface Replay {
  readonly aggregateID: string
  readonly seq: number
  /** Whose history this is: the workspace that it is replicated with. */
  readonly ownerID?: string | undefined
  /** Refuses an event of another owner, which is otherwise passed over. */
  readonly strictOwner?: boolean | undefined
}

export interface History {
  /** The number of the aggregate's last event; -1 before its first. */
  readonly last: number
  readonly owner: string | undefined
  /** Whether the log holds exactly this event at its number. */
  readonly known: boolean
}

/** To adopt is to take the owner of an event that is already there. */
export type Verdict = "commit" | "skip" | "adopt" | { readonly refused: string }

export const judge = ({ aggregateID, seq, ownerID, strictOwner }: Replay, { last, owner, known }: History): Verdict => {
  const foreign = owner !== undefined && owner !== ownerID
  if (foreign && strictOwner) {
    const got = ownerID ?? "none"
    return { refused: `Replay owner mismatch for aggregate ${aggregateID}: expected ${owner}, got ${got}` }
  }
  if (seq <= last) {
    if (!known) return { refused: `Replay diverged at aggregate ${aggregateID} sequence ${seq}` }
    return ownerID !== undefined && owner === undefined ? "adopt" : "skip"
  }
  if (foreign) return "skip"
  if (seq === last + 1) return "commit"
  return { refused: `Sequence mismatch for aggregate ${aggregateID}: expected ${last + 1}, got ${seq}` }
}
