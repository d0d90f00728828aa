// GitLab: chat models, and workflows that run on the user's instance.
import { isRecord } from "@zodezidez/llm/utils/record"
import * as Settings from "../../oauth/settings.ts"
import {
  GITLAB_PACKAGE,
  type GitLabSDK,
  gitlabOptions,
  isWorkflowID,
  loadGitLab,
  workflowModel,
} from "../../provider/gitlab.ts"
import { first, type Options } from "../../provider/sdk/object.ts"
import { member } from "./member.ts"

const create = async (options: Options) => {
  const gitlab = await loadGitLab()
  // The instance comes from the options, then the environment, then the settings. What
  // `gitlabOptions` returns is spread last and so wins over all that stands before it.
  return gitlab.createGitLab({
    ...options,
    instanceUrl: first(options.instanceUrl, process.env.GITLAB_INSTANCE_URL) ?? Settings.gitlab(),
    apiKey: first(options.apiKey, process.env.GITLAB_TOKEN),
    ...gitlabOptions(gitlab, options),
  })
}

export const GitLabPlugin = member({
  id: "gitlab",
  sdk: ({ package: name, options }) => (name === GITLAB_PACKAGE ? create(options) : undefined),
  language: ({ sdk, model: { api, request }, options }) => {
    // Anything but a record counts as no flags, so both kinds of model receive an object.
    const featureFlags = isRecord(options.featureFlags) ? options.featureFlags : {}
    // The id alone decides. A workflow also gets the request body of the model, in which these
    // flags replace a `featureFlags` entry. The casts rely on `create` having made the SDK object.
    return isWorkflowID(api.id)
      ? workflowModel(sdk as GitLabSDK, api.id, { ...request.body, featureFlags })
      : (sdk as GitLabSDK).agenticChat(api.id, { aiGatewayHeaders: options.aiGatewayHeaders, featureFlags })
  },
})
