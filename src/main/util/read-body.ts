// Collects the body of a request or an answer whose sender may never stop.
import { HttpError } from "./http-error.ts"

export const readBody = async (body: AsyncIterable<Uint8Array> | null, limit: number) => {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body ?? []) {
    size += chunk.byteLength
    if (size > limit) throw new HttpError("Слишком большой объём данных.", 413)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks, size)
}
