// What a language server says about a place in a file, and how the agent gets to read it: the errors of one file as a
// block of text.
const MAX_PER_FILE = 20

interface Position {
  readonly line: number
  readonly character: number
}

/** A server's own record; what is not named here travels along untouched. */
export interface Diagnostic {
  readonly range: { readonly start: Position; readonly end: Position }
  /** 1 error, 2 warning, 3 information, 4 hint. */
  readonly severity?: number | undefined
  readonly code?: unknown
  readonly source?: string | undefined
  readonly message: string
}

const severities: Readonly<Record<number, string>> = { 1: "ERROR", 2: "WARN", 3: "INFO", 4: "HINT" }

export const pretty = ({ severity = 1, range: { start }, message }: Diagnostic) =>
  `${severities[severity]} [${start.line + 1}:${start.character + 1}] ${message}`

export const report = (file: string, diagnostics: ReadonlyArray<Diagnostic>) => {
  const errors = diagnostics.filter(({ severity }) => severity === 1)
  if (errors.length === 0) return ""
  const hidden = errors.length - MAX_PER_FILE
  const lines = errors.slice(0, MAX_PER_FILE).map(pretty)
  if (hidden > 0) lines.push(`... and ${hidden} more`)
  return [`<diagnostics file="${file}">`, ...lines, "</diagnostics>"].join("\n")
}
