// The tool by which the model asks for a command. The service defines it, but the caller runs it, so its calls and
// results go back in later prompts.
import { createProviderToolFactoryWithOutputSchema } from "@ai-sdk/provider-utils"
import { z } from "zod"

const exec = { type: z.literal("exec"), command: z.array(z.string()) }
const env = z.record(z.string(), z.string())

const inputSchema = z.object({
  action: z.object({
    ...exec,
    timeoutMs: z.number().optional(),
    user: z.string().optional(),
    workingDirectory: z.string().optional(),
    env: env.optional(),
  }),
})

export const localShellOutputSchema = z.object({ output: z.string() })

export const localShell = createProviderToolFactoryWithOutputSchema<
  z.infer<typeof inputSchema>,
  z.infer<typeof localShellOutputSchema>,
  object
>({ id: "openai.local_shell", inputSchema, outputSchema: localShellOutputSchema })

const wireAction = z.object({
  ...exec,
  timeout_ms: z.number().nullish(),
  user: z.string().nullish(),
  working_directory: z.string().nullish(),
  env: env.nullish(),
})

export const localShellCallItem = z.object({
  type: z.literal("local_shell_call"),
  id: z.string(),
  call_id: z.string(),
  action: wireAction,
})

/** A null is left out: the tool's input has no place for it. */
export const fromWireAction = (action: z.infer<typeof wireAction>) => ({
  type: "exec",
  command: action.command,
  timeoutMs: action.timeout_ms ?? undefined,
  user: action.user ?? undefined,
  workingDirectory: action.working_directory ?? undefined,
  env: action.env ?? undefined,
})

/** Fails on an input that is not this tool's. */
export const toWireAction = (input: unknown) => {
  const { type, command, timeoutMs, user, workingDirectory, env } = inputSchema.parse(input).action
  return { type, command, timeout_ms: timeoutMs, user, working_directory: workingDirectory, env }
}
