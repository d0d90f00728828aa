/*
 * Follows a named error through its two shapes, the class that is thrown and the plain record of
 * name and data that is stored. Both must agree with one schema, and recognition has to work for
 * either shape, since a record read back from JSON is no longer an instance.
 */
import { Schema } from "effect"
import { expect, it } from "vitest"
import * as SessionV1 from "../v1/session.ts"
import { NamedError } from "./error.ts"

const Broken = NamedError.create("ConfigBrokenError", { path: Schema.String })

it("a kind is an error with a name, data and a plain form", () => {
  const cause = new Error("syntax")
  const error = new Broken({ path: "/a" }, { cause })
  expect(error).toBeInstanceOf(NamedError)
  expect(error).toMatchObject({ name: "ConfigBrokenError", message: "ConfigBrokenError", cause })
  expect(Broken.name).toBe("ConfigBrokenError")
  expect(error.toObject()).toStrictEqual({ name: "ConfigBrokenError", data: { path: "/a" } })
  // The error is serialized directly, without `toObject`. Its name and data are enumerable fields
  // while message, stack and cause are not, so JSON carries exactly the plain form.
  expect(Schema.decodeUnknownSync(Broken.Schema)(JSON.parse(JSON.stringify(error)))).toStrictEqual(error.toObject())
  expect(new NamedError.Unknown({ message: "m" }).toObject()).toStrictEqual({
    name: "UnknownError",
    data: { message: "m" },
  })
})

it("recognises errors and their plain form by name", () => {
  const data = { message: "m" }
  const cases: ReadonlyArray<[unknown, boolean]> = [
    [new NamedError.Unknown(data), true],
    [{ name: "UnknownError", data }, true],
    [new Broken({ path: "/a" }), false],
    ["UnknownError", false],
    [null, false],
  ]
  // The name alone decides, so a different kind is refused although it shares the base class.
  for (const [value, expected] of cases) expect(NamedError.Unknown.isInstance(value)).toBe(expected)
})

it("the errors of messages are thrown as classes and stored by the same schema", () => {
  const error = new SessionV1.APIError({ message: "busy", isRetryable: true })
  const encode = Schema.encodeSync(SessionV1.AssistantError)
  expect(encode(error.toObject())).toStrictEqual({ name: "APIError", data: { message: "busy", isRetryable: true } })
})
