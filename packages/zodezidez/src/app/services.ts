// Every service of the agent server, in the order in which they are built. The runtime for code outside the services and
// each HTTP listener build the whole list.

import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as ModelFeed from "@zodezidez/core/model-feed"
import * as Npm from "@zodezidez/core/npm"
import * as ProjectV2 from "@zodezidez/core/project"
import * as Ripgrep from "@zodezidez/core/ripgrep"
import * as SessionProjector from "@zodezidez/core/session/projector"
import * as Account from "../account/account.ts"
import * as Agent from "../agent/agent.ts"
import * as Auth from "../auth/index.ts"
import * as BackgroundJob from "../background/job.ts"
import * as Command from "../command/index.ts"
import * as Config from "../config/config.ts"
import * as Workspace from "../control-plane/workspace.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Format from "../format/index.ts"
import * as Git from "../git/index.ts"
import * as Installation from "../installation/index.ts"
import * as LSP from "../lsp/lsp.ts"
import * as McpAuth from "../mcp/auth.ts"
import * as MCP from "../mcp/index.ts"
import * as Permission from "../permission/index.ts"
import * as Plugin from "../plugin/index.ts"
import * as InstanceStore from "../project/instance-store.ts"
import * as Project from "../project/project.ts"
import * as Vcs from "../project/vcs.ts"
import * as ProviderAuth from "../provider/auth.ts"
import * as Provider from "../provider/provider.ts"
import * as Question from "../question/index.ts"
import * as SessionCompaction from "../session/compaction.ts"
import * as Instruction from "../session/instruction.ts"
import * as LLM from "../session/llm.ts"
import * as SessionProcessor from "../session/processor.ts"
import * as SessionPrompt from "../session/prompt.ts"
import * as SessionRevert from "../session/revert.ts"
import * as SessionRunState from "../session/run-state.ts"
import * as Session from "../session/session.ts"
import * as SessionStatus from "../session/status.ts"
import * as SessionSummary from "../session/summary.ts"
import * as SessionTodo from "../session/todo.ts"
import * as SkillDiscovery from "../skill/discovery.ts"
import * as Skill from "../skill/index.ts"
import * as Snapshot from "../snapshot/index.ts"
import * as Storage from "../storage/storage.ts"
import * as ToolRegistry from "../tool/registry.ts"
import * as Truncate from "../tool/truncate.ts"
import * as Worktree from "../worktree/index.ts"

/**
 * Each module exports its service as a `node`, and a service becomes part of the runtime by
 * standing here. `AppLayer` is built from this group, and the type of the tasks that `AppRuntime`
 * accepts is derived from that layer, so a change to the list can also change which tasks compile.
 * The functions that load and dispose instances, for example, reach their store through the
 * `InstanceStore` entry. `Project` and `ProjectV2` are two separate services, one from this
 * package and one from core, and neither entry stands in for the other.
 */
export const services = LayerNode.group([
  Ripgrep.node,
  Npm.node,
  FSUtil.node,
  Database.node,
  Auth.node,
  Account.node,
  Config.node,
  Git.node,
  Storage.node,
  Snapshot.node,
  Plugin.node,
  ModelFeed.node,
  Provider.node,
  ProviderAuth.node,
  Agent.node,
  Skill.node,
  SkillDiscovery.node,
  Question.node,
  Permission.node,
  SessionTodo.node,
  Session.node,
  SessionProjector.node,
  SessionStatus.node,
  BackgroundJob.node,
  RuntimeFlags.node,
  EventV2Bridge.node,
  SessionRunState.node,
  SessionProcessor.node,
  SessionCompaction.node,
  SessionRevert.node,
  SessionSummary.node,
  SessionPrompt.node,
  Instruction.node,
  LLM.node,
  LSP.node,
  MCP.node,
  McpAuth.node,
  Command.node,
  Truncate.node,
  ToolRegistry.node,
  Format.node,
  InstanceStore.node,
  Project.node,
  ProjectV2.node,
  Vcs.node,
  Workspace.node,
  Worktree.node,
  Installation.node,
])
