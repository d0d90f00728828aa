/**
 * Frames of the bridge as bytes. CBOR carries bytes as bytes and keeps `undefined` apart from `null`. A frame that
 * needs neither goes as JSON, which the engine itself writes and reads several times faster.
 */

import { decode, encode } from "cborg"

// Without a sorter the keys of a record keep their order.
const CBOR_OPTIONS = { mapSorter: undefined } as unknown as Parameters<typeof encode>[1]
// A frame is a list, and no list begins with this byte in CBOR.
const JSON_START = "[".charCodeAt(0)

const encoder = new TextEncoder()
const decoder = new TextDecoder()

function survivesJson(value: unknown): boolean {
  if (typeof value === "string" || typeof value === "boolean" || value === null) return true
  if (typeof value !== "object") return Number.isFinite(value)
  const isList = Array.isArray(value)
  if (!isList && Object.getPrototypeOf(value) !== Object.prototype) return false
  for (const item of isList ? value : Object.values(value)) if (!survivesJson(item)) return false
  return true
}

export const encodeFrame = (frame: unknown[]): Uint8Array =>
  survivesJson(frame) ? encoder.encode(JSON.stringify(frame)) : encode(frame, CBOR_OPTIONS)

export const decodeFrame = (bytes: Uint8Array): unknown =>
  bytes[0] === JSON_START ? JSON.parse(decoder.decode(bytes)) : decode(bytes)
