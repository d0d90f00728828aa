// The two commands that every project has. Both engines offer them.
import { readFileSync } from "node:fs"
import { join } from "node:path"

const read = (name: string) => readFileSync(join(import.meta.dirname, `${name}.txt`), "utf8")
const initializeTemplate = read("initialize")

export const initialize = (project: string) => ({
  description: "guided AGENTS.md setup",
  template: initializeTemplate.replace(/\$\{path\}/, () => project),
})

export const review = {
  description: "review changes [commit|branch|pr], defaults to uncommitted",
  template: read("review"),
  subtask: true,
}
