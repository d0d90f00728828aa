/*
 * Runs the provider routes against one server, whose catalogue is a small feed written to the
 * cache folder beforehand. Each project folder gets an instance of its own, so a test picks its
 * settings, plugins and moment of booting by making a new folder. The tests cover what a listing
 * shows and hides, when a stored credential takes effect, and a sign-in through a plugin from the
 * first question to the stored key. They share the data folder and its credential file, so the
 * second test removes what it has stored.
 */
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { Path } from "@zodezidez/core/global"
import { temporaryFolder, writeFiles } from "@zodezidez/core/testing/git-repository"
import { expect, it, vi } from "vitest"
import { serve } from "../../testing/server.ts"

const model = (id: string) => ({ [id]: { id, name: id, limit: { context: 1000, output: 100 } } })
const feed = {
  first: { id: "first", name: "First", env: ["FIRST_KEY"], models: model("one") },
  second: { id: "second", name: "Second", env: ["SECOND_KEY"], models: { ...model("two"), ...model("gpt-5") } },
  third: { id: "third", name: "Third", env: ["THIRD_KEY"], models: model("three") },
}
// The feed has to be in place before the server starts, so that the first reading finds these
// three providers.
writeFiles(Path.cache, { "models.json": JSON.stringify(feed) })
const { client } = await serve()

const ids = (providers: ReadonlyArray<{ id: string }>) => providers.map(({ id }) => id)

/** A provider of the project's own, with credentials wherever there is room for one. */
const options = { baseURL: "http://local", apiKey: "hidden", headers: { Authorization: "hidden", "X-Title": "t" } }
/**
 * The key stands in the provider's options, in a header and in a model's options, so leaving it
 * out in one place only would still show.
 */
const local = { env: [], options, models: { m: { options: { apiKey: "hidden", effort: "low" } } } }

it("lists the providers without their credentials", async () => {
  // "second" counts as connected through the key in the settings, "third" is switched off, and
  // "first" has no credential at all.
  const settings = { provider: { local, second: { options: { apiKey: "hidden" } } }, disabled_providers: ["third"] }
  const call = client(temporaryFolder({ "zodezidez.json": JSON.stringify(settings) }))
  const { body: connected } = await call("GET", "/config/providers")
  expect(ids(connected.providers).sort()).toEqual(["local", "second"])
  // "second" lists "two" before "gpt-5", so the default is not simply the first model.
  expect(connected.default).toEqual({ local: "m", second: "gpt-5" })
  const own = connected.providers.find(({ id }: { id: string }) => id === "local")
  // The API key and the Authorization header are gone, while the harmless header beside them
  // stays.
  expect(own.options).toEqual({ baseURL: "http://local", headers: { "X-Title": "t" } })
  expect(own.models.m.options).toEqual({ effort: "low" })

  const { body: catalogue } = await call("GET", "/provider")
  // The catalogue also has "first", which is not connected, and leaves out the disabled "third".
  expect(ids(catalogue.all)).toEqual(["first", "second", "local"])
  expect(catalogue.connected).toEqual(ids(connected.providers))
  expect(catalogue.default).toEqual({ first: "one", second: "gpt-5", local: "m" })
  // Searches both answers as text, which also finds a credential in a field that the checks above
  // do not look at.
  expect(JSON.stringify([connected, catalogue])).not.toContain("hidden")

  // An empty list of enabled providers means none, unlike a list that is not there.
  const none = client(temporaryFolder({ "zodezidez.json": '{"enabled_providers":[]}' }))
  expect((await none("GET", "/provider")).body).toEqual({ all: [], default: {}, connected: [] })
})

it.each([
  ["in the credential file", undefined],
  ["handed over at the start", JSON.stringify({ third: { type: "api", key: "given" } })],
])("a credential reaches the instances that boot after it: %s", async (_, given) => {
  // In the first case `given` is undefined, which takes the variable out of the environment.
  vi.stubEnv("ZODEZIDEZ_AUTH_CONTENT", given)
  const before = given ? ["third"] : []
  const running = client(temporaryFolder())
  const connected = async (call: typeof running) => (await call("GET", "/provider")).body.connected
  expect(await connected(running)).toEqual(before)

  const credential = { type: "api", key: "secret" }
  expect(await running("PUT", "/auth/first", credential)).toMatchObject({ status: 200, body: true })
  // The instance was booted before the credential was stored and keeps its old list. A new folder
  // boots a new instance, which finds "first" as well.
  expect(await connected(running)).toEqual(before)
  expect((await connected(client(temporaryFolder()))).sort()).toEqual(["first", ...before])
  // The file holds only what was sent to the route. "third", handed over in the environment, is
  // not copied into it.
  expect(JSON.parse(readFileSync(join(Path.data, "auth.json"), "utf8"))).toEqual({ first: credential })

  // Removing a provider that has no credential succeeds too, so the request can be repeated.
  for (const id of ["first", "unknown"]) {
    expect(await running("DELETE", `/auth/${id}`)).toMatchObject({ status: 200, body: true })
  }
  expect(await connected(client(temporaryFolder()))).toEqual(before)
  // The first has no key and the second an unknown type.
  for (const wrong of [{ type: "api" }, { ...credential, type: "key" }]) {
    expect((await running("PUT", "/auth/first", wrong)).status).toBe(400)
  }
})

/**
 * The source of a plugin with two ways to sign in to "first". A method is addressed by its place
 * in the list: 0 is the plain key, 1 the browser.
 */
const plugin = `
const authorize = async () => ({
  url: "http://sign-in", instructions: "Go", method: "code",
  callback: async (code) => code === "right" ? { type: "success", key: "signed-in" } : { type: "failed" },
})
const validate = (text) => text ? undefined : "Needed"
const methods = [
  { type: "api", label: "Key" },
  { type: "oauth", label: "Browser", authorize, prompts: [{ type: "text", key: "host", message: "Host", validate }] },
]
export const own = async () => ({ auth: { provider: "first", methods } })
`

it("signs in to a provider", async () => {
  const call = client(temporaryFolder({ "zodezidez.json": '{"plugin":["./plugin.mjs"]}', "plugin.mjs": plugin }))
  const post = async (step: string, input: unknown) => {
    const { status, body } = await call("POST", `/provider/first/oauth/${step}`, input)
    return [status, body]
  }
  // `validate` is a function and cannot travel as JSON, so the client sees the prompt without it.
  const prompts = [{ type: "text", key: "host", message: "Host" }]
  expect((await call("GET", "/provider/auth")).body.first).toEqual([
    { type: "api", label: "Key" },
    { type: "oauth", label: "Browser", prompts },
  ])
  const refusal = (name: string, data = {}) => [400, { name, data }]

  // The method has to be a number; its digits in a string are refused.
  expect(await post("authorize", { method: "1" })).toEqual(refusal("BadRequest"))
  expect(await post("authorize", "no JSON")).toEqual(refusal("BadRequest"))
  // Method 0 has no `authorize`, so there is nothing to open, and the answer is null.
  expect(await post("authorize", { method: 0 })).toEqual([200, null])
  // No sign-in was started with method 1 yet, so there is none to finish.
  expect(await post("callback", { method: 1 })).toEqual(refusal("ProviderAuthOauthMissing", { providerID: "first" }))
  // The plugin's own `validate` rejects the empty host, and its message reaches the client with
  // the name of the field.
  expect(await post("authorize", { method: 1, inputs: { host: "" } })).toEqual(
    refusal("ProviderAuthValidationFailed", { field: "host", message: "Needed" }),
  )
  const started = { url: "http://sign-in", method: "code", instructions: "Go" }
  expect(await post("authorize", { method: 1, inputs: { host: "h" } })).toEqual([200, started])
  expect(await post("callback", { method: 1 })).toEqual(
    refusal("ProviderAuthOauthCodeMissing", { providerID: "first" }),
  )
  // A wrong code does not use up the sign-in: the right one is accepted next without a new start.
  expect(await post("callback", { method: 1, code: "wrong" })).toEqual(refusal("ProviderAuthOauthCallbackFailed"))
  expect(await post("callback", { method: 1, code: "right" })).toEqual([200, true])
  const stored = JSON.parse(readFileSync(join(Path.data, "auth.json"), "utf8"))
  expect(stored.first).toEqual({ type: "api", key: "signed-in" })
  // No method has this number. That ends as a server error and not as one of the named refusals.
  expect((await post("authorize", { method: 7 }))[0]).toBe(500)
})
