// Subscribes directories at the operating system. The native library is loaded when the first location needs it.
import { existsSync, watch as watchDirectory } from "node:fs"
import { join } from "node:path"
import type { BackendType, Event, Options } from "@parcel/watcher"
import { Effect } from "effect"

export interface Library {
  readonly subscribe: (
    directory: string,
    listener: (error: Error | null, events: Array<Event>) => unknown,
    options: Options,
  ) => Promise<{ readonly unsubscribe: () => Promise<void> }>
}

let library: Promise<Library | undefined> | undefined

/** Nothing when there is none for this machine. */
export const load = () => {
  library ??= import("@parcel/watcher").then(
    ({ default: loaded }) => loaded,
    () => undefined,
  )
  return library
}

const backends: Partial<Record<NodeJS.Platform, BackendType>> = {
  win32: "windows",
  darwin: "fs-events",
  linux: "inotify",
}

export const backend = (platform = process.platform) => backends[platform]

/** Ends once the directory has an entry of that name. It watches nothing below, so any directory will do. */
export const appearance = (directory: string, name: string) =>
  Effect.callback<void, Error>((resume) => {
    const look = () => existsSync(join(directory, name)) && resume(Effect.void)
    const watcher = watchDirectory(directory, { persistent: false }, look)
    watcher.on("error", (error) => resume(Effect.fail(error)))
    look()
    return Effect.sync(() => watcher.close())
  })

interface Listener {
  readonly started: () => void
  readonly changed: (events: ReadonlyArray<Event>) => void
}

/** Watches a directory for as long as it runs. Fails when the subscription does, or takes longer than ten seconds. */
export const watch = ({ subscribe }: Library, directory: string, listener: Listener, options: Options) =>
  Effect.gen(function* () {
    let isWatching = false
    const pending = subscribe(directory, (_, events) => listener.changed(events ?? []), options)
    const unsubscribe = () => pending.then((subscription) => subscription.unsubscribe()).catch(() => {})
    yield* Effect.addFinalizer(() =>
      isWatching
        ? Effect.promise(unsubscribe)
        : // It may still arrive, and nobody waits for that.
          Effect.sync(() => void unsubscribe()),
    )
    yield* Effect.timeout(
      Effect.tryPromise(() => pending),
      "10 seconds",
    )
    isWatching = true
    listener.started()
    return yield* Effect.never
  }).pipe(Effect.scoped)
