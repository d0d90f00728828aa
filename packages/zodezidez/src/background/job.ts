// The background jobs of each project instance, such as the subagents at work in it. They end with the instance.
import * as BackgroundJob from "@zodezidez/core/background-job"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import { Context, Effect, Layer } from "effect"
import * as InstanceState from "../effect/instance-state.ts"

export type { Info, Interface, StartInput } from "@zodezidez/core/background-job"

export class Service extends Context.Service<Service, BackgroundJob.Interface>()("@zodezidez/BackgroundJob") {}

const make = Effect.gen(function* () {
  const state = yield* InstanceState.make(() => BackgroundJob.make)

  return Service.of({
    start: (input) => InstanceState.useEffect(state, (jobs) => jobs.start(input)),
    extend: (input) => InstanceState.useEffect(state, (jobs) => jobs.extend(input)),
    wait: (input) => InstanceState.useEffect(state, (jobs) => jobs.wait(input)),
    waitForPromotion: (id) => InstanceState.useEffect(state, (jobs) => jobs.waitForPromotion(id)),
    promote: (id) => InstanceState.useEffect(state, (jobs) => jobs.promote(id)),
    cancel: (id) => InstanceState.useEffect(state, (jobs) => jobs.cancel(id)),
    list: () => InstanceState.useEffect(state, (jobs) => jobs.list()),
    get: (id) => InstanceState.useEffect(state, (jobs) => jobs.get(id)),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [] })
export const use = serviceUse(Service)
