// Failures that lie in the database's file or disk rather than in what was asked of it. Only their owner can help, and so
// must hear of them.

const chain = function* (error: unknown) {
  for (let each = error; each instanceof Error; each = each.cause) yield each
}

/** The errors around the innermost one only say in which statement it was met. */
export const reasonOf = (error: unknown) => [...chain(error)].at(-1)?.message ?? String(error)

export class DatabaseFileError extends Error {
  override readonly name = "DatabaseFileError"
  readonly data: { readonly path: string; readonly reason: string; readonly message: string }

  constructor(path: string, cause: unknown) {
    const reason = reasonOf(cause)
    super(`The database ${path} can't be used: ${reason}`)
    this.data = { path, reason, message: this.message }
  }
}

/** The engine's codes. Their upper bits tell more. */
const [corrupt, full, notADatabase] = [11, 13, 26]

const hasCode = (error: unknown, ...codes: ReadonlyArray<number>) =>
  chain(error).some((each) => "errcode" in each && codes.includes(Number(each.errcode) & 0xff))

export const isDamage = (error: unknown) => hasCode(error, corrupt, notADatabase)
export const isDiskFull = (error: unknown) => hasCode(error, full)
