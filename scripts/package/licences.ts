// The text of `LICENSES.txt`: the licences and notices of Node and of every package that the app's folder holds.
import { globSync, readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { root } from "../build/paths.ts"
import { manifestOf } from "./packages.ts"

const NOTICE_FILE = /^(un)?licen[cs]e|^copying|^notice|^third.?party/i

const section = (title: string, text: string) => `${"=".repeat(80)}\n${title}\n\n${text.trim()}\n`

const noticesIn = (folder: string) =>
  readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile() && NOTICE_FILE.test(entry.name) && !/\.[cm]?[jt]s$/.test(entry.name))
    .map(({ name }) => readFileSync(join(folder, name), "utf8").trim())

/** Some packages have their licence only as a chapter of the README. */
function readmeChapter(folder: string) {
  const [readme] = globSync("[Rr][Ee][Aa][Dd][Mm][Ee]*", { cwd: folder })
  const text = readme ? readFileSync(join(folder, readme), "utf8") : ""
  return /^#+ *licen[cs].*\n[\s\S]*/im.exec(text)?.[0]
}

function packageSection(folder: string) {
  const { name, version, license } = manifestOf(folder)
  const declared = typeof license === "object" ? license.type : license
  const text = noticesIn(folder).join("\n\n") || readmeChapter(folder) || "The package comes without a licence text."
  return section(`${name} ${version}${declared ? ` (${declared})` : ""}`, text)
}

/** The package `node` fetches the binary in a package of its own, which a later `npm install` prunes. */
function nodeSection() {
  const [file] = globSync("node_modules/node/node_modules/node-*-*/LICENSE", { cwd: root })
  const text = file
    ? readFileSync(join(root, file), "utf8")
    : `Its licence and those of its parts: https://github.com/nodejs/node/blob/${process.version}/LICENSE`
  return section(`Node.js ${process.versions.node} (MIT)`, text)
}

export const licenceText = (packageFolders: ReadonlyArray<string>) =>
  [
    "Zodez Idez holds the following software of others, each under its own licence.\n",
    nodeSection(),
    // One version of a package may be installed in several places.
    ...new Set([...new Set(packageFolders)].map(packageSection).sort()),
  ].join("\n")
