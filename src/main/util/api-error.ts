// The one text that is shown for an error, be it an agent server's answer or a failure of the host itself.

const field = (value: unknown, key: string): unknown =>
  typeof value === "object" && value !== null ? (value as Record<string, unknown>)[key] : undefined

const isScalar = (value: unknown) => ["string", "number", "boolean"].includes(typeof value)

export function formatApiError(error: unknown): string {
  const message = [field(field(error, "data"), "message"), field(error, "message")].find(
    (value) => typeof value === "string",
  )
  return message ?? String([field(error, "error"), error].find(isScalar) ?? "Unknown server error")
}
