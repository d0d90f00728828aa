// Answers the routes for the agents of a location.
import * as Agent from "@zodezidez/core/agent"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"
import { response } from "../location.ts"

export const AgentHandler = HttpApiBuilder.group(Api, "server.agent", (handlers) =>
  handlers.handle("agent.list", () => response(Agent.Service.use((agents) => agents.all()))),
)
