// The plugins that every location starts with. The order counts: a later one sees and overrides the work of an earlier.
import { ConfigAgentPlugin } from "../config/plugin/agent.ts"
import { ConfigCommandPlugin } from "../config/plugin/command.ts"
import { ConfigExternalPlugin } from "../config/plugin/external.ts"
import { ConfigProviderPlugin } from "../config/plugin/provider.ts"
import { ConfigReferencePlugin } from "../config/plugin/reference.ts"
import { ConfigSkillPlugin } from "../config/plugin/skill.ts"
import { AgentPlugin } from "./agent.ts"
import { CommandPlugin } from "./command.ts"
import { ModelFeedPlugin } from "./model-feed.ts"
import { ProviderPlugins } from "./provider.ts"
import { SkillPlugin } from "./skill.ts"
import { VariantPlugin } from "./variant.ts"

export const builtIn = [
  ConfigReferencePlugin,
  AgentPlugin,
  CommandPlugin,
  SkillPlugin,
  ModelFeedPlugin,
  ConfigAgentPlugin,
  ConfigCommandPlugin,
  ConfigSkillPlugin,
  ...ProviderPlugins,
  ConfigExternalPlugin,
  ConfigProviderPlugin,
  VariantPlugin,
]
