// Saves the documents of a prompt into the project, where the agent reads them, and keeps them out of Git.
import { appendFile, mkdir, readFile } from "node:fs/promises"
import { dirname, join } from "node:path"
import { ancestors } from "@zodezidez/core/util/path"
import { reallyContains } from "@zodezidez/core/util/real-path"
import type { DocumentStageResult } from "../../bridge/records/files.ts"
import type { InputFile } from "./contract.ts"
import { createExclusively, entryOf, succeeds } from "./disk.ts"
import { answerPath, projectRoot } from "./locate.ts"
import { DOCUMENT_DIRECTORY, isAcceptedDocument, storedDocumentName, storeEach } from "./rules.ts"

/** Looks before it makes anything: a cloned project may bring a link that leads out of it. */
async function documentDirectory(root: string) {
  const folder = join(root, DOCUMENT_DIRECTORY)
  if (!(await reallyContains(root, folder).catch(() => false))) return undefined
  await succeeds(mkdir(folder, { recursive: true }))
  return (await entryOf(folder))?.isDirectory() ? folder : undefined
}

async function gitRootFor(root: string) {
  for (const folder of ancestors(root)) {
    const mark = await entryOf(join(folder, ".git"))
    if (mark?.isDirectory() || mark?.isFile()) return folder
  }
  return undefined
}

const withoutSlashes = (rule: string) => rule.replace(/^\/+|\/+$/g, "")

const gitignoreRuleMatches = (line: string, rule: string) =>
  !/^\s*[#!]/.test(line) && withoutSlashes(line.trim()) === withoutSlashes(rule)

/** What must be appended for the text to hold the rule, in the text's own line ending. */
export function gitignoreAddition(text: string, rule: string) {
  if (text.split("\n").some((line) => gitignoreRuleMatches(line, rule))) return ""
  const end = text.includes("\r\n") ? "\r\n" : "\n"
  return `${text === "" || text.endsWith("\n") ? "" : end}${rule}${end}`
}

async function ignoreDocumentDirectory(root: string) {
  const gitRoot = await gitRootFor(root)
  if (!gitRoot) return
  // Unescaped, the name of a folder such as "[id]" would be a pattern that does not match the folder itself.
  const rule = `/${answerPath(gitRoot, join(root, dirname(DOCUMENT_DIRECTORY))).replace(/[\\*?[]/g, "\\$&")}/`
  const file = join(gitRoot, ".gitignore")
  const entry = await entryOf(file)
  if (!entry) await createExclusively(file, `${rule}\n`)
  else if (entry.isFile()) {
    const addition = gitignoreAddition(await readFile(file, "utf8"), rule)
    if (addition) await appendFile(file, addition)
  }
}

export async function stageProjectDocuments(
  directory: string,
  files: readonly InputFile[],
): Promise<DocumentStageResult> {
  const root = await projectRoot(directory)
  const folder = root && files.some(isAcceptedDocument) ? await documentDirectory(root) : undefined
  if (!root || !folder) return { imported: [], skipped: files.map(({ name }) => name) }
  // The documents serve the prompt with or without the rule.
  await succeeds(ignoreDocumentDirectory(root))

  return storeEach(files, async (file) => {
    const stored = storedDocumentName(file.name)
    const isStored = isAcceptedDocument(file) && (await createExclusively(join(folder, stored), file.bytes))
    return isStored ? { name: file.name, path: `${DOCUMENT_DIRECTORY}/${stored}` } : undefined
  })
}
