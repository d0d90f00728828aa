// Asks for the newest published version where an installer would get it.
import { InstallationChannel } from "@zodezidez/core/installation/version"
import * as NpmConfig from "@zodezidez/core/npm-config"
import { Effect, Schema } from "effect"
import * as HttpClient from "effect/http/HttpClient"
import * as HttpClientResponse from "effect/http/HttpClientResponse"
import { hosts } from "./hosts.ts"
import { brewFormula, type Method } from "./method.ts"
import { isLocal, NPM_PACKAGE, PACKAGE, TAP_FORMULA, Version } from "./release.ts"
import type { Runner } from "./runner.ts"

/**
 * The Version check is part of decoding: an answer with other characters fails here and never
 * becomes a target for an installer.
 */
const Manifest = Schema.Struct({ version: Version })
const Formula = Schema.Struct({ versions: Schema.Struct({ stable: Version }) })
/**
 * NonEmptyArray is what allows the unchecked formulae[0] below: an empty list fails the decoding.
 */
const BrewInfo = Schema.fromJsonString(Schema.Struct({ formulae: Schema.NonEmptyArray(Formula) }))
const ChocoFeed = Schema.Struct({ d: Schema.Struct({ results: Schema.NonEmptyArray(Schema.Struct({ Version })) }) })

/**
 * Already percent-encoded, since it is put into the URL as it stands: %20 is a space and %27 a
 * quote, so the filter reads Id eq 'zodezidez' and IsLatestVersion.
 */
const CHOCO_QUERY = `$filter=Id%20eq%20%27${PACKAGE}%27%20and%20IsLatestVersion&$select=Version`

export const makeLatest = (runner: Runner, client: HttpClient.HttpClient) => {
  // Turns an answer such as 404 into a failure, which the fallback in npm needs in order to notice
  // a missing tag.
  const http = HttpClient.filterStatusOk(client)
  const read = <A>(schema: Schema.Codec<A>, url: string, accept = "application/json") =>
    Effect.flatMap(http.get(url, { headers: { accept } }), HttpClientResponse.schemaBodyJson(schema))

  const npm = Effect.fnUntraced(function* (channel: string) {
    const registry = yield* Effect.promise(() => NpmConfig.registry(process.cwd()))
    const tag = (name: string) => read(Manifest, `${registry}/${encodeURIComponent(NPM_PACKAGE)}/${name}`)
    // Whatever goes wrong with the channel's tag leads to "latest", be it a missing tag, a lost
    // connection or a malformed version. Only a failure of "latest" itself gets out.
    const { version } = yield* channel === "latest" ? tag(channel) : Effect.catch(tag(channel), () => tag("latest"))
    return version
  })

  const brew = Effect.gen(function* () {
    if ((yield* brewFormula(runner)) !== TAP_FORMULA) {
      return (yield* read(Formula, `${hosts().brew}/api/formula/${PACKAGE}.json`)).versions.stable
    }
    // A failed command gives empty text, which is no JSON, so it surfaces as a decoding failure.
    const info = yield* runner.text(["brew", "info", "--json=v2", TAP_FORMULA])
    return (yield* Schema.decodeEffect(BrewInfo)(info)).formulae[0].versions.stable
  })

  return Effect.fnUntraced(function* (method: Method) {
    switch (method) {
      case "brew":
        return yield* brew
      case "npm":
      case "bun":
      case "pnpm":
        return yield* npm(isLocal() ? "latest" : InstallationChannel)
      case "choco": {
        const url = `${hosts().choco}/api/v2/Packages?${CHOCO_QUERY}`
        return (yield* read(ChocoFeed, url, "application/json;odata=verbose")).d.results[0].Version
      }
      case "scoop":
        return (yield* read(Manifest, `${hosts().scoop}/ScoopInstaller/Main/master/bucket/${PACKAGE}.json`)).version
      default:
        // Takes "curl", "yarn" and "unknown".
        return yield* npm("latest")
    }
  }, Effect.orDie)
}
