// The permission rules that the files say for a project now. The project's own file comes first. Where it says nothing, or
// no mode, the server knows more: it merges the settings of the user and of the folders above.
import { mergeDeep } from "@zodezidez/core/util/merge"
import type { ResolvedWorkspace } from "../../../bridge/records/workspace.ts"
import {
  ConfigOutsideProjectError,
  canonicalConfigFiles,
  readConfigFiles,
  readZodezIdezConfig,
} from "../../config-files/config-file.ts"
import type { FileSteps } from "../../config-files/file-steps.ts"
import { requestJson, type ServerAddress } from "../../server/request.ts"
import { fieldsOf, type Loose, oneOf, recordOf, textOf } from "../model/loose.ts"
import { allowsMore, tightened } from "./allows-more.ts"
import { approvalModeFromPermission } from "./presets.ts"
import { type CountingRules, permissionOfUser, permissionOnServer } from "./session-rules.ts"

/** A project with the way to its files: those of an SSH project are never looked for on this machine. */
export interface ProjectFolder extends ResolvedWorkspace {
  readonly files: FileSteps
}

/** What the project's own file says. An entry that was emptied says nothing. */
export async function permissionInFile({ directory, files }: ProjectFolder): Promise<Loose | undefined> {
  try {
    const { config } = await readZodezIdezConfig(files, { scope: "project", directory }, ["permission"])
    const forAll = oneOf(config.permission, ["allow", "ask", "deny"])
    const rules = forAll ? { "*": forAll } : recordOf(config.permission)
    return rules && Object.keys(rules).length > 0 ? rules : undefined
  } catch (error) {
    // The host leaves such a file alone, but the server has read it and can tell.
    if (error instanceof ConfigOutsideProjectError) return undefined
    throw error
  }
}

/**
 * Whether a folder that is none of the project's has rules in it. Outside a repository the server reads the files of all
 * folders above, and everywhere those of the home folder's `.zodezidez`.
 */
async function areRulesAbove(server: ServerAddress, { directory, files }: ProjectFolder) {
  const { dirname, join } = files.path
  const [place, project] = await Promise.all([
    requestJson(server, "/path", { query: { directory } }).then(fieldsOf),
    files.realPath(directory),
  ])
  const above: string[] = []
  for (let at = project; place.worktree === "/" && dirname(at) !== at; at = dirname(at)) above.push(dirname(at))
  const home = [textOf(place.home) ?? project].filter((folder) => folder !== project)
  const folders = [...above, ...[...above, ...home].map((folder) => join(folder, ".zodezidez"))]
  const paths = folders.flatMap((folder) => canonicalConfigFiles.map((name) => join(folder, name)))
  const found = await readConfigFiles(files, paths)
  return found.some(({ config }) => config.permission !== undefined)
}

/** A folder above the project can make its rules stricter, and never looser than the user's own for all projects. */
export async function rulesOfFiles(server: ServerAddress, project: ProjectFolder): Promise<CountingRules> {
  const own = await permissionInFile(project)
  if (own && approvalModeFromPermission(own) !== "custom")
    return { permission: own, source: "project", areServers: false }

  const [merged, user] = await Promise.all([
    permissionOnServer(server, "/config", { directory: project.directory }),
    permissionOfUser(server),
  ])
  const chosen = own ? mergeDeep(user ?? {}, own) : user
  // Files that can't be read may say anything.
  const isLeak = allowsMore(merged, chosen) && (await areRulesAbove(server, project).catch(() => true))
  const permission = isLeak ? tightened(chosen, merged) : (own ?? merged)
  const areUsers = JSON.stringify(merged) === JSON.stringify(user)
  return { permission, source: own ? "project" : areUsers ? "user" : "above", areServers: !isLeak }
}
