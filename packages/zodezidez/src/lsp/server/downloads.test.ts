/*
 * Runs the finders and spawners of downloaded servers against a release server whose answers each
 * test sets up itself. A test registers archives with `server.release` or `server.answers`,
 * chooses the programs at hand with `usePrograms`, and then looks at the returned path and at what
 * lies in `Path.bin`. `server.requests` records what was asked for, which shows when an
 * installation was shared or skipped. Small shell scripts take the place of the real build tools
 * and of Java.
 */
import { createHash } from "node:crypto"
import { existsSync, mkdirSync, readdirSync, readlinkSync, statSync } from "node:fs"
import { basename, join } from "node:path"
import { Path } from "@zodezidez/core/global"
import { afterAll, beforeEach, expect, it } from "vitest"
import { folder, usePrograms } from "../../testing/folder.ts"
import { site, startReleaseServer, tar, zip } from "../../testing/lsp/machine.ts"
import * as Assets from "./assets.ts"
import * as Downloads from "./downloads.ts"
import { jdtls } from "./java.ts"

const server = await startReleaseServer()
afterAll(server.close)

const inBin = (...path: ReadonlyArray<string>) => join(Path.bin, ...path)
/**
 * The processor comes before the platform here, as in the folder that `Downloads.lua` installs
 * into; the archive names have them the other way round.
 */
const lua = `lua-language-server-${process.arch}-${process.platform}`

beforeEach(() => {
  usePrograms({})
  // Emptied in place, so that `server` goes on recording in the same array.
  server.requests.length = 0
})

it("installs a program once for all that need it at the same time", async () => {
  const name = Assets.texlab(process)
  const archive = tar({ texlab: "#!/bin/sh", README: "" })
  const digest = `sha256:${createHash("sha256").update(archive).digest("hex")}`
  server.release("latex-lsp/texlab", { tag_name: "v1" }, { [name]: archive }, digest)
  // Both calls begin before either has finished, so the second has to share the installation of
  // the first.
  const found = await Promise.all([Downloads.texlab(site()), Downloads.texlab(site())])
  expect(found).toEqual([inBin("texlab"), inBin("texlab")])
  // One request is for the release and one for the archive. Two separate installations would have
  // made four.
  expect(server.requests).toHaveLength(2)
  // The mask removes the bits for the file type and leaves the permissions.
  expect(statSync(inBin("texlab")).mode & 0o777).toBe(0o755)
  // Neither the README of the archive nor any working folder may remain beside the program.
  expect(readdirSync(Path.bin)).toEqual(["texlab"])
  expect(await Downloads.texlab(site())).toBe(inBin("texlab"))
  expect(server.requests).toHaveLength(2)
})

it("installs nothing that is refused, damaged or incomplete, and tries again", async () => {
  const name = Assets.lua(process, "1")!
  const program = { "bin/lua-language-server": "" }
  const install = () => Downloads.lua(site())
  // No Lua release has been registered yet. A refused request gives undefined, not an error.
  expect(await install()).toBeUndefined()
  const release = (files: Record<string, string>, digest?: string) =>
    server.release("LuaLS/lua-language-server", { tag_name: "1" }, { [name]: tar(files) }, digest)
  // A SHA-256 hash has 64 hexadecimal digits, so "00" can't match whatever the archive contains.
  release(program, "sha256:00")
  await expect(install()).rejects.toThrow("does not match its digest")
  // This archive is sound but lacks the expected program, so the result is undefined and the next
  // attempt must start afresh.
  release({ "bin/other": "" })
  expect(await install()).toBeUndefined()
  // What an interrupted attempt has left.
  mkdirSync(inBin(`.${lua}.partial`, lua, "bin"), { recursive: true })
  // An empty folder with the final name mustn't pass for an installed server, nor stand in the way
  // of one.
  mkdirSync(inBin(lua))
  release(program)
  expect(await install()).toBe(inBin(lua, "bin", "lua-language-server"))
  expect(readdirSync(Path.bin).filter((each) => each.startsWith("."))).toEqual([])

  server.requests.length = 0
  expect(await install()).toBe(inBin(lua, "bin", "lua-language-server"))
  expect(server.requests).toEqual([])
})

it("asks nobody when downloads are switched off or a prerequisite is missing", async () => {
  expect(await Downloads.tinymist(site(folder(), { disableLspDownload: true }))).toBeUndefined()
  // `beforeEach` has left no programs at hand, so the search ends at the missing `zig` before any
  // release is asked for.
  expect(await Downloads.zls(site())).toBeUndefined()
  expect(server.requests).toEqual([])
})

it("unpacks the whole archive of a server that consists of many files", async () => {
  const launcher = "kotlin-lsp.sh"
  const name = Assets.kotlin(process, "2.0")!
  // This release has a name but no files. The finder takes "2.0" from "v2.0" and works out the
  // address of the archive, which is why that is answered separately below.
  server.release("Kotlin/kotlin-lsp", { name: "v2.0" }, {})
  server.answers.set(`/kotlin-lsp/2.0/${name}`, zip({ [launcher]: "", "lib/a.jar": "a" }))
  expect(await Downloads.kotlin(site())).toBe(inBin("kotlin-ls", launcher))
  expect(existsSync(inBin("kotlin-ls", "lib", "a.jar"))).toBe(true)
})

it("links clangd, and finds it without the link", async () => {
  const word = { darwin: "mac", win32: "windows" }[process.platform as string] ?? "linux"
  const program = "clangd_19/bin/clangd"
  // The content of the tar archive can't be unpacked, so the test succeeds only if the ZIP is
  // chosen.
  server.release(
    "clangd/clangd",
    { tag_name: "19" },
    {
      [`clangd-${word}-19.tar.xz`]: Buffer.from("unused"),
      [`clangd-${word}-19.zip`]: zip({ [program]: "" }),
    },
  )
  expect(await Downloads.clangd(site())).toBe(inBin(program))
  expect(readlinkSync(inBin("clangd"))).toBe(inBin(program))
})

it("downloads the build of terraform's server for this machine", async () => {
  const platform = process.platform === "win32" ? "windows" : process.platform
  const build = { arch: process.arch === "arm64" ? "arm64" : "amd64", os: platform }
  // The first entry is for another system and has no address; the search has to go on to the
  // second.
  const builds = [
    { ...build, os: "plan9", url: "" },
    { ...build, url: `${server.url}/t.zip` },
  ]
  server.answers.set("/v1/releases/terraform-ls/latest", { builds })
  server.answers.set("/t.zip", zip({ "terraform-ls": "", "LICENSE.txt": "" }))
  expect(await Downloads.terraform(site())).toBe(inBin("terraform-ls"))
})

it("builds a server from source, and keeps it only when it is complete", async () => {
  const launcher = join("release", "language_server.sh")
  server.answers.set("/elixir-lsp/elixir-ls/archive/refs/heads/master.zip", zip({ "elixir-ls-master/mix.exs": "" }))
  // This `mix` succeeds for `deps.get` and fails for `compile`, so the build breaks off after the
  // source has been unpacked.
  usePrograms({ elixir: "", mix: "test $1 != compile" })
  await expect(Downloads.elixir(site())).rejects.toThrow("mix compile")
  expect(existsSync(inBin("elixir-ls-master"))).toBe(false)
  // Every step must see MIX_ENV as "prod". Only the release step creates the launcher, in the
  // folder given as its third argument; the closing `true` lets the other steps succeed.
  usePrograms({
    elixir: "",
    mix: 'test $MIX_ENV = prod || exit 1; test "$1" = elixir_ls.release2 && mkdir $3 && touch $3/language_server.sh; true',
  })
  expect(await Downloads.elixir(site())).toBe(inBin("elixir-ls-master", launcher))
})

it("runs the linter's server with the project's linter only", async () => {
  const script = inBin("vscode-eslint", "server", "out", "eslintServer.js")
  server.answers.set(
    "/microsoft/vscode-eslint/archive/refs/heads/main.zip",
    zip({ "vscode-eslint-main/package.json": "{}" }),
  )
  // Only `npm run` creates the script, so the server is complete after the compile step and not
  // after `npm install`.
  usePrograms({
    npm: 'test "$1" = run && mkdir -p server/out && touch server/out/eslintServer.js; true',
    node: "",
  })
  const spawn = ({ root, context, flags }: ReturnType<typeof site>) => Downloads.eslint(root, context, flags)
  // This project has no eslint of its own, so no server is started.
  expect(await spawn(site())).toBeUndefined()
  const project = folder({ "node_modules/eslint/package.json": "{}", "node_modules/eslint/index.js": "" })
  const handle = await spawn(site(project))
  expect(handle?.process.spawnargs).toEqual(["node", script, "--stdio"])
})

it("gives each run of the Java server a data folder, which goes when the server does", async () => {
  const launcher = "org.eclipse.equinox.launcher_1.jar"
  const file = new URLSearchParams({ file: "/jdtls/snapshots/jdt-language-server-latest.tar.gz" })
  server.answers.set(`/downloads/download.php?${file}`, tar({ [`plugins/${launcher}`]: "", "config_linux/a": "" }))
  const { root, context, flags } = site()
  usePrograms({ java: `echo 'openjdk version "17.0.9"' >&2` })
  expect(await jdtls(root, context, flags)).toBeUndefined()
  // Asked for its version, this `java` reports 21 on standard error; otherwise it becomes `cat`,
  // which runs until its input is closed.
  usePrograms({ java: `test "$1" = -version && echo 'openjdk version "21.0.1"' >&2 || cat` })
  const handle = await jdtls(root, context, flags)
  const [program, ...args] = handle!.process.spawnargs
  expect(basename(program!)).toBe("java")
  expect(args.slice(0, 2)).toEqual(["-jar", inBin("jdtls", "plugins", launcher)])
  const data = args[args.indexOf("-data") + 1]!
  expect(existsSync(data)).toBe(true)
  // The end of the input ends `cat`, which plays the part of a server that exits.
  handle!.process.stdin.end()
  await handle!.process.exited
  // The folder may go slightly later than the process, hence the polling.
  await expect.poll(() => existsSync(data)).toBe(false)
})
