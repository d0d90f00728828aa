// Gives reasoning variants to the models that are known to have them. Those of the configuration win.
import { project } from "../catalog/rules.ts"
import * as Model from "../model.ts"
import { define } from "./define.ts"

export const generate = ({ id, api }: Model.Info) =>
  api.type === "aisdk" && api.package === "@ai-sdk/openai-compatible" && /glm-5[.p-]2/i.test(`${id} ${api.id}`)
    ? ["high", "max"].map((id) => ({ id: Model.VariantID.make(id), headers: {}, body: { reasoning_effort: id } }))
    : []

export const VariantPlugin = define({
  id: "variant",
  effect: (host) =>
    host.catalog.transform((draft) => {
      for (const { provider, models } of draft.provider.list()) {
        for (const model of models.values()) {
          const generated = generate(project(model, provider))
          if (generated.length === 0) continue
          model.variants = [...new Map([...generated, ...model.variants].map((each) => [each.id, each])).values()]
        }
      }
    }),
})
