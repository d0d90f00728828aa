// Reads the answers of a server that was asked for diagnostics, and joins those of several requests.
import { Predicate } from "effect"
import type { Diagnostic } from "./diagnostic.ts"
import { fromUri } from "./uri.ts"

type ByFile = ReadonlyMap<string, ReadonlyArray<Diagnostic>>

export interface Report {
  /** Whether the server delivered what it was asked for. */
  readonly handled: boolean
  readonly byFile: ByFile
}

export const noReport: Report = { handled: false, byFile: new Map() }

const itemsOf = (report: unknown): ReadonlyArray<Diagnostic> | undefined =>
  Predicate.isObject(report) && Array.isArray(report.items) ? report.items : undefined

const join = (lists: Iterable<readonly [string | undefined, ReadonlyArray<Diagnostic> | undefined]>): ByFile => {
  const byFile = new Map<string, ReadonlyArray<Diagnostic>>()
  for (const [path, items] of lists) {
    if (path !== undefined && items) byFile.set(path, [...(byFile.get(path) ?? []), ...items])
  }
  return byFile
}

/** The answer to a question about one file, which may tell about files related to it. */
export const documentReport = (path: string, answer: unknown): Report => {
  const related = Predicate.isObject(answer) && Predicate.isObject(answer.relatedDocuments)
  const others = related ? Object.entries(answer.relatedDocuments as object) : []
  const byFile = join([
    [path, itemsOf(answer)],
    ...others.map(([uri, report]) => [fromUri(uri), itemsOf(report)] as const),
  ])
  return { handled: byFile.size > 0, byFile }
}

/** The answer to a question about everything that the server knows. */
export const workspaceReport = (answer: unknown): Report => {
  const reports: ReadonlyArray<unknown> = itemsOf(answer) ?? []
  return {
    handled: true,
    byFile: join(
      reports.map((report) => [Predicate.isObject(report) ? fromUri(report.uri) : undefined, itemsOf(report)]),
    ),
  }
}

const identity = ({ code, severity, message, source, range }: Diagnostic) =>
  JSON.stringify({ code, severity, message, source, range })

export const withoutDuplicates = (diagnostics: ReadonlyArray<Diagnostic>): ReadonlyArray<Diagnostic> => {
  const seen = new Set<string>()
  return diagnostics.filter((diagnostic) => {
    const key = identity(diagnostic)
    return !seen.has(key) && seen.add(key)
  })
}

export const merge = (reports: ReadonlyArray<Report>): Report => ({
  handled: reports.some(({ handled }) => handled),
  byFile: new Map(
    [...join(reports.flatMap(({ byFile }) => [...byFile]))].map(([path, list]) => [path, withoutDuplicates(list)]),
  ),
})
