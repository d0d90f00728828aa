// Failures that lie in the database's file rather than in what was asked of it. Only its owner can help, so they name it.

const chain = function* (error: unknown) {
  for (let each = error; each instanceof Error; each = each.cause) yield each
}

export class DatabaseFileError extends Error {
  override readonly name = "DatabaseFileError"
  readonly data: { readonly path: string; readonly reason: string; readonly message: string }

  constructor(path: string, cause: unknown) {
    // The errors around the innermost one only say in which statement it was met.
    const reason = [...chain(cause)].at(-1)?.message ?? String(cause)
    super(`The database ${path} can't be used: ${reason}`)
    this.data = { path, reason, message: this.message }
  }
}

/** The engine's codes for a file that is damaged, and for one that is no database. Their upper bits tell more. */
const damage = [11, 26]

export const isDamage = (error: unknown) =>
  chain(error).some((each) => "errcode" in each && damage.includes(Number(each.errcode) & 0xff))
