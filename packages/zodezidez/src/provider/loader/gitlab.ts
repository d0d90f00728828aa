// The loader of GitLab's chat and workflow models. Their package is large, so it is loaded only when a model is used
// or a stored credential lets it discover some.
import * as Settings from "@zodezidez/core/oauth/settings"
import * as GitLab from "@zodezidez/core/provider/gitlab"
import { GITLAB_VERSION } from "@zodezidez/core/provider/sdk/package"
import * as ModelV2 from "@zodezidez/schema/model"
import * as ProviderV2 from "@zodezidez/schema/provider"
import type { Model } from "../record.ts"
import { configured, first, type Loader, type Setup } from "./loader.ts"

/** No provider of the project can be used until the discovery has ended. */
const DISCOVERY_LIMIT_MS = 10_000

/**
 * An OAuth sign-in yields its access token and an API credential its key. Any other kind, or none,
 * yields undefined, which also turns the discovery off.
 */
const storedKey = ({ credential }: Setup) => {
  if (credential?.type === "oauth") return credential.access
  return credential?.type === "api" ? credential.key : undefined
}

/**
 * The discovery tells only id, name, reference and limits; the rest is fixed here. The reference
 * travels in the options, from which `getModel` later hands it on.
 */
const toModel = ({ id, name, ref, context, output }: GitLab.DiscoveredModel, url: string): Model => ({
  id: ModelV2.ID.make(id),
  providerID: ProviderV2.ID.make("gitlab"),
  name: `Agent Platform (${name})`,
  family: "",
  api: { id, url, npm: GitLab.GITLAB_PACKAGE },
  status: "active",
  headers: {},
  options: { workflowRef: ref },
  cost: { input: 0, output: 0, cache: { read: 0, write: 0 } },
  limit: { context, output },
  capabilities: {
    temperature: false,
    reasoning: true,
    attachment: true,
    toolcall: true,
    input: { text: true, image: true, pdf: true, audio: false, video: false },
    output: { text: true, image: false, pdf: false, audio: false, video: false },
    interleaved: false,
  },
  release_date: "",
  variants: {},
})

const discover = async (instanceUrl: string, key: string, { credential, directory }: Setup) => {
  // A stored API key goes into GitLab's own token header, an OAuth access token into a bearer
  // header.
  const headers: Record<string, string> =
    credential?.type === "api" ? { "PRIVATE-TOKEN": key } : { Authorization: `Bearer ${key}` }
  // Loading the package is part of this promise, so the time limit covers it as well.
  const found = GitLab.loadGitLab().then(({ discoverWorkflowModels }) =>
    discoverWorkflowModels({ instanceUrl, getHeaders: () => headers }, { workingDirectory: directory }),
  )
  const late = Promise.withResolvers<never>()
  const timer = setTimeout(() => late.reject(new Error("GitLab did not list its models in time")), DISCOVERY_LIMIT_MS)
  // Whichever ends first decides. The timer is cleared in either case, so a quick answer leaves
  // none running. A slow discovery isn't cancelled, but its late result or failure is ignored.
  const { models } = await Promise.race([found, late.promise]).finally(() => clearTimeout(timer))
  return models.map((model) => toModel(model, instanceUrl))
}

export const gitlab: Loader = (_, setup) => {
  const instanceUrl = first(setup.env.GITLAB_INSTANCE_URL) ?? Settings.gitlab()
  const key = storedKey(setup)
  // The stored key outranks the environment. `GITLAB_TOKEN` alone makes the provider load by
  // itself, but only a stored key adds `discoverModels` below.
  const apiKey = first(key, setup.env.GITLAB_TOKEN)
  const shared = GitLab.gitlabOptions({ VERSION: GITLAB_VERSION }, configured(setup, "gitlab"))
  return {
    autoload: Boolean(apiKey),
    options: { instanceUrl, ...(apiKey && { apiKey }), ...shared },
    // Workflow models get the options given at the call, with the feature flags settled at load
    // written over them. Other models get the shared options alone.
    getModel: (sdk, id, options) =>
      GitLab.isWorkflowID(id)
        ? GitLab.workflowModel(sdk as GitLab.GitLabSDK, id, { ...options, featureFlags: shared.featureFlags })
        : (sdk as GitLab.GitLabSDK).agenticChat(id, shared),
    ...(key && { discoverModels: () => discover(instanceUrl, key, setup) }),
  }
}
