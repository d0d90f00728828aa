// Readers for the values of a configuration, a form or a registry record. A value that fails its reader is absent.
import { recordOf, textOf } from "../chat/model/loose.ts"

export const trimmedOf = (value: unknown) => textOf(value)?.trim()

const integerOf = (value: unknown, least: number, most = Number.POSITIVE_INFINITY) =>
  typeof value === "number" && Number.isInteger(value) && value >= least && value <= most ? value : undefined

export const positiveIntegerOf = (value: unknown) => integerOf(value, 1)
export const nonNegativeIntegerOf = (value: unknown) => integerOf(value, 0)
export const portOf = (value: unknown) => integerOf(value, 1, 65_535)

/** One bad pair makes the whole map absent. */
export function stringMapOf(value: unknown) {
  const map = recordOf(value)
  const fits = map && Object.entries(map).every(([key, each]) => textOf(key) && typeof each === "string")
  return fits ? (map as Record<string, string>) : undefined
}

export const isEntryName = (name: string) => /^[a-zA-Z0-9][a-zA-Z0-9._-]{0,79}$/.test(name)

/** The name of an MCP server or the id of a mode. */
export function serverName(value: unknown) {
  const name = trimmedOf(value) ?? ""
  if (!isEntryName(name)) throw new Error("Укажите имя из букв, цифр, точек, дефисов или подчёркиваний")
  return name
}
