// Has a model draft a new agent from a description of what it is for.
import type { LanguageModel, TelemetrySettings } from "ai"
import { Schema } from "effect"
import type { Model } from "../provider/record.ts"
import { providerOptions } from "../provider/transform.ts"

/** A new agent as a model drafted it. */
export const GeneratedAgent = Schema.Struct({
  identifier: Schema.String,
  whenToUse: Schema.String,
  systemPrompt: Schema.String,
})
export type GeneratedAgent = typeof GeneratedAgent.Type

const schema = Schema.toStandardJSONSchemaV1(Schema.toStandardSchemaV1(GeneratedAgent))

export interface Draft {
  readonly language: LanguageModel
  readonly model: Model
  readonly system: ReadonlyArray<string>
  /** The model is used with a subscription, which takes instructions in place of system messages. */
  readonly takesInstructions: boolean
  readonly description: string
  /** The names that are taken. */
  readonly names: ReadonlyArray<string>
  readonly telemetry: TelemetrySettings
}

const request = (description: string, names: ReadonlyArray<string>) =>
  `Create an agent configuration based on this request: "${description}".

IMPORTANT: The following identifiers already exist and must NOT be used: ${names.join(", ")}
  Return ONLY the JSON object, no other text, do not wrap in backticks`

/** Rejects with the provider's error, or when the answer has another form. */
export const draft = async (input: Draft, abortSignal: AbortSignal): Promise<GeneratedAgent> => {
  const { language, model, system, takesInstructions, description, names, telemetry } = input
  const { Output, streamText } = await import("ai")
  const result = streamText({
    model: language,
    temperature: 0.3,
    abortSignal,
    output: Output.object({ schema }),
    prompt: request(description, names),
    ...(takesInstructions
      ? { providerOptions: providerOptions(model, { instructions: system.join("\n"), store: false }) }
      : { system: system.map((content) => ({ role: "system" as const, content })) }),
    experimental_telemetry: telemetry,
    // The failure is the caller's: it is thrown below.
    onError: () => {},
  })
  for await (const part of result.fullStream) if (part.type === "error") throw part.error
  return await result.output
}
