/*
 * Checks which models `curate` keeps and how it orders them, by comparing lists of ids.
 */
import { expect, it } from "vitest"
import { curate } from "./curation.ts"

/**
 * The context is ample by default, so a model counts as small here through its name alone.
 */
const offered = (ids: ReadonlyArray<string>, last?: string, context = 128_000) =>
  curate(
    ids.map((id) => ({ id, context, output: 4096 })),
    last,
  ).map(({ id }) => id)

/**
 * Each id names a task other than chat.
 */
const others = [
  ..."babbage-002 text-embedding-3-small whisper-1 tts-1-hd gpt-4o-mini-transcribe dall-e-3 gpt-image-1".split(" "),
  ..."omni-moderation-latest gpt-realtime nomic-embed-text:latest Qwen/Qwen3-Embedding-8B BAAI/bge-m3".split(" "),
  ..."Qwen/Qwen3-Reranker-4B black-forest-labs/FLUX.1-dev llama-guard3:8b".split(" "),
  ..."embeddinggemma:300m shieldgemma:2b nvidia/llama-3.2-nv-rerankqa-1b-v2".split(" "),
]

it("offers chat models, those too small for the agent at the end", () => {
  const small = ["gpt-4-0613", "gpt-4", "gpt-3.5-turbo-instruct", "gpt-35-turbo"]
  const fit = ["gpt-4-0125-preview", "gpt-4o", "google/gemma-3-27b-it", "llava:7b", "mistral-small-3.2"]
  // The small ones go in first and come out last; within each group the order stays.
  expect(offered([...small, ...others, ...fit])).toEqual([...fit, ...small])
  expect(offered(others)).toEqual(others)
})

it("begins with the model that answered last, whatever its size", () => {
  expect(offered(["a", "gpt-4", "b"], "gpt-4")).toEqual(["gpt-4", "a", "b"])
  // A last model that is no longer offered changes nothing.
  expect(offered(["a", "b"], "gone")).toEqual(["a", "b"])
})
