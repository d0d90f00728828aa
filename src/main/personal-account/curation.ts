// Which of the endpoint's models are offered, and in which order: the page begins a new chat with the first.
import type { Model } from "./model-list.ts"

/** What the agent's instructions, its tools and some work need, in tokens. */
const LEAST_CONTEXT = 32_768

const OTHER_TASKS = [
  "babbage|davinci",
  "embed[a-z]*|bge|gte|e5|minilm",
  "whisper|transcribe|transcription|asr|tts|speech|audio|realtime",
  "dall-?e|imagen?|images|flux|diffusion|sdxl|sora|veo",
  "moderation|guard|guardian|shieldgemma",
  "rerank[a-z]*",
].join("|")

/** Their names are all that most servers tell. A word may have a number behind it, as in "flux1". */
const isForOtherTask = ({ id }: Model) => new RegExp(`(?<![a-z0-9])(?:${OTHER_TASKS})(?![a-z])`, "i").test(id)

const isSmall = ({ id, context }: Model) => context < LEAST_CONTEXT || /(?:^|\/)gpt-(?:4(?:-0\d{3})?$|3\.?5)/.test(id)

/** `last` is the model that answered last. */
export const curate = (models: ReadonlyArray<Model>, last: string | undefined): ReadonlyArray<Model> => {
  const chatModels = models.filter((model) => !isForOtherTask(model))
  const rank = (model: Model) => (model.id === last ? 0 : isSmall(model) ? 2 : 1)
  return (chatModels.length > 0 ? chatModels : models).toSorted((a, b) => rank(a) - rank(b))
}
