/*
 * Checks the two stages by which a model gets its SDK object: its options are put together from
 * provider, model and environment, then a package is loaded and its factory called. The option
 * tests call prepareOptions directly, while the package tests go through resolveSDK with modules
 * in temporary files, a local npm registry and the bundled packages. Each test builds its own
 * provider registry, so SDK objects kept there are shared within one test and not between tests.
 */
import { mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { BUNDLED_PROVIDERS } from "@zodezidez/core/provider/sdk/bundled"
import * as NpmRegistry from "@zodezidez/core/testing/npm-registry"
import { describe, expect, it } from "vitest"
import { model } from "../../testing/provider.ts"
import type { Info } from "../record.ts"
import type { Registry } from "../registry.ts"
import { prepareOptions, resolveSDK } from "./resolve.ts"

const provider = (traits: object = {}): Info =>
  ({ id: "provider", name: "P", source: "config", env: [], options: {}, models: {}, ...traits }) as unknown as Info
/**
 * Without `vars` the map of loaded providers is empty, so the lookup of a provider's variables
 * must also work when it finds no entry.
 */
const registry = (info: Info, vars?: Readonly<Record<string, string>>): Registry => ({
  providers: { [info.id]: info },
  catalog: {},
  loaded: new Map(vars && [[info.id, { autoload: true, vars: () => vars }]]),
  models: new Map(),
  sdk: new Map(),
})

describe("options", () => {
  it.each([
    // biome-ignore-start lint/suspicious/noTemplateCurlyInString: The placeholders of the catalogue look like this.
    ["http://${NAME}.host", "http://r1.host"],
    ["http://host/${FROM_ENV}${EMPTY}/${UNKNOWN}", "http://host/e/${UNKNOWN}"],
    // biome-ignore-end lint/suspicious/noTemplateCurlyInString: See above.
  ])("fill in %s", (url, baseURL) => {
    const info = provider({ options: { baseURL: "" } })
    // NAME comes from the provider's own variables and FROM_ENV from the environment. UNKNOWN is
    // in neither, so its placeholder must survive.
    const options = prepareOptions(info, model("m", { url }), registry(info, { NAME: "r1" }), {
      FROM_ENV: "e",
      EMPTY: "",
    })
    expect(options.baseURL).toBe(baseURL)
  })

  it("join the provider's and the model's", () => {
    const info = provider({ key: "k", options: { baseURL: "http://own", headers: { "X-A": "1", "X-B": "1" } } })
    // Headers merge name by name and the model's X-A wins, but for the address the provider's own
    // goes before the model's. Nobody set includeUsage: it comes with an OpenAI-compatible
    // package.
    expect(prepareOptions(info, model("m", { url: "http://x", headers: { "X-A": "2" } }), registry(info), {})).toEqual({
      baseURL: "http://own",
      apiKey: "k",
      headers: { "X-A": "2", "X-B": "1" },
      includeUsage: true,
    })
  })
})

describe("the package", () => {
  // A new directory for each call gives each module an address of its own, so an import can't
  // return a module that another test loaded.
  const file = (source: string) => {
    const path = join(mkdtempSync(join(tmpdir(), "sdk-")), "sdk.mjs")
    writeFileSync(path, source)
    return pathToFileURL(path).href
  }

  it("is loaded from a file, and makes one object for the same options", async () => {
    // The loader has to pass over `other` and find the factory, which hands back its options so
    // that the test can see them.
    const npm = file("export const other = 1; export const createIt = (options) => ({ options })")
    const state = registry(provider({ options: { a: 1, chunkTimeout: 5 } }))
    const sdk: any = await resolveSDK(model("m", { npm }), state, {})
    // chunkTimeout is gone because the wrapped fetch takes it over.
    expect(sdk.options).toEqual({ name: "provider", a: 1, headers: {}, fetch: expect.any(Function) })
    // The model's id is not part of the cache key, so "n" gets the object made for "m"; an extra
    // header changes the key.
    expect(await resolveSDK(model("n", { npm }), state, {})).toBe(sdk)
    expect(await resolveSDK(model("n", { npm, headers: { "X-A": "1" } }), state, {})).not.toBe(sdk)
  })

  it("is installed in a version that this server can use", async () => {
    const name = "@jerome-benoit/sap-ai-provider"
    // Each release's factory returns its own version, so the result tells which one was installed:
    // 4.9.1, although 5.0.3 is newer.
    const releases = ["4.9.1", "5.0.3"].map((version) => ({
      name,
      version,
      manifest: { type: "module", exports: "./index.js" },
      files: { "index.js": `export const createIt = () => "${version}"` },
    }))
    const npm = await NpmRegistry.start(releases)
    try {
      expect(await resolveSDK(model("m", { npm: name }), registry(provider()), {})).toBe("4.9.1")
    } finally {
      await npm.close()
    }
  })

  it("that makes nothing is refused", async () => {
    const failed = resolveSDK(model("m", { npm: file("export const other = 1") }), registry(provider()), {})
    await expect(failed).rejects.toThrow("Failed to initialize provider: provider")
  })

  // Cloudflare's gateway makes no models: it wraps those of other packages.
  const makers = [...BUNDLED_PROVIDERS.keys()].filter((name) => name !== "ai-gateway-provider")

  it.each(makers)("%s makes models that the SDK can call", async (npm) => {
    // One set of settings serves all the packages, so each is also handed some that it may not
    // use.
    const options = {
      apiKey: "k",
      region: "us-east-1",
      project: "p",
      location: "l",
      resourceName: "r",
      baseURL: "http://x",
    }
    const sdk = await resolveSDK(model("m", { npm }), registry(provider({ options })), {})
    expect(sdk.languageModel("m")).toMatchObject({ specificationVersion: "v3", modelId: "m" })
  })
})
