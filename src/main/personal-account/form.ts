// The fields of the sign-in form, and the check that turns them into a connection to the user's endpoint.
import type { Connection } from "./account-store.ts"
import { discoverModels, KeyRefusedError } from "./model-list.ts"

const CHECK_TIMEOUT_MS = 15_000

export type Field = "address" | "key" | "context" | "output" | "speech"
export type Fields = Readonly<Record<Field, string>>

/**
 * Serves both as the fallback for fields left empty and as what `formPage` compares with to decide
 * on unfolding.
 */
export const blankFields: Fields = { address: "", key: "", context: "128000", output: "16384", speech: "" }

export interface Problem {
  readonly field: Field
  readonly message: string
}

export const readFields = (body: string): Fields => {
  const posted = new URLSearchParams(body)
  // A missing field and one of spaces alone both fall back, so clearing the context restores
  // "128000".
  const read = (field: Field) => posted.get(field)?.trim() || blankFields[field]
  return {
    address: read("address"),
    key: read("key"),
    context: read("context"),
    output: read("output"),
    speech: read("speech"),
  }
}

/** The form that an account was made with, as if posted without its key: that never outlasts the sign-out. */
export const formOf = ({ endpoint, limits, speech }: Connection) =>
  String(
    new URLSearchParams({
      address: endpoint.address,
      context: `${limits.context}`,
      output: `${limits.output}`,
      speech,
    }),
  )

const problem = (field: Field, message: string): Problem => ({ field, message })

/**
 * Answers the first problem found, and asks the endpoint only once the fields themselves pass.
 * Callers tell the outcomes apart by the presence of `field`, so `Connection` must not gain a
 * member of that name.
 */
export const connect = async (fields: Fields): Promise<Connection | Problem> => {
  // Text that is no URL gives null, which fails both comparisons below.
  const url = URL.parse(fields.address)
  if (url?.protocol !== "http:" && url?.protocol !== "https:") {
    return problem("address", "Укажите адрес, который начинается с http:// или https://.")
  }
  if (url.username || url.password || url.search) {
    return problem("address", "Укажите адрес без имени, пароля и параметров. Для ключа есть отдельное поле.")
  }
  // What a header can carry.
  if (!/^[ -~]*$/.test(fields.key)) return problem("key", "В ключе есть недопустимые символы.")
  // Allows 1 to 999999999, without sign, fraction or leading zero: "0", "1.5" and "1e5" are
  // refused.
  const badSize = (["context", "output"] as const).find((field) => !/^[1-9]\d{0,8}$/.test(fields[field]))
  if (badSize) return problem(badSize, "Укажите целое число больше нуля.")

  const endpoint = { address: url.origin + url.pathname.replace(/\/+$/, ""), key: fields.key }
  const limits = { context: Number(fields.context), output: Number(fields.output) }
  try {
    const found = await discoverModels(endpoint, limits, AbortSignal.timeout(CHECK_TIMEOUT_MS))
    return { ...found, limits, speech: fields.speech }
  } catch (error) {
    // Every failure but a refused key, a timeout included, is shown at the address.
    return problem(error instanceof KeyRefusedError ? "key" : "address", (error as Error).message)
  }
}
