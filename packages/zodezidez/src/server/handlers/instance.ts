// Answers the routes for an instance's paths, its version control and its helpers.
import { Path } from "@zodezidez/core/global"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Agent from "../../agent/agent.ts"
import * as Command from "../../command/index.ts"
import * as InstanceLocation from "../../effect/instance-location.ts"
import * as InstanceState from "../../effect/instance-state.ts"
import * as Format from "../../format/index.ts"
import * as LSP from "../../lsp/lsp.ts"
import * as InstanceStore from "../../project/instance-store.ts"
import * as Vcs from "../../project/vcs.ts"
import * as Skill from "../../skill/index.ts"
import { markInstanceForDisposal } from "../disposal.ts"
import { InstanceApi, VcsApplyError } from "../groups/instance.ts"

/**
 * The services are fetched once when the group is built, and the handlers close over them. Each
 * handler then works for the instance that its request belongs to, which is why the directory and
 * worktree are read inside a handler and not up here.
 */
export const instanceHandlers = HttpApiBuilder.group(
  InstanceApi,
  "instance",
  Effect.fnUntraced(function* (handlers) {
    const agents = yield* Agent.Service
    const commands = yield* Command.Service
    const formatters = yield* Format.Service
    const instances = yield* InstanceStore.Service
    // Needed for disposal alone: together with the store it is what `markInstanceForDisposal`
    // works with.
    const location = yield* InstanceLocation.Service
    const lsp = yield* LSP.Service
    const skills = yield* Skill.Service
    const vcs = yield* Vcs.Service
    // Most of these handlers pass on what a service returns. `vcsApply` also translates: a failed
    // patch becomes the `VcsApplyError` that the API declares, with just the message and the
    // reason. `vcs` asks for both branches at the same time, and `vcsDiff` hands the mode and the
    // number of context lines through unchanged.
    return handlers.handleAll({
      dispose: Effect.fn("InstanceHttpApi.dispose")(function* () {
        // The instance is only marked here. Tearing it down at once would take it away from under
        // the request that is still being answered, so true means that the disposal is due, not
        // that it is done.
        yield* markInstanceForDisposal(instances, location)
        return true
      }),
      path: Effect.fn("InstanceHttpApi.path")(function* () {
        // These two differ from request to request. In a Git project the worktree is the
        // repository's root, while the directory may be a folder below it.
        const { worktree, directory } = yield* InstanceState.context
        // These belong to the user's installation and are the same for every instance. The fields
        // are picked by name, so others in `Path` are not sent to clients.
        const { home, state, config } = Path
        return { home, state, config, worktree, directory }
      }),

      vcs: Effect.fn("InstanceHttpApi.vcs")(() =>
        Effect.all({ branch: vcs.branch(), default_branch: vcs.defaultBranch() }, { concurrency: "unbounded" }),
      ),
      vcsStatus: Effect.fn("InstanceHttpApi.vcsStatus")(() => vcs.status()),
      vcsDiff: Effect.fn("InstanceHttpApi.vcsDiff")(({ query: { mode, context } }) => vcs.diff(mode, { context })),
      vcsDiffRaw: Effect.fn("InstanceHttpApi.vcsDiffRaw")(() => vcs.diffRaw()),
      vcsApply: Effect.fn("InstanceHttpApi.vcsApply")(({ payload }) =>
        Effect.mapError(vcs.apply(payload), ({ message, reason }) => new VcsApplyError({ data: { message, reason } })),
      ),

      command: Effect.fn("InstanceHttpApi.command")(() => commands.list()),
      agent: Effect.fn("InstanceHttpApi.agent")(() => agents.list()),
      skill: Effect.fn("InstanceHttpApi.skill")(() => skills.all()),
      lsp: Effect.fn("InstanceHttpApi.lsp")(() => lsp.status()),
      formatter: Effect.fn("InstanceHttpApi.formatter")(() => formatters.status()),
    })
  }),
)
