// What other programs load in order to run the agent server in their own process.

export * as Database from "@zodezidez/core/database"
export { bootstrap } from "./app/instances.ts"
export * as Config from "./config/config.ts"
export * as Server from "./server/server.ts"
