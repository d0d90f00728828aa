// The type of a bridge handler, derived from the channel table. The page is not trusted with the shape of what it
// sends, so arguments are `unknown` until a validator of `requests/` has seen them.
import type { RequestAnswer, RequestChannel } from "../../bridge/channels.ts"
import type { ShellPage } from "../shell/contract.ts"

export interface RequestContext {
  /** The page that asks. State that belongs to it is keyed by its id and dropped when it is destroyed. */
  readonly page: ShellPage
}

export type Handler<C extends RequestChannel> = (
  context: RequestContext,
  ...args: unknown[]
) => RequestAnswer<C> | Promise<RequestAnswer<C>>

export type Handlers = { readonly [C in RequestChannel]?: Handler<C> }
