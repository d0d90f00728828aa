// The stores behind the composer's model and agent selectors.
import { afterEach, expect, onTestFinished, test, vi } from "vitest"
import { answered } from "../../testing/app.ts"
import { accountModel, createDesktop, failWith, localWorkspace, workspace } from "../../testing/desktop.ts"
import { AgentsStore } from "./agents-store.svelte.ts"
import { ModelsStore } from "./models-store.svelte.ts"

// Runs the real stores against a scripted desktop and checks which pick they end up with. The
// model tests cover stored chats, the remembered pick and the retry timing; the agent test goes
// through one store step by step, so each part of it builds on the picks and lists left by the one
// before. Fake timers are undone after each test, as the agent test polls in real time.
afterEach(() => vi.useRealTimers())

/**
 * Accepts low and high, so "max" serves as the effort it must refuse.
 */
const thinker = accountModel("claude-sonnet-5", { supportsReasoningEffort: ["low", "high"], reasoningEffort: "low" })

async function loadedModels() {
  // The preferred model stands second, so picking it can be told apart from falling back to the
  // first in the list.
  createDesktop({}, { listVeltoModels: () => [accountModel("first"), thinker] })
  const models = new ModelsStore(() => {})
  await models.refresh()
  return models
}

// In order: nothing stored gives the first model, a model no longer listed gives an empty pick, an
// accepted effort is kept, and a refused one falls back to the model's default, low.
test.each([
  [undefined, "first", ""],
  [{ id: "retired", providerID: "velto" }, "", ""],
  [{ id: thinker.id, providerID: "velto", variant: "high" }, thinker.id, "high"],
  [{ id: thinker.id, providerID: "velto", variant: "max" }, thinker.id, "low"],
])("a chat stored with %j opens with model %j and effort %j", async (stored, modelID, reasoningEffort) => {
  const models = await loadedModels()
  models.useSessionModel(stored)
  expect([models.modelID, models.reasoningEffort]).toEqual([modelID, reasoningEffort])
})

test("the preferred model is picked first, and a new chat returns to the user's last pick", async () => {
  const models = await loadedModels()
  models.selectReasoningEffort("high")
  // Refused, so "high" stays both picked and remembered.
  models.selectReasoningEffort("max")
  // Moves the pick to "first" without remembering it, so the next call has something to bring
  // back.
  models.useSessionModel(undefined)
  models.useDraftModel()
  expect([models.modelID, models.reasoningEffort]).toEqual([thinker.id, "high"])
})

test.each([
  [false, ["Нет сети"]],
  [true, []],
])("a failing model list is retried three times before it counts (silent: %s)", async (silent, shown) => {
  vi.useFakeTimers()
  const desktop = createDesktop({}, { listVeltoModels: failWith("Нет сети") })
  const reported: string[] = []
  const models = new ModelsStore((message) => reported.push(message))
  await models.refresh({ silent })
  // The delays add up to 2000 + 5000 + 15,000 = 22,000 ms, so one millisecond earlier the last
  // retry is still to come.
  await vi.advanceTimersByTimeAsync(21_999)
  expect([models.loading, reported]).toEqual([true, []])
  await vi.advanceTimersByTimeAsync(1)
  // Four calls are the first attempt and its three retries.
  expect([models.loading, reported, desktop.calls("listVeltoModels").length]).toEqual([false, shown, 4])
})

test("an agent pick lasts for its scope and while the project has that agent", async () => {
  const desktop = createDesktop()
  let project = $state.raw(workspace)
  const agents = new AgentsStore(() => project)
  // As a screen does that shows the list.
  const stop = $effect.root(() => {
    $effect(() => void agents.agents)
  })
  onTestFinished(stop)
  const offered = () => agents.agents.map(({ id }) => id)
  await expect.poll(offered).toEqual(["build", "plan"])
  agents.select("plan")
  // The second argument carries the pick over into the new scope. The next call leaves it out, and
  // the agent is "build" again.
  agents.setScope("the draft became a chat", true)
  expect(agents.agentID).toBe("plan")
  agents.setScope("another chat")
  expect(agents.agentID).toBe("build")

  desktop.script({ listAgents: () => [{ id: "build" }, { id: "plan" }, { id: "mine", name: "Моё" }] })
  await agents.refresh()
  // The session holds the agent's name here, and the store finds the id "mine" for it.
  agents.useSessionAgent("Моё")
  expect(agents.agentID).toBe("mine")

  agents.select("plan")
  desktop.script({ listAgents: () => [{ id: "build" }] })
  desktop.push({ type: "event-stream-connected", workspace })
  await expect.poll(offered).toEqual(["build"])
  expect(agents.agentID).toBe("build")

  // Holds back the answer for /slow until the project has moved on to /fast.
  const release = desktop.hold("listAgents")
  project = localWorkspace("/slow")
  await expect.poll(offered).toEqual([])
  desktop.script({ listAgents: () => [{ id: "review" }] })
  project = localWorkspace("/fast")
  await expect.poll(offered).toEqual(["review"])
  // The late answer arrives now and must not replace the agents of /fast.
  release()
  await answered()
  expect([offered(), agents.agentID]).toEqual([["review"], "review"])
})
