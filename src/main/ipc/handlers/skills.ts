// The channels that write skills. The files are always this machine's: an SSH host gets a copy of the global ones when
// they are activated.
import type { ScopeRequest } from "../../../bridge/records/agent-settings.ts"
import type { SkillOperationResult } from "../../../bridge/records/skills.ts"
import { createSkill, installCuratedSkill } from "../../skills/add.ts"
import { listCustomSkills, readCustomSkill, removeCuratedSkill, saveCustomSkill } from "../../skills/global.ts"
import { unavailable } from "../../util/unavailable.ts"
import type { Handlers, RequestContext } from "../handler.ts"
import * as Requests from "../requests/skills.ts"
import type { Servers } from "../servers.ts"
import type { Workspaces } from "../workspaces.ts"

interface Needs {
  /**
   * Of the servers only the activation is needed, because the skill functions write the files
   * themselves.
   */
  readonly servers: Pick<Servers, "activateSkill">
  readonly workspaces: Workspaces
}

export function skillHandlers({ servers, workspaces }: Needs) {
  // The shared path of creating and installing: resolve the project, refuse what SSH cannot have,
  // write, then activate. The type parameter ties the parsed request to the write function, so a
  // mismatched pair does not compile.
  async function add<Request extends ScopeRequest>(
    context: RequestContext,
    request: Request,
    write: (directory: string, request: Request) => Promise<SkillOperationResult>,
  ) {
    const { workspace, directory } = await workspaces.resolve(request.workspace)
    // Checked before the write, so a refused request leaves no file behind. The refusal is an
    // ordinary result, not an error, and the page can show its message.
    if (workspace.kind === "ssh" && request.scope === "project") {
      return unavailable("Навыки проекта недоступны для SSH-проектов")
    }
    // The write is awaited while the arguments are built, so activation begins only when it has
    // finished, and it receives the write's result.
    return servers.activateSkill(context, workspace, request.scope, await write(directory, request))
  }

  return {
    "skills:create": (context, value) => add(context, Requests.skillCreateRequest(value), createSkill),
    "skills:install-curated": (context, value) =>
      add(context, Requests.workspaceCuratedSkillInstallRequest(value), installCuratedSkill),

    async "skills:remove-curated"(context, value) {
      const request = Requests.workspaceCuratedSkillRemoveRequest(value)
      // The directory is not needed, as the change is global; the workspace only tells where to
      // activate it. Resolving comes first, so a project that cannot be resolved fails the request
      // before anything is removed.
      const { workspace } = await workspaces.resolve(request.workspace)
      return servers.activateSkill(context, workspace, "global", await removeCuratedSkill(request))
    },

    "skills:custom-list": () => listCustomSkills(),
    "skills:custom-read": (_, value) => readCustomSkill(Requests.skillNameRequest(value)),
    async "skills:custom-save"(context, value) {
      const request = Requests.customSkillSaveRequest(value)
      const { workspace } = await workspaces.resolve(request.workspace)
      // Custom skills are global too, so the scope is fixed here. The file is saved before the
      // activation starts.
      return servers.activateSkill(context, workspace, "global", await saveCustomSkill(request))
    },
  } satisfies Handlers
}
