// Stands in for tool calls that could not be understood, so that the model reads what was wrong and can try again.
import { Effect, Schema } from "effect"
import * as Tool from "./tool.ts"

const Parameters = Schema.Struct({ tool: Schema.String, error: Schema.String })

export const InvalidTool = Tool.define(
  "invalid",
  Effect.succeed({
    description: "Do not use",
    parameters: Parameters,
    execute: ({ error }: typeof Parameters.Type) =>
      Effect.succeed({
        title: "Invalid Tool",
        output: `The arguments provided to the tool are invalid: ${error}`,
        metadata: {},
      }),
  }),
)
