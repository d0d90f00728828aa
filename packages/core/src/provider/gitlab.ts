// GitLab's package, as far as the server uses it. It is installed on first use, so its types are written down here.
import { userAgent } from "./headers.ts"
import type { LanguageModel, Options, SDK } from "./sdk/object.ts"
import { loadPackage } from "./sdk/package.ts"

export const GITLAB_PACKAGE = "gitlab-ai-provider"

export interface GitLabSDK extends SDK {
  readonly agenticChat: (id: string, options: Options) => LanguageModel
  readonly workflowChat: (id: string, options: Options) => LanguageModel & { selectedModelRef?: string }
}

export interface DiscoveredModel {
  readonly id: string
  readonly name: string
  readonly ref: string
  readonly context: number
  readonly output: number
}

export interface GitLabModule {
  readonly VERSION: string
  readonly createGitLab: (options: Options) => GitLabSDK
  readonly isWorkflowModel: (id: string) => boolean
  readonly discoverWorkflowModels: (
    instance: { readonly instanceUrl: string; readonly getHeaders: () => Record<string, string> },
    options: { readonly workingDirectory: string },
  ) => Promise<{ readonly models: ReadonlyArray<DiscoveredModel> }>
}

export const loadGitLab = () => loadPackage<GitLabModule>(GITLAB_PACKAGE)

/** The usual headers and feature flags, with those of the options over them. */
export const gitlabOptions = ({ VERSION }: Pick<GitLabModule, "VERSION">, options: Options) => ({
  aiGatewayHeaders: {
    ...userAgent(`${GITLAB_PACKAGE}/${VERSION}`),
    "anthropic-beta": "context-1m-2025-08-07",
    ...options.aiGatewayHeaders,
  },
  featureFlags: { duo_agent_platform_agentic_chat: true, duo_agent_platform: true, ...options.featureFlags },
})

export const isWorkflowID = (id: string) => id.startsWith("duo-workflow-")

/** A workflow that the package does not know is served by the general one. */
export const workflowModel = async (sdk: GitLabSDK, id: string, options: Options) => {
  const { featureFlags, workflowDefinition, workflowRef } = options
  const model = sdk.workflowChat((await loadGitLab()).isWorkflowModel(id) ? id : "duo-workflow", {
    featureFlags,
    workflowDefinition: typeof workflowDefinition === "string" ? workflowDefinition : undefined,
  })
  if (typeof workflowRef === "string") model.selectedModelRef = workflowRef
  return model
}
