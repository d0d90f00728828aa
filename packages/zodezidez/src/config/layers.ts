// Where configuration comes from. `sources` is the order in which the layers are laid over each other: the last wins.
import { dirname, resolve } from "node:path"
import { Flag } from "@zodezidez/core/flag/flag"
import type * as FSUtil from "@zodezidez/core/fs-util"
import { Path } from "@zodezidez/core/global"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { Effect } from "effect"
import type { HttpClient } from "effect/http"
import * as Account from "../account/account.ts"
import * as Auth from "../auth/index.ts"
import type { InstanceContext } from "../effect/instance-context.ts"
import * as Env from "../env/index.ts"
import * as Filesystem from "../util/filesystem.ts"
import * as Agents from "./agent.ts"
import * as Commands from "./command.ts"
import * as Document from "./document.ts"
import * as Global from "./global.ts"
import * as Managed from "./managed.ts"
import type { Info, Layer } from "./merge.ts"
import * as Paths from "./paths.ts"
import * as Plugins from "./plugin.ts"
import * as Remote from "./remote.ts"
import type { Variables } from "./variable.ts"

/**
 * One context passes through the sources in turn. `variables` is its changeable part: `wellKnown`
 * and `organisation` replace its records and later sources read them, so the sources must run one
 * after another in their listed order.
 */
export interface Context {
  readonly instance: InstanceContext
  /** The configuration directories in the order in which they are read. */
  readonly directories: ReadonlyArray<string>
  /** The global layer that the process keeps. */
  readonly global: Effect.Effect<Info>
  /** What the references of later layers may name: filled by the layers that bring the tokens. */
  readonly variables: { wellKnown: Variables; organisation: Variables }
}

export type Services = FSUtil.Service | Auth.Service | Env.Service | Account.Service | HttpClient.HttpClient

/**
 * The error type is `never`: a source either turns an expected failure into fewer layers or lets
 * it become a defect, which stops the loading.
 */
type Source = (context: Context) => Effect.Effect<ReadonlyArray<Layer>, never, Services>

/**
 * The scope key is left out when none is given, and `addLayer` then decides from the path whether
 * plugins are local or global.
 */
const file = (path: string, env: Variables, scope?: Layer["scope"], project?: InstanceContext) =>
  Effect.map(
    Document.loadFile(path, env, project),
    (document): Layer => ({ source: path, document, ...(scope && { scope }) }),
  )

/** A text without a file. Its paths begin at the directory. */
const virtual = (text: string, source: string, dir: string, env: Variables, scope: NonNullable<Layer["scope"]>) =>
  Effect.promise(async (): Promise<Layer> => {
    // A rejection here becomes a defect because of `Effect.promise`, so an invalid text is not
    // skipped silently.
    const document = await Document.loadConfig({ type: "virtual", text, source, dir, env })
    return { source, document, scope }
  })

/** What the origins publish that the user is signed in to. */
const wellKnown: Source = Effect.fnUntraced(function* ({ variables }) {
  // The origins are taken one at a time, because each adds its token before its own document is
  // fetched and read. A document can therefore refer to its own token and to those of earlier
  // origins, but not to later ones.
  const layers: Array<Layer> = []
  for (const [key, credential] of Object.entries(yield* (yield* Auth.Service).all())) {
    if (credential.type !== "wellknown") continue
    const origin = key.replace(/\/+$/, "")
    const source = Remote.wellKnownAddress(origin)
    // A new record replaces the old one, so a record already handed to a loader does not change
    // under it. Two credentials with the same key leave the later token.
    variables.wellKnown = { ...variables.wellKnown, [credential.key]: credential.token }
    // The default schema address comes first, so one that the origin publishes replaces it.
    const document = {
      $schema: Document.configSchemaUrl(),
      ...(yield* Remote.fetchWellKnown(origin, variables.wellKnown)),
    }
    layers.push(yield* virtual(JSON.stringify(document), source, dirname(source), variables.wellKnown, "global"))
    yield* Effect.logDebug("loaded remote config from well-known", { url: origin })
  }
  return layers
}, Effect.orDie)

const globalFiles: Source = Effect.fnUntraced(function* ({ global, variables }) {
  // Once there are tokens, the global files are read afresh so that their references can name
  // them. Otherwise the kept layer will do and no file is read again.
  const isPlain = Object.keys(variables.wellKnown).length === 0
  const document = yield* isPlain ? global : Global.loadGlobal(variables.wellKnown)
  // A copy: plugins change their project's configuration in place, and the kept layer serves every project.
  return [{ source: Path.config, document: structuredClone(document), scope: "global" }]
})

const namedFile: Source = Effect.fnUntraced(function* ({ variables }) {
  const path = Flag.ZODEZIDEZ_CONFIG
  if (!path) return []
  // No scope is given, so the place of the file decides whom its plugins belong to.
  const layer = yield* file(path, variables.wellKnown)
  yield* Effect.logDebug("loaded custom config", { path })
  return [layer]
})

const projectFiles: Source = Effect.fnUntraced(function* ({ instance, variables }) {
  if (Flag.ZODEZIDEZ_DISABLE_PROJECT_CONFIG) return []
  const paths = yield* Paths.files("zodezidez", instance.directory, instance.worktree)
  // The scope is fixed as local, so the plugins count as the project's without a look at the path.
  return yield* Effect.forEach(paths, (path) => file(path, variables.wellKnown, "local", instance))
}, Effect.orDie)

const directories: Source = Effect.fnUntraced(function* (context) {
  // This is only for the log. The directory itself is read only if `context.directories` contains
  // it.
  const named = Flag.RODEZARUR_OZIRUZ_IDI
  if (named) yield* Effect.logDebug("loading config from RODEZARUR_OZIRUZ_IDI", { path: named })
  return (yield* Effect.forEach(context.directories, (path) => directory(path, context))).flat()
})

const directory = Effect.fnUntraced(function* (path: string, { instance, variables }: Context) {
  // The per-user files are a layer already. Read again here, they would win over the project's.
  const isNamed = path === Flag.RODEZARUR_OZIRUZ_IDI && resolve(path) !== resolve(Path.config)
  // Any other directory still brings its agents, commands, modes and plugins; just its
  // configuration file is passed over.
  const hasFiles = path.endsWith(".zodezidez") || isNamed
  const layers = yield* Effect.forEach(hasFiles ? Paths.fileInDirectory(path, "zodezidez") : [], (each) =>
    Effect.andThen(
      Effect.logDebug(`loading config from ${each}`),
      file(each, variables.wellKnown, undefined, instance),
    ),
  )
  // The three loaders share this list, which is complete only once `Promise.all` has settled. It
  // holds files that could not be read or parsed. A file that parses but has invalid settings
  // makes its loader reject instead, and that ends as a defect.
  const broken: Array<string> = []
  const note = (file: string) => void broken.push(file)
  const [command, agent, mode, plugin] = yield* Effect.promise(() =>
    Promise.all([Commands.load(path, note), Agents.load(path, note), Agents.loadMode(path, note), Plugins.load(path)]),
  )
  // Without the reason, which quotes the file.
  for (const path of broken) yield* Effect.logWarning("left out a broken agent or command file", { path })
  // Modes form an entry of their own after the agents, so a mode wins over an agent of the same
  // name. An empty plugin list adds no entry.
  const entries = [{ command, agent }, { agent: mode }, ...(plugin.length > 0 ? [{ plugin }] : [])]
  // The configuration files come first, so a markdown agent overrides one of the same name in the
  // directory's own file.
  return [...layers, ...entries.map((document): Layer => ({ source: path, document }))]
})

const inline: Source = Effect.fnUntraced(function* ({ instance }) {
  const content = process.env.ZODEZIDEZ_CONFIG_CONTENT
  if (!content) return []
  // The empty record offers no well-known tokens to references in this text, unlike the file
  // layers before it.
  const layer = yield* virtual(content, "ZODEZIDEZ_CONFIG_CONTENT", instance.directory, {}, "local")
  yield* Effect.logDebug("loaded custom config from ZODEZIDEZ_CONFIG_CONTENT")
  return [layer]
})

/** What the active organisation of the user's cloud account publishes. Without an answer there is no such layer. */
const organisation: Source = Effect.fn("Config.loadActiveOrgConfig")(function* ({ variables }) {
  const accounts = yield* Account.Service
  // A failed lookup is treated like having no active account.
  const account = yield* Effect.orElseSucceed(accounts.active(), () => undefined)
  const org = account?.active_org_id
  if (!account || !org) return []
  // Both requests run at once and succeed or fail together. After a failure the empty array leaves
  // `config` and `token` undefined, so neither is used.
  const [config, token] = yield* Effect.all([accounts.config(account.id, org), accounts.token(account.id)], {
    concurrency: 2,
  }).pipe(
    Effect.catch((error) =>
      Effect.as(Effect.logDebug("failed to fetch remote account config", { error: errorMessage(error) }), []),
    ),
  )
  // The token is stored before the check for a document, because the managed layers resolve their
  // references with it even when the organisation publishes nothing. It must also be in place
  // before `virtual` reads the document below.
  if (token) {
    variables.organisation = { ZODEZIDEZ_CONSOLE_TOKEN: token }
    yield* (yield* Env.Service).set("ZODEZIDEZ_CONSOLE_TOKEN", token)
  }
  if (!config) return []
  const source = `${account.url}/api/config`
  const layer = yield* virtual(JSON.stringify(config), source, dirname(source), variables.organisation, "global")
  // The mark tells later steps that the providers in this layer are managed by the organisation.
  return [{ ...layer, isOrganisation: true }]
})

const managedFiles: Source = Effect.fnUntraced(function* ({ variables }) {
  const path = Managed.managedConfigDir()
  // Most machines have no such directory, and a missing one simply gives no layers.
  if (!(yield* Effect.promise(() => Filesystem.exists(path)))) return []
  return yield* Effect.forEach(Paths.fileInDirectory(path, "zodezidez"), (each) =>
    file(each, variables.organisation, "global"),
  )
})

const managedPreferences: Source = Effect.fnUntraced(function* ({ variables }) {
  const preferences = yield* Effect.promise(() => Managed.readManagedPreferences())
  if (!preferences) return []
  const { source } = preferences
  // With the scope "none", `addLayer` records no plugin origins for this document.
  return [yield* virtual(preferences.text, source, dirname(source), variables.organisation, "none")]
})

/**
 * The order also carries data: `wellKnown` must precede the sources that use its tokens, and
 * `organisation` the two managed ones. The managed sources stand last so that nothing a user or
 * project writes overrides them.
 */
export const sources: ReadonlyArray<Source> = [
  wellKnown,
  globalFiles,
  namedFile,
  projectFiles,
  directories,
  inline,
  organisation,
  managedFiles,
  managedPreferences,
]
