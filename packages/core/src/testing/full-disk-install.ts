// A program for a small disk: adds a package to a directory while the disk is full, and again when it no longer is.
import { mkdtempSync, readFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import * as Npm from "../npm.ts"
import * as NpmRegistry from "./npm-registry.ts"
import { fillDisk } from "./small-disk.ts"

const content = "x".repeat(30_000)
const names = ["first", "second"]
const registry = await NpmRegistry.start(names.map((name) => ({ name, version: "1.0.0", files: { content } })))
const directory = mkdtempSync(join(tmpdir(), "project-"))
const add = (name: string) => Npm.install(directory, { add: [{ name }] }).then(String, String)

await add("first")
const free = fillDisk()
const full = await add("second")
free()
await add("second")
const isWhole = (name: string) => readFileSync(join(directory, "node_modules", name, "content"), "utf8") === content
console.log(JSON.stringify([full, ...names.map(isWhole)]))
await registry.close()
