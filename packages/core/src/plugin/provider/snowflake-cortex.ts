// Snowflake Cortex, through the OpenAI-compatible package with Cortex's deviations evened out.
import { cortexFetch } from "../../provider/cortex.ts"
import { first } from "../../provider/sdk/object.ts"
import { askForUsage, build, COMPATIBLE, member } from "./member.ts"

export const SnowflakeCortexPlugin = member({
  id: "snowflake-cortex",
  sdk: ({ model, options }) => {
    if (model.providerID !== "snowflake-cortex") return undefined
    const { SNOWFLAKE_CORTEX_TOKEN, SNOWFLAKE_CORTEX_PAT } = process.env
    const apiKey = first(SNOWFLAKE_CORTEX_TOKEN, SNOWFLAKE_CORTEX_PAT, options.token, options.apiKey)
    const fetch = cortexFetch(typeof options.fetch === "function" ? options.fetch : undefined)
    askForUsage(options)
    return build(COMPATIBLE, { ...options, ...(apiKey && { apiKey }), fetch })
  },
})
