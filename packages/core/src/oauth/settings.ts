// Where the sign-ins to model providers take place, and under which client ids. Each is read when it is used; the
// services' public addresses are the defaults.
const setting = (name: string, usual: string) => () => process.env[`ZODEZIDEZ_${name}`] || usual

/** Paths are appended to these, so they never end in a slash. */
const address = (name: string, usual: string) => () => setting(name, usual)().replace(/\/+$/, "")

export const chatgptIssuer = address("CHATGPT_ISSUER_URL", "https://auth.openai.com")
export const chatgptApi = address("CHATGPT_API_URL", "https://chatgpt.com")
export const chatgptClientID = setting("CHATGPT_CLIENT_ID", "app_Qv7LkT2wNz9RbXs4HjP6dMcY")

export const copilotLogin = address("COPILOT_LOGIN_URL", "https://github.com")
export const copilotApi = address("COPILOT_API_URL", "https://api.githubcopilot.com")
export const copilotClientID = setting("COPILOT_CLIENT_ID", "Ov23liRk5pZm2YhcV9sN")

export const digitalOceanLogin = address("DIGITALOCEAN_LOGIN_URL", "https://cloud.digitalocean.com")
export const digitalOceanApi = address("DIGITALOCEAN_API_URL", "https://api.digitalocean.com")
export const digitalOceanInference = address("DIGITALOCEAN_INFERENCE_URL", "https://inference.do-ai.run")
export const digitalOceanClientID = setting(
  "DIGITALOCEAN_CLIENT_ID",
  "7e3c9a1f0d5b8e2c4a6f1d9b3e7c5a0f2d8b6e4c1a9f7d3b5e0c2a8f6d4b1e9c",
)

export const xaiIssuer = address("XAI_ISSUER_URL", "https://auth.x.ai")
export const xaiClientID = setting("XAI_CLIENT_ID", "e8c47d1f-3b26-4f95-a0d8-6c2e91b57f3a")

export const gitlab = address("GITLAB_URL", "https://gitlab.com")

const snowflakePattern = address("SNOWFLAKE_URL", "https://{account}.snowflakecomputing.com")

/** The account becomes part of a host name: anything but an identifier could lead the token to another host. */
export const snowflakeAccountFault = (account: string) =>
  /^[\w.-]+$/.test(account) ? undefined : 'A Snowflake account identifier has only letters, digits, "-", "_" and "."'

export const snowflake = (account: string) => {
  const fault = snowflakeAccountFault(account)
  if (fault) throw new Error(fault)
  return snowflakePattern().replaceAll("{account}", account)
}

/** Our own console, which has no address by default. */
export const ownConsole = () => {
  const url = address("CONSOLE_URL", "")()
  if (!url) throw new Error("ZODEZIDEZ_CONSOLE_URL is not set, so there is no console to sign in to")
  return url
}
