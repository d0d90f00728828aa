// Aggregators without an SDK package of their own. They are recognised by their address, and told who is asking.
import { Effect } from "effect"
import type { EditableProvider } from "../../catalog.ts"
import * as Integration from "../../integration.ts"
import * as Address from "../../provider/addresses.ts"
import { attribution, LLMGATEWAY_SOURCE, NVIDIA_BILLING } from "../../provider/headers.ts"
import { overlayRequest } from "../../provider.ts"
import { define } from "../define.ts"
import { COMPATIBLE, member } from "./member.ts"

type Headers = Readonly<Record<string, string>>

/**
 * All three must match, the address exactly, so a provider whose address was changed, even by a
 * trailing slash, gets none of these headers.
 */
const isAt = ({ api }: EditableProvider, url: string) =>
  api.type === "aisdk" && api.package === COMPATIBLE && api.url === url

/**
 * The address is passed as a function and called while the catalogue is transformed, not when this
 * module loads.
 */
const aggregator = (id: string, address: () => string, change: (headers: Headers) => Headers) =>
  member({
    id,
    catalog: ({ provider }) => {
      if (isAt(provider, address())) provider.request.headers = change(provider.request.headers)
    },
  })

export const KiloPlugin = aggregator("kilo", Address.kilo, (headers) => ({ ...headers, ...attribution() }))

/**
 * The order of the spreads settles who wins when a header has the same spelling twice. Here a
 * configured header replaces the billing one, but attribution replaces a configured one. Kilo also
 * puts attribution last, while Zenmux puts it first and lets the configuration win.
 */
export const NvidiaPlugin = aggregator("nvidia", Address.nvidia, (headers) => ({
  ...NVIDIA_BILLING,
  ...headers,
  ...attribution(),
}))

export const ZenmuxPlugin = aggregator("zenmux", Address.zenmux, (headers) => ({ ...attribution(), ...headers }))

export const LLMGatewayPlugin = define({
  id: "llmgateway",
  effect: Effect.fnUntraced(function* (host) {
    const integrations = yield* Integration.Service
    yield* host.catalog.transform(
      Effect.fnUntraced(function* (draft) {
        for (const { provider } of draft.provider.list()) {
          if (provider.disabled || !isAt(provider, Address.llmGateway())) continue
          // The headers are added only when the integration service returns something for an
          // integration with the provider's id.
          if (!(yield* integrations.get(Integration.ID.make(provider.id)))) continue
          overlayRequest(provider.request, { headers: attribution(LLMGATEWAY_SOURCE) })
        }
      }),
    )
  }),
})
