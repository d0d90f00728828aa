// The shell tool keeps one name, and its commands one permission, whatever shell runs them.

export const ToolID = "bash"

/** The shells whose commands are written differently; "bash" stands for all others. */
export type Kind = "bash" | "pwsh" | "powershell" | "cmd"

const kinds: ReadonlySet<string> = new Set<Kind>(["bash", "pwsh", "powershell", "cmd"])

export const toKind = (name: string): Kind => (kinds.has(name) ? (name as Kind) : "bash")
