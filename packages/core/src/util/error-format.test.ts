/*
 * Pins down which text each kind of thrown value ends up with, in the full format, the short
 * message and the log fields. The shared values at the top each force one fallback: no stack, JSON
 * that fails or comes out empty, or a conversion to text that throws. Expected stacks are avoided
 * or compared with the error's own, since they contain paths.
 */
import { expect, it } from "vitest"
import { NamedError } from "./error.ts"
import { errorData, errorFormat, errorMessage } from "./error-format.ts"

class Boom {
  /**
   * JSON leaves functions out, so this object serializes to `{}` and the format falls back on the
   * class name and the property names.
   */
  p = () => {}
}
const withoutStack = Object.assign(new Error("m"), { stack: undefined })
const circular: Record<string, unknown> = {}
circular.self = circular
const withoutPrototype = Object.create(null)
/**
 * `String` throws on this object, but JSON still describes it.
 */
const unprintable = { toString: 5 }
const named = new NamedError.Unknown({ message: "m" })

it("describes any value", () => {
  const cases: ReadonlyArray<[value: unknown, format: string, message: string]> = [
    [withoutStack, "Error: m", "m"],
    [{ a: 1 }, '{\n  "a": 1\n}', '{\n  "a": 1\n}'],
    [{ message: "m" }, '{\n  "message": "m"\n}', "m"],
    [new Boom(), "Boom { p }", "Boom { p }"],
    [{}, "Error (no message)", "Error (no message)"],
    [circular, "Unexpected error (unserializable)", "Unexpected error (unserializable)"],
    [withoutPrototype, "Error (no message)", "Error (no message)"],
    [unprintable, '{\n  "toString": 5\n}', '{\n  "toString": 5\n}'],
    [undefined, "undefined", "undefined"],
    [5, "5", "5"],
    ["", "", "unknown error"],
    [[], "[]", "[]"],
  ]
  for (const [value, format, message] of cases) {
    expect(errorFormat(value)).toBe(format)
    expect(errorMessage(value)).toBe(message)
  }
  const error = new RangeError("m")
  expect(errorFormat(error)).toBe(error.stack)
})

it("finds the message of an error", () => {
  expect(errorMessage(new RangeError(""))).toBe("RangeError")
  // The instance's own message is just its name. The plain form has no message at the top, so the
  // one inside `data` is found.
  expect(errorMessage(named)).toBe("UnknownError")
  expect(errorMessage(named.toObject())).toBe("m")
})

it("gives flat fields for the log", () => {
  const cause = Object.assign(new Error("inner"), { stack: undefined })
  expect(errorData(Object.assign(new Error("m", { cause }), { stack: undefined }))).toStrictEqual({
    type: "Error",
    message: "m",
    cause: "Error: inner",
    formatted: "Error: m",
  })
  expect(errorData("boom")).toStrictEqual({ type: "string", message: "boom", formatted: "boom" })
  expect(errorData(null)).toStrictEqual({ type: "object", message: "null", formatted: "null" })
  // An undefined field is dropped, a nested object becomes flat text, and an error is reduced to
  // its message. The field called `formatted` loses to the computed one, while `type` and
  // `message` are filled in because the value has neither.
  const value = { code: 5, detail: { x: 1 }, cause, gone: undefined, odd: withoutPrototype, formatted: "own" }
  expect(errorData(value)).toStrictEqual({
    code: 5,
    detail: "[object Object]",
    cause: "inner",
    odd: "[object Object]",
    type: "Object",
    message: errorFormat(value),
    formatted: errorFormat(value),
  })
  expect(errorData(withoutPrototype)).toMatchObject({ type: "Object", message: "Error (no message)" })
})
