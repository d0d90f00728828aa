// Answers the routes for the slash commands of a location.
import * as Command from "@zodezidez/core/command"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"
import { response } from "../location.ts"

export const CommandHandler = HttpApiBuilder.group(Api, "server.command", (handlers) =>
  handlers.handle("command.list", () => response(Command.Service.use((commands) => commands.list()))),
)
