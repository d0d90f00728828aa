// The one SQLite file in which the server keeps its projects, sessions, event log and credentials. Whoever gets the
// service finds the schema up to date.
import { posix, win32 } from "node:path"
import { type EffectSQLiteDatabase, makeWithDefaults } from "@zodezidez/sqlite-query/database"
import { Cause, Context, Effect, Layer } from "effect"
import { DatabaseFileError } from "./database/file-error.ts"
import * as DatabaseMigration from "./database/migration.ts"
import * as Sqlite from "./database/sqlite.ts"
import { makeGlobalNode } from "./effect/app-node.ts"
import { Flag } from "./flag/flag.ts"
import * as Global from "./global.ts"
import { InstallationChannel } from "./installation/version.ts"

export class Service extends Context.Service<Service, { readonly db: EffectSQLiteDatabase }>()(
  "@zodezidez/v2/storage/Database",
) {}

interface Choice {
  /** The data directory. */
  readonly data: string
  readonly channel: string
  /** What ZODEZIDEZ_DB and ZODEZIDEZ_DISABLE_CHANNEL_DB say. */
  readonly file?: string | undefined
  readonly disableChannels?: string | undefined
}

/** Released channels share one file; every other channel has its own, unless that is switched off. */
export const choose = ({ data, channel, file, disableChannels }: Choice, platform = process.platform) => {
  const { isAbsolute, join } = platform === "win32" ? win32 : posix
  if (file) return file === ":memory:" || isAbsolute(file) ? file : join(data, file)
  const released = ["latest", "beta", "prod"].includes(channel)
  if (released || disableChannels === "1" || disableChannels === "true") return join(data, "zodezidez.db")
  return join(data, `zodezidez-${channel.replace(/[^A-Za-z0-9._-]/g, "-")}.db`)
}

export const path = () =>
  choose({
    data: Global.Path.data,
    channel: InstallationChannel,
    file: Flag.ZODEZIDEZ_DB,
    disableChannels: process.env.ZODEZIDEZ_DISABLE_CHANNEL_DB,
  })

/** How long a statement waits while another process holds the file, in milliseconds. */
const PATIENCE = 5000

const settings = [
  // The file is synced at checkpoints rather than at every commit.
  "PRAGMA synchronous = NORMAL",
  // In KiB.
  "PRAGMA cache_size = -64000",
  "PRAGMA wal_checkpoint(PASSIVE)",
]

const make = Effect.gen(function* () {
  const db = yield* makeWithDefaults()
  // Even the journal's switch writes to the file, so a foreign one is refused before it.
  yield* DatabaseMigration.inspect(db)
  yield* Sqlite.useWriteAheadLog(db.$client.connection, PATIENCE)
  for (const setting of settings) yield* db.run(setting)
  yield* DatabaseMigration.apply(db)
  return { db }
}).pipe(Effect.orDie)

export const layerFromPath = (filename: string) =>
  Layer.effect(Service, make).pipe(
    Layer.provide(Sqlite.layer({ filename, timeout: PATIENCE, disableWAL: true })),
    Layer.catchCause((cause) =>
      Layer.effect(
        Service,
        Cause.hasInterruptsOnly(cause)
          ? Effect.failCause(cause)
          : Effect.die(new DatabaseFileError(filename, Cause.squash(cause))),
      ),
    ),
  )

export const layer = layerFromPath(path())
export const node = makeGlobalNode({ service: Service, layer, deps: [] })
