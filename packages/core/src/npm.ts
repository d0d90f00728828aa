// Installs npm packages on demand: each package that the server itself uses into a cache directory of its own, and what
// a project directory declares into that directory.
import { join, resolve } from "node:path"
import { pathToFileURL } from "node:url"
import { Context, Effect, Fiber, Layer, Predicate, Schema } from "effect"
import { resolve as resolveImport } from "import-meta-resolve"
import parseSpecifier from "npm-package-arg"
import { makeGlobalNode } from "./effect/app-node.ts"
import * as LayerNode from "./effect/layer-node.ts"
import { makeRuntime } from "./effect/runtime.ts"
import * as FSUtil from "./fs-util.ts"
import * as Global from "./global.ts"
import * as NpmTree from "./npm/tree.ts"
import * as EffectFlock from "./util/effect-flock.ts"
import { contains } from "./util/path.ts"

export interface EntryPoint {
  /** The directory of the installed package. */
  readonly directory: string
  /** The module that an import of the package loads, as a file URL; absent when it has none. */
  readonly entrypoint?: string
}

export interface Dependency {
  readonly name: string
  /** A version, range or tag, or `file:` and the folder of a package that is installed as a copy. */
  readonly version?: string | undefined
}

export class InstallFailedError extends Schema.TaggedError<InstallFailedError>()("NpmInstallFailedError", {
  add: Schema.optional(Schema.Array(Schema.String)),
  dir: Schema.String,
  cause: Schema.optional(Schema.Defect()),
}) {
  override get message() {
    const what = this.add?.length ? `Could not install ${this.add.join(", ")}` : `Could not install in ${this.dir}`
    return this.cause instanceof Error ? `${what}: ${this.cause.message}` : what
  }
}

type Failure = InstallFailedError | EffectFlock.LockError

export interface Interface {
  /** Installs a package into the cache, unless it is there: an installed one is never updated. */
  readonly add: (specifier: string) => Effect.Effect<EntryPoint, Failure>
  /**
   * Installs what a directory declares or the caller asks for, when some of it was not installed yet. `opened` is the
   * project's folder, where that is not the directory itself.
   */
  readonly install: (
    directory: string,
    options?: { readonly add?: ReadonlyArray<Dependency> | undefined; readonly opened?: string },
  ) => Effect.Effect<void, Failure>
  /** The path of a package's executable, after installing the package when needed. */
  readonly which: (name: string, executable?: string) => Effect.Effect<string | undefined>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Npm") {}

/** A specifier as the name of a directory. */
export const sanitize = (specifier: string, platform = process.platform) =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: Windows refuses them in names.
  platform === "win32" ? specifier.replace(/[<>:"|?*\u0000-\u001f]/g, "_") : specifier

const packageName = (specifier: string) => {
  try {
    return parseSpecifier(specifier).name ?? specifier
  } catch {
    return specifier
  }
}

export const resolveEntryPoint = (name: string, directory: string): EntryPoint => {
  try {
    return { directory, entrypoint: resolveImport(name, pathToFileURL(join(directory, "package.json")).href) }
  } catch {
    return { directory }
  }
}

const dependencyLists = ["dependencies", "devDependencies", "peerDependencies", "optionalDependencies"]

const dependencyNames = (manifest: unknown) =>
  dependencyLists.flatMap((list) => {
    const entries = Predicate.isObject(manifest) ? manifest[list] : undefined
    return Predicate.isObject(entries) ? Object.keys(entries) : []
  })

/** The root entry of a lock file: what was declared when it was written. */
const lockedRoot = (lock: unknown) =>
  Predicate.isObject(lock) && Predicate.isObject(lock.packages) ? lock.packages[""] : undefined

/** Which of a package's executables is meant when the caller names none. */
export const mainExecutable = (listed: ReadonlyArray<string>, packageName: string, bin: unknown) => {
  const unscoped = packageName.slice(packageName.lastIndexOf("/") + 1)
  const names = Predicate.isObject(bin) ? Object.keys(bin) : []
  const preferred = typeof bin === "string" || names.includes(unscoped) ? unscoped : names[0]
  return listed.find((name) => name === preferred) ?? listed[0]
}

export const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const flock = yield* EffectFlock.Service
  const packages = join((yield* Global.Service).cache, "packages")

  const installDirectory = (specifier: string) => {
    const dir = resolve(packages, sanitize(specifier))
    if (dir !== packages && contains(packages, dir)) return Effect.succeed(dir)
    const cause = new Error("The package does not name a directory of its own")
    return Effect.fail(new InstallFailedError({ add: [specifier], dir, cause }))
  }

  const readJson = (path: string) => Effect.orElseSucceed(fs.readJson(path), () => undefined)

  const reify = Effect.fn("Npm.reify")(function* (dir: string, add: ReadonlyArray<string>, opened = dir) {
    yield* Effect.annotateCurrentSpan({ dir, add })
    const log = Effect.runForkWith(yield* Effect.context<never>())
    const skipped = (path: string) => void log(FSUtil.warnForeign(path))
    return yield* Effect.tryPromise({
      try: () => NpmTree.reify(dir, add, { opened, skipped }),
      catch: (cause) => new InstallFailedError({ add, dir, cause }),
    })
  })

  /**
   * An install can't be stopped halfway, so it goes on, and holds its lock, when the caller no longer waits for it.
   */
  const exclusively = <A>(dir: string, body: Effect.Effect<A, InstallFailedError>) =>
    body.pipe(flock.withLock(`npm-install:${dir}`), Effect.forkDetach, Effect.flatMap(Fiber.join))

  const add: Interface["add"] = Effect.fn("Npm.add")(function* (specifier) {
    const dir = yield* installDirectory(specifier)
    const name = packageName(specifier)
    const directory = join(dir, "node_modules", name)
    const isInstalled = Effect.suspend(() =>
      NpmTree.isInterrupted(dir) ? Effect.succeed(false) : fs.existsSafe(directory),
    )
    if (yield* isInstalled) return resolveEntryPoint(name, directory)

    const install = Effect.gen(function* () {
      // Another process may have installed it while this one waited.
      if (yield* isInstalled) return resolveEntryPoint(name, directory)
      const [first] = yield* reify(dir, [specifier])
      const installed = first ?? { name, path: directory }
      const result = resolveEntryPoint(installed.name, installed.path)
      if (first === undefined && result.entrypoint === undefined) {
        return yield* new InstallFailedError({ add: [specifier], dir })
      }
      return result
    })
    return yield* exclusively(dir, install)
  })

  const hasModules = Effect.fn("Npm.checkNodeModules")(function* (dir: string) {
    return !NpmTree.isInterrupted(dir) && (yield* fs.existsSafe(join(dir, "node_modules")))
  })

  const isDirty = Effect.fn("Npm.checkDirty")(function* (dir: string, requested: ReadonlyArray<Dependency>) {
    const declared = dependencyNames(yield* readJson(join(dir, "package.json")))
    const locked = new Set(dependencyNames(lockedRoot(yield* readJson(join(dir, "package-lock.json")))))
    return [...declared, ...requested.map(({ name }) => name)].some((name) => !locked.has(name))
  })

  const install: Interface["install"] = Effect.fn("Npm.install")(function* (dir, options = {}) {
    const requested = options.add ?? []
    const isWritable = yield* Effect.isSuccess(fs.access(dir, { writable: true }))
    if (!isWritable) return
    const isNeeded = Effect.gen(function* () {
      return !(yield* hasModules(dir)) || (yield* isDirty(dir, requested))
    })
    if (!(yield* isNeeded)) return
    const add = requested.map(({ name, version }) => (version ? `${name}@${version}` : name))
    yield* exclusively(dir, Effect.when(reify(dir, add, options.opened), isNeeded))
  })

  const findExecutable = Effect.fnUntraced(function* (dir: string, name: string, executable: string | undefined) {
    const modules = join(dir, "node_modules")
    if (NpmTree.isInterrupted(dir)) return undefined
    const listed = yield* Effect.orElseSucceed(fs.readDirectory(join(modules, ".bin")), (): Array<string> => [])
    const pick = Effect.gen(function* () {
      if (executable !== undefined) return listed.find((entry) => entry === executable)
      if (listed.length < 2) return listed[0]
      const manifest = yield* readJson(join(modules, name, "package.json"))
      return mainExecutable(listed, name, Predicate.isObject(manifest) ? manifest.bin : undefined)
    })
    const found = yield* pick
    return found && join(modules, ".bin", found)
  })

  const which: Interface["which"] = Effect.fn("Npm.which")(
    function* (name, executable) {
      const dir = yield* installDirectory(name)
      const found = yield* findExecutable(dir, name, executable)
      if (found) return found
      yield* Effect.ignore(fs.remove(join(dir, "package-lock.json")))
      yield* add(name)
      return yield* findExecutable(dir, name, executable)
    },
    Effect.orElseSucceed(() => undefined),
  )

  return Service.of({ add, install, which })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [FSUtil.node, Global.node, EffectFlock.node] })

const runtime = makeRuntime(Service, LayerNode.compile(node))

/** The same operations for code that runs outside the services. */
export const add = (specifier: string) => runtime.runPromise((npm) => npm.add(specifier))
export const install = (...args: Parameters<Interface["install"]>) => runtime.runPromise((npm) => npm.install(...args))
export const which = (...args: Parameters<Interface["which"]>) => runtime.runPromise((npm) => npm.which(...args))
