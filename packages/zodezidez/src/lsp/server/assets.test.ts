/*
 * Checks the archive names worked out for several pairs of platform and processor, and the choice
 * of a clangd file from a release. Each row of the table feeds one parametrised test, which asks
 * all five name builders about the same system. The second test builds a small release by hand and
 * varies the platform only.
 */
import { expect, it } from "vitest"
import * as Assets from "./assets.ts"

it.each([
  [
    "linux",
    "x64",
    "zls-x86_64-linux.tar.xz",
    "1-linux-x64.tar.gz",
    "linux-x64",
    "x86_64-linux.tar.gz",
    "x86_64-unknown-linux-gnu.tar.gz",
  ],
  [
    "darwin",
    "arm64",
    "zls-aarch64-macos.tar.xz",
    "1-darwin-arm64.tar.gz",
    "mac-aarch64",
    "aarch64-macos.tar.gz",
    "aarch64-apple-darwin.tar.gz",
  ],
  [
    "win32",
    "ia32",
    "zls-x86-windows.zip",
    "1-win32-ia32.zip",
    undefined,
    "x86_64-windows.zip",
    "x86_64-pc-windows-msvc.zip",
  ],
  ["linux", "riscv64", undefined, undefined, undefined, "x86_64-linux.tar.gz", "x86_64-unknown-linux-gnu.tar.gz"],
])("names the archives for %s on %s", (platform, arch, zls, lua, kotlin, texlab, tinymist) => {
  const system = { platform, arch }
  expect(Assets.zls(system)).toBe(zls)
  // An undefined cell passes through `&&`, so a row without a build expects undefined and not a
  // name made around the word "undefined".
  expect(Assets.lua(system, "1")).toBe(lua && `lua-language-server-${lua}`)
  expect(Assets.kotlin(system, "2")).toBe(kotlin && `kotlin-lsp-2-${kotlin}.zip`)
  expect(Assets.texlab(system)).toBe(`texlab-${texlab}`)
  expect(Assets.tinymist(system)).toBe(`tinymist-${tinymist}`)
})

it("has no clangd for other systems, and prefers the ZIP archive", () => {
  // The tar archive stands before the ZIP with the same tag, so taking the first match would fail.
  // The last name lacks the tag "1" and must be passed over.
  const assets = ["clangd-linux-1.tar.xz", "clangd-linux-1.zip", "clangd-mac-1.zip", "clangd-linux-2.zip"]
  const release = { tag_name: "1", assets: assets.map((name) => ({ name, browser_download_url: name })) }
  const choose = (platform: string) => Assets.clangd(release, { platform, arch: "x64" })?.name
  expect([choose("linux"), choose("darwin"), choose("freebsd")]).toEqual([
    "clangd-linux-1.zip",
    "clangd-mac-1.zip",
    undefined,
  ])
})
