// Answers the routes for the terminals of a project.
import * as Shell from "@zodezidez/core/shell"
import * as PtyTicket from "@zodezidez/server/pty-ticket"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as InstanceState from "../../effect/instance-state.ts"
import * as Plugin from "../../plugin/index.ts"
import { PtyForbiddenError } from "../errors.ts"
import { PtyApi } from "../groups/pty.ts"
import * as Terminals from "../terminals.ts"

export const ptyHandlers = HttpApiBuilder.group(
  PtyApi,
  "pty",
  Effect.fnUntraced(function* (handlers) {
    const plugins = yield* Plugin.Service
    const terminals = yield* Terminals.make
    const tickets = yield* PtyTicket.Service

    return handlers.handleAll({
      shells: Effect.fn("PtyHttpApi.shells")(() => Effect.promise(Shell.list)),
      list: Effect.fn("PtyHttpApi.list")(function* () {
        const all = yield* terminals.use((pty) => pty.list())
        return all.filter(({ status }) => status === "running")
      }),
      create: Effect.fn("PtyHttpApi.create")(function* ({ payload }) {
        const cwd = payload.cwd || (yield* InstanceState.directory)
        const { env } = yield* plugins.trigger("shell.env", { cwd }, { env: {} })
        return yield* terminals.use((pty) => pty.create({ ...payload, cwd, env: { ...payload.env, ...env } }))
      }),
      get: Effect.fn("PtyHttpApi.get")(({ params: { ptyID } }) =>
        terminals.useOne(ptyID, (_, info) => Effect.succeed(info)),
      ),
      update: Effect.fn("PtyHttpApi.update")(({ params: { ptyID }, payload }) =>
        terminals.useOne(ptyID, (pty) => pty.update(ptyID, payload)),
      ),
      remove: Effect.fn("PtyHttpApi.remove")(function* ({ params: { ptyID } }) {
        yield* terminals.useOne(ptyID, (pty) => pty.remove(ptyID))
        return true
      }),
      connectToken: Effect.fn("PtyHttpApi.connectToken")(function* ({ request, params: { ptyID } }) {
        if (request.headers[PtyTicket.PTY_CONNECT_TOKEN_HEADER] !== PtyTicket.PTY_CONNECT_TOKEN_HEADER_VALUE) {
          return yield* new PtyForbiddenError({ message: "Invalid PTY connect token request" })
        }
        yield* terminals.useOne(ptyID, () => Effect.void)
        return yield* tickets.issue({ ptyID, ...(yield* Terminals.ticketScope) })
      }),
    })
  }),
)
