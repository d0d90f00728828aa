import { Redacted } from "effect"
import { afterEach, expect, it, vi } from "vitest"
import * as ServerAuth from "./auth.ts"

afterEach(() => vi.unstubAllEnvs())

const encode = (text: string) => Buffer.from(text).toString("base64")
const good = encode("zodezidez:se:cret")

it.each([
  ["the header", "/x", `Basic ${good}`, true],
  ["a header in other letters, with more space", "/x", `bAsIc \t ${good}`, true],
  ["the token in the URL", `/x?a=1&auth_token=${encodeURIComponent(good)}`, undefined, true],
  ["an empty token, so the header", "/x?auth_token=", `Basic ${good}`, true],
  ["a wrong token and a right header", `/x?auth_token=${encode("zodezidez:no")}`, `Basic ${good}`, false],
  ["another user", "/x", `Basic ${encode("Zodezidez:se:cret")}`, false],
  ["no colon", "/x", `Basic ${encode("zodezidez")}`, false],
  ["no base64", "/x", "Basic se:cret", false],
  ["another scheme", "/x", `Bearer ${good}`, false],
  ["nothing", "/x", undefined, false],
])("%s", (_, url, authorization, passes) => {
  const credential = ServerAuth.credentialFromRequest({ url, headers: authorization ? { authorization } : {} } as never)
  expect(ServerAuth.authorized(credential, { username: "zodezidez", password: "se:cret" })).toBe(passes)
  expect(JSON.stringify(credential)).not.toContain("se:cret")
})

it("makes the header that it reads, when there is a password", () => {
  expect(ServerAuth.headers()).toBeUndefined()
  vi.stubEnv("ZODEZIDEZ_SERVER_PASSWORD", "пароль")
  const { Authorization = "" } = ServerAuth.headers() ?? {}
  const { username, password } = ServerAuth.decodeCredential(Authorization.replace("Basic ", ""))
  expect([username, Redacted.value(password)]).toEqual(["zodezidez", "пароль"])
})
