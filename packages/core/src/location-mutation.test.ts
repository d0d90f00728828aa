/*
 * Checks where the service places a path, and how it refuses one, against real files and links in
 * two temporary folders. These are set up once, as the module loads, and the cases only look at
 * them. The service is compiled anew for a case, over a location whose directory is itself a link,
 * so that the path as written and the path with its links resolved have different roots.
 */
import { mkdirSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import { describe, expect, it } from "vitest"
import * as LayerNode from "./effect/layer-node.ts"
import * as LocationMutation from "./location-mutation.ts"
import { temporaryFolder } from "./testing/git-repository.ts"
import { locationAt } from "./testing/location.ts"

const outside = temporaryFolder({ "file.txt": "", "deep/file.txt": "" })
const home = temporaryFolder({ "src/a.ts": "" })
const location = join(home, "by-link")
mkdirSync(join(home, "src/dir"))
symlinkSync(join(home, "src"), location)
// A relative target counts from the folder that holds the link: `dangling-in` names
// `src/dir/new.txt`, and `loop` names itself.
for (const [name, target] of [
  ["out", outside],
  ["file-out", join(outside, "file.txt")],
  ["dangling-out", join(outside, "deep", "new.txt")],
  ["dangling-in", "dir/new.txt"],
  ["loop", "loop"],
] as const) {
  symlinkSync(target, join(home, "src", name))
}
symlinkSync(join(outside, "deep", "new.txt"), join(outside, "dangling"))

const resolve = (path: string) =>
  LocationMutation.Service.use((mutation) => mutation.resolve({ path })).pipe(
    Effect.provide(LayerNode.compile(LocationMutation.node, [locationAt(location)])),
  )

describe("a path inside the location", () => {
  it.each([
    [".", "."],
    ["a.ts", "a.ts"],
    ["dir/none/new.ts", "dir/none/new.ts"],
    ["dir/../a.ts", "a.ts"],
    ["dangling-in", "dir/new.txt"],
    [join(location, "a.ts"), "a.ts"],
  ])("%s", async (path, resource) => {
    // The location is entered through `by-link`, yet the canonical path lies under `src`, because
    // the service measures from the real path of its directory.
    expect(await Effect.runPromise(resolve(path))).toEqual({ canonical: join(home, "src", resource), resource })
  })
})

describe("a path outside needs the permission for its directory", () => {
  it.each([
    ["file.txt", "file.txt", "."],
    ["deep", "deep", "deep"],
    ["none/new.txt", "none/new.txt", "."],
    // Writing it would create the file that the link names.
    ["dangling", "deep/new.txt", "deep"],
  ])("%s", async (path, target, folder) => {
    // `file.txt` is no directory, so its parent is asked for; `none` does not exist, so the search
    // climbs to `outside`; `deep` stands for itself.
    const resolution = await Effect.runPromise(resolve(join(outside, path)))
    const [canonical, directory] = [join(outside, target), join(outside, folder)]
    const everything = `${directory}/*`
    expect(resolution).toEqual({
      canonical,
      resource: canonical,
      externalDirectory: { action: "external_directory", directory, resource: everything, save: everything },
    })
    expect(LocationMutation.externalDirectoryPermission(resolution.externalDirectory!)).toEqual({
      action: "external_directory",
      resources: [everything],
      save: [everything],
    })
  })
})

describe("a path is refused", () => {
  it.each([
    ["../src/a.ts", "relative_escape", "../src/a.ts"],
    ["out/file.txt", "location_escape", "out/file.txt"],
    ["out/none/new.txt", "location_escape", "out/none/new.txt"],
    ["file-out", "location_escape", "file-out"],
    ["dangling-out", "location_escape", "dangling-out"],
    ["a.ts/x", "non_directory_ancestor", join(location, "a.ts/x")],
    ["a.ts/x/y", "non_directory_ancestor", join(location, "a.ts/x/y")],
  ])("%s", async (input, reason, path) => {
    // `../src/a.ts` names a real file of the location but leaves `by-link` as written, which is
    // judged before links are followed. Escapes report the path as given, a missing directory the
    // absolute one.
    const error = await Effect.runPromise(Effect.flip(resolve(input)))
    expect(error).toMatchObject({ _tag: "LocationMutation.PathError", path, reason })
  })

  it("with the file system's error when links lead in a circle", async () => {
    expect((await Effect.runPromise(Effect.flip(resolve("loop"))))._tag).toBe("FileSystemError")
  })
})
