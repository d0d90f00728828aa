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

/** An area declares its handlers with `satisfies`, so that its type still tells which channels it serves. */
export type Handlers = { readonly [C in RequestChannel]?: Handler<C> }

type ChannelsOf<Area> = Area extends unknown ? keyof Area : never

/** Does not compile while a channel has a handler in none of the areas; the error names that channel. */
export const coveringEveryChannel = <const Areas extends readonly Handlers[]>(
  areas: Areas & Record<Exclude<RequestChannel, ChannelsOf<Areas[number]>>, "has no handler">,
): readonly Handlers[] => areas
