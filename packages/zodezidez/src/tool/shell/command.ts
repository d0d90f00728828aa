// What is known of one command of a line from the way it is written.

/** A word of a command as it is written, quotes included. */
export interface Part {
  /** What it is in the grammar. */
  readonly type: string
  readonly text: string
}

/** A variable that is set. */
export interface Assignment {
  readonly name: string
  readonly text: string
}

export interface Command {
  /** The program, spelled as the command sets are where the shell doesn't mind letter case. */
  readonly name: string
  readonly parts: ReadonlyArray<Part>
  /** The source with assignments and redirections. */
  readonly text: string
  /** Only changes the directory. */
  readonly moves: boolean
  /** Those in front, which are for this command alone. */
  readonly assignments: ReadonlyArray<Assignment>
}
