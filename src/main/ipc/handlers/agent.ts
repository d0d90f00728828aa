// The channels about what the agent may do and what it asks: approval modes, questions and permission requests, and
// the agents and skills that a project offers.
import type { ApprovalModes } from "../../chat/approval/approval-mode.ts"
import type { AutoApprovePermission } from "../../chat/approval/auto-approval.ts"
import { listAgents, listSkills } from "../../chat/client/agents.ts"
import {
  listPendingPermissions,
  listPendingQuestions,
  type Pending,
  refuseInvalidRequest,
  rejectQuestion,
  replyToPermission,
  replyToQuestion,
} from "../../chat/client/interactions.ts"
import type { InteractionKind } from "../../chat/model/interactions.ts"
import type { Relay } from "../../chat/relay/relay.ts"
import { DEBUG_INTERACTION_EVENTS } from "../../chat/relay/stream-diagnostics.ts"
import { send } from "../../chat/relay/subscription.ts"
import { diagnosticDirectoryFingerprint, type WriteDiagnostic } from "../../diagnostics/record.ts"
import type { Handlers, RequestContext } from "../handler.ts"
import {
  approvalModeRequest,
  permissionReplyRequest,
  questionAnswerRequest,
  questionRejectionRequest,
} from "../requests/agent.ts"
import type { ServedProject, Servers } from "../servers.ts"
import type { Workspaces } from "../workspaces.ts"

interface Needs {
  readonly workspaces: Workspaces
  readonly servers: Servers
  readonly relay: Pick<Relay, "expectEventStreamClose">
  readonly approvalModes: Pick<ApprovalModes, "get" | "set">
  readonly autoApprovePermission: AutoApprovePermission
  readonly writeDiagnostic: WriteDiagnostic
}

export function agentHandlers(needs: Needs) {
  const { workspaces, servers, relay, approvalModes, autoApprovePermission, writeDiagnostic } = needs
  const { openProject } = servers

  // The mode depends on the project's files as well as on its server, so the file steps are
  // fetched for the workspace on each call.
  const approvalModeOf = async ({ server, workspace, directory }: ServedProject) =>
    approvalModes.get(server, { workspace, directory, files: await servers.fileSteps(workspace) })

  // Shared by the list and the refresh, so that both answer in the same form.
  async function skillsOf(context: RequestContext, value: unknown) {
    const { server, directory } = await openProject(context, value)
    return listSkills(server, directory)
  }

  /** A request that was asked while no stream was open has not been refused by the relay. */
  function showable<Request>(
    { page }: RequestContext,
    project: ServedProject,
    kind: InteractionKind,
    { requests, invalid }: Pending<Request>,
  ) {
    // What the refusal gives is sent to the page separately. The caller gets just the valid
    // requests, so the page is not asked to show one that it could not answer.
    for (const request of invalid) send(page, refuseInvalidRequest(project.server, project, kind, request))
    if (DEBUG_INTERACTION_EVENTS) {
      // The record carries a fingerprint in place of the folder's path. Its count covers the valid
      // requests, not those refused above.
      const directoryFingerprint = diagnosticDirectoryFingerprint(project.directory)
      writeDiagnostic({
        event: "chat-stream",
        code: `debug-event-${kind}`,
        directoryFingerprint,
        count: requests.length,
      })
    }
    return requests
  }

  return {
    "agent:approval-mode": async (context, value) => approvalModeOf(await openProject(context, value)),
    "agent:set-approval-mode": async (context, value) => {
      const request = approvalModeRequest(value)
      // `openProject` is not used here, because the relay must hear of the change before a server
      // is touched. Resolving gives the workspace and its directory without that.
      const { workspace, directory } = await workspaces.resolve(request.workspace)
      // Told before `ensureServer` and the change of mode, so that a stream which closes during
      // either one is already expected.
      relay.expectEventStreamClose(workspace)
      const server = await servers.ensureServer(context, workspace)
      const files = await servers.fileSteps(workspace)
      return approvalModes.set(server, { workspace, directory, files }, request.mode)
    },

    "agent:questions": async (context, value) => {
      // The project is kept whole, because `showable` needs its server and directory to refuse the
      // requests that are not valid.
      const project = await openProject(context, value)
      return showable(context, project, "question", await listPendingQuestions(project.server, project.directory))
    },
    "agent:answer-question": async (context, value) => {
      const { workspace, requestID, answers } = questionAnswerRequest(value)
      // The workspace has come through the validator with the other fields, so a malformed answer
      // is refused before the project is opened.
      const { server, directory } = await openProject(context, workspace)
      return replyToQuestion(server, { directory, requestID }, answers)
    },
    "agent:reject-question": async (context, value) => {
      const { workspace, requestID } = questionRejectionRequest(value)
      const { server, directory } = await openProject(context, workspace)
      return rejectQuestion(server, { directory, requestID })
    },

    "agent:permissions": async (context, value) => {
      const project = await openProject(context, value)
      const { server, directory } = project
      const requests = showable(context, project, "permission", await listPendingPermissions(server, directory))
      // With nothing pending the mode is not looked up at all. In any mode but "full" the requests
      // go to the page for the user to decide.
      if (requests.length === 0 || (await approvalModeOf(project)) !== "full") return requests
      // These requests were already waiting, for instance since before the mode became "full", so
      // they are approved here. If one approval rejects, the whole answer rejects, and the page
      // does not get an empty list that hides it.
      await Promise.all(requests.map(({ id }) => autoApprovePermission(server, { directory, requestID: id })))
      // With all of them approved, there is nothing left for the user to answer.
      return []
    },
    "agent:reply-permission": async (context, value) => {
      const { workspace, requestID, reply } = permissionReplyRequest(value)
      const { server, directory } = await openProject(context, workspace)
      return replyToPermission(server, { directory, requestID }, reply)
    },

    "agents:list": async (context, value) => {
      const { server, directory } = await openProject(context, value)
      return listAgents(server, directory)
    },
    "skills:list": skillsOf,
    "skills:refresh": async (context, value) => {
      // The refresh has to finish before the skills are read, or the answer could still be the old
      // list. Both calls take the raw value, and each of them opens or resolves the project from
      // it.
      await servers.refreshSkills(context, value, "project")
      return skillsOf(context, value)
    },
  } satisfies Handlers
}
