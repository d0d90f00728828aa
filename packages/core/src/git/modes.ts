// What a list of modes says about the files of a project. Git records only whether a file can be executed.

/** Names have one character for each byte; those of folders end with "/". */
export interface Modes {
  /** What most files have: those that can't be executed, and those that can, to which folders count. */
  readonly usual: readonly [number, number]
  readonly others: ReadonlyMap<string, number>
}

/** Those of a state that says nothing of modes, as most do. */
export const plain: Modes = { usual: [0o644, 0o755], others: new Map() }

export const modeOf = ({ usual, others }: Modes, name: string, isExecutable: boolean) =>
  others.get(name) ?? usual[isExecutable ? 1 : 0]

/** What is known after some files have been looked at and others have gone. The first files decide what is usual. */
export const change = (
  known: Modes | undefined,
  looked: ReadonlyMap<string, number>,
  gone: ReadonlyArray<string>,
): Modes => {
  const classOf = (mode: number) => (mode & 0o100 ? 1 : 0)
  const mostCommon = (kind: 0 | 1) => {
    const counts = new Map<number, number>()
    for (const mode of looked.values()) if (classOf(mode) === kind) counts.set(mode, (counts.get(mode) ?? 0) + 1)
    return [...counts].reduce((best, next) => (next[1] > best[1] ? next : best), [plain.usual[kind], 0])[0]
  }
  const usual = known?.usual ?? [mostCommon(0), mostCommon(1)]
  const others = new Map(known?.others)
  for (const name of gone) others.delete(name)
  for (const [name, mode] of looked) {
    if (mode === usual[classOf(mode)]) others.delete(name)
    else others.set(name, mode)
  }
  return { usual, others }
}

/** The files of which two states differ in nothing that Git knows of. */
export const changed = (from: Modes, to: Modes) => {
  const differs = (name: string, a: Modes, b: Modes) => {
    const mode = a.others.get(name)!
    return b.others.has(name) ? b.others.get(name) !== mode : !b.usual.includes(mode)
  }
  const names = [
    ...[...from.others.keys()].filter((name) => differs(name, from, to)),
    ...[...to.others.keys()].filter((name) => differs(name, to, from)),
  ]
  return [...new Set(names)].filter((name) => !name.endsWith("/"))
}

export const toText = ({ usual, others }: Modes) => {
  const isPlain = others.size === 0 && usual.every((mode, kind) => mode === plain.usual[kind])
  // In a fixed order, so that equal states have one name.
  return isPlain ? "" : JSON.stringify({ usual, others: [...others].sort(([a], [b]) => (a < b ? -1 : 1)) })
}

export const parse = (text: string): Modes => {
  if (text === "") return plain
  const { usual, others } = JSON.parse(text)
  return { usual, others: new Map(others) }
}
