// Chooses the file of a release that fits this machine. Each project has names of its own for systems and processors.
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

export interface System {
  readonly platform: string
  readonly arch: string
}

export interface Asset {
  readonly name: string
  readonly url: string
  /** The algorithm, a colon and the hash in hexadecimal. */
  readonly digest?: string | undefined
}

const nullable = optional(Schema.NullOr(Schema.String))

export const Release = Schema.Struct({
  tag_name: nullable,
  name: nullable,
  assets: optional(Schema.Array(Schema.Struct({ name: nullable, browser_download_url: nullable, digest: nullable }))),
})
export type Release = typeof Release.Type

/**
 * Entries without a name or an address, whether missing, null or empty, are dropped here, so later
 * code can rely on both. A release without a list counts as an empty one.
 */
const assetsOf = ({ assets = [] }: Release): ReadonlyArray<Asset> =>
  assets.flatMap(({ name, browser_download_url: url, digest }) =>
    name && url ? { name, url, digest: digest ?? undefined } : [],
  )

/**
 * An undefined name means that there is no build for the system. It matches nothing, because
 * `assetsOf` lets through only entries that have a name.
 */
export const named = (release: Release, name: string | undefined) =>
  assetsOf(release).find((asset) => asset.name === name)

/**
 * Windows gets a ZIP whatever `type` says; the argument matters for the other systems only.
 */
const archive = ({ platform }: System, type = "tar.gz") => (platform === "win32" ? "zip" : type)

/**
 * Turns a computed name into undefined unless such a build is listed. On linux with riscv64, `zls`
 * computes "zls-riscv64-linux.tar.xz", which isn't in its list.
 */
const amongst = (known: ReadonlyArray<string>, name: string) => (known.includes(name) ? name : undefined)

/**
 * Names without an entry pass unchanged, so "linux" needs none. `Object.hasOwn` keeps inherited
 * keys such as "constructor" from being taken for entries.
 */
const translate = (names: Readonly<Record<string, string>>, name: string) =>
  Object.hasOwn(names, name) ? names[name]! : name

const zlsBuilds = [
  "zls-x86_64-linux.tar.xz",
  "zls-x86_64-macos.tar.xz",
  "zls-x86_64-windows.zip",
  "zls-aarch64-linux.tar.xz",
  "zls-aarch64-macos.tar.xz",
  "zls-aarch64-windows.zip",
  "zls-x86-linux.tar.xz",
  "zls-x86-windows.zip",
]

export const zls = (system: System) => {
  const processor = translate({ arm64: "aarch64", x64: "x86_64", ia32: "x86" }, system.arch)
  const platform = translate({ darwin: "macos", win32: "windows" }, system.platform)
  // For darwin and arm64 the parts are "aarch64", "macos" and "tar.xz", which gives
  // "zls-aarch64-macos.tar.xz".
  return amongst(zlsBuilds, `zls-${processor}-${platform}.${archive(system, "tar.xz")}`)
}

export const clangd = (release: Release, { platform }: System) => {
  const word = { darwin: "mac", linux: "linux", win32: "windows" }[platform]
  const { tag_name: tag } = release
  // Without a word for the platform or a tag there is nothing to compare the names with, so no
  // file is chosen.
  if (!word || !tag) return undefined
  const fitting = assetsOf(release).filter(({ name }) => name.includes(word) && name.includes(tag))
  const ofType = (type: string) => fitting.find(({ name }) => name.endsWith(type))
  // The type decides before the order in the release does: a tar archive is taken only when no
  // fitting ZIP exists.
  return ofType(".zip") ?? ofType(".tar.xz")
}

const kotlinBuilds = ["mac-x64", "mac-aarch64", "linux-x64", "linux-aarch64", "win-x64", "win-aarch64"]

export const kotlin = ({ platform, arch }: System, version: string) => {
  const system = translate({ darwin: "mac", win32: "win" }, platform)
  const build = amongst(kotlinBuilds, `${system}-${translate({ arm64: "aarch64" }, arch)}`)
  return build && `kotlin-lsp-${version}-${build}.zip`
}

const luaBuilds = [
  "darwin-arm64.tar.gz",
  "darwin-x64.tar.gz",
  "linux-x64.tar.gz",
  "linux-arm64.tar.gz",
  "win32-x64.zip",
  "win32-ia32.zip",
]

export const lua = (system: System, tag: string) => {
  // The list holds the names without the tag, so it stays valid from release to release; the tag
  // is put in front only after the check.
  const build = amongst(luaBuilds, `${system.platform}-${system.arch}.${archive(system)}`)
  return build && `lua-language-server-${tag}-${build}`
}

export const TerraformRelease = Schema.Struct({
  builds: Schema.Array(Schema.Struct({ arch: nullable, os: nullable, url: nullable })),
})

export const terraform = ({ builds }: typeof TerraformRelease.Type, { platform, arch }: System): Asset | undefined => {
  // Every processor but arm64 asks for the amd64 build.
  const processor = arch === "arm64" ? "arm64" : "amd64"
  const system = translate({ win32: "windows" }, platform)
  // The address is part of the condition, so an entry with an empty or null one is skipped and a
  // later entry for the same system can still be found.
  const url = builds.find((build) => build.arch === processor && build.os === system && build.url)?.url
  // The name is fixed because unpacking goes by its ending, and the address need not end in
  // ".zip".
  return url ? { name: "terraform-ls.zip", url } : undefined
}

/**
 * Unlike `translate`, this has an answer for every processor: riscv64 gets "x86_64" too. Hence
 * `texlab` and `tinymist` always return a name, and the release decides whether such a file
 * exists.
 */
const processor = ({ arch }: System) => (arch === "arm64" ? "aarch64" : "x86_64")

export const texlab = (system: System) => {
  // A platform outside the map gets the linux name.
  const platform = { darwin: "macos", win32: "windows" }[system.platform] ?? "linux"
  return `texlab-${processor(system)}-${platform}.${archive(system)}`
}

export const tinymist = (system: System) => {
  const platform = { darwin: "apple-darwin", win32: "pc-windows-msvc" }[system.platform] ?? "unknown-linux-gnu"
  return `tinymist-${processor(system)}-${platform}.${archive(system)}`
}
