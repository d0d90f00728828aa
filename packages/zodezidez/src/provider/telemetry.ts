// The telemetry settings of one model call. The SDK writes its spans to an OpenTelemetry tracer, so the server's own
// tracer is handed to it in that form, and the spans reach the collector beside the server's.
import { sensitiveHeader } from "@zodezidez/llm/route/redaction"
import type { TelemetrySettings } from "ai"
import { Clock, Context, Effect, Exit, Option, Tracer } from "effect"
import type { Info } from "../config/merge.ts"

type SdkTracer = NonNullable<TelemetrySettings["tracer"]>
type SdkSpan = ReturnType<SdkTracer["startSpan"]>
type Attributes = Readonly<Record<string, unknown>>

/** OpenTelemetry's code for the status of a span that failed. */
const STATUS_ERROR = 2

const isSecret = (key: string) => key.startsWith("ai.request.headers.") && sensitiveHeader.test(key)

const toSdkSpan = (span: Tracer.Span, now: () => bigint): SdkSpan => {
  let exit: Exit.Exit<void, Error> = Exit.void
  const isRecording = () => span.status._tag === "Started"
  const self: SdkSpan = {
    spanContext: () => ({ traceId: span.traceId, spanId: span.spanId, traceFlags: Number(span.sampled) }),
    setAttribute: (key, value) => self.setAttributes({ [key]: value }),
    setAttributes: (attributes) => {
      for (const [key, value] of Object.entries(attributes)) {
        if (value !== undefined && !isSecret(key)) span.attribute(key, value)
      }
      return self
    },
    addEvent: (name, attributes) => {
      span.event(name, now(), attributes as Attributes | undefined)
      return self
    },
    setStatus: ({ code, message }) => {
      exit = code === STATUS_ERROR ? Exit.fail(new Error(message)) : Exit.void
      return self
    },
    isRecording,
    end: () => {
      if (isRecording()) span.end(now(), exit)
    },
    // The exporter makes the exception's event from the status, and the SDK neither links nor renames its spans.
    recordException: () => {},
    addLink: () => self,
    addLinks: () => self,
    updateName: () => self,
  }
  return self
}

/** The SDK's first span stands for the whole call: those of its requests and tools become its children. */
const toSdkTracer = Effect.fnUntraced(function* (tracer: Tracer.Tracer, common: Attributes) {
  const caller = yield* Effect.option(Effect.currentParentSpan)
  const clock = yield* Clock.Clock
  const now = () => clock.currentTimeNanosUnsafe()
  let first: Tracer.Span | undefined

  const startSpan: SdkTracer["startSpan"] = (name, options) => {
    const parent = first ? Option.some(first) : caller
    const span = tracer.span({
      name,
      parent,
      root: Option.isNone(parent),
      annotations: Context.empty(),
      links: [],
      startTime: now(),
      kind: "internal",
      sampled: true,
    })
    first ??= span
    for (const [key, value] of Object.entries(common)) span.attribute(key, value)
    return toSdkSpan(span, now).setAttributes(options?.attributes ?? {})
  }
  // The options and a context may stand between the name and the callback.
  const startActiveSpan = (name: string, ...rest: Array<any>) =>
    rest.at(-1)(startSpan(name, rest.length > 1 ? rest[0] : undefined))
  return { startSpan, startActiveSpan } satisfies SdkTracer
})

/** Where the server exports nothing, the spans go to the tracer that a plugin may have set up for the process. */
export const telemetry = Effect.fnUntraced(function* (
  { experimental, username = "unknown" }: Info,
  session?: { readonly functionId: string; readonly sessionID: string },
): Effect.fn.Return<TelemetrySettings> {
  if (experimental?.openTelemetry !== true) return { isEnabled: false }
  const tracer = Context.getOrUndefined(yield* Effect.context<never>(), Tracer.Tracer)
  return {
    isEnabled: true,
    metadata: { userId: username, ...(session && { sessionId: session.sessionID }) },
    ...(session && { functionId: session.functionId }),
    ...(tracer && { tracer: yield* toSdkTracer(tracer, session ? { "session.id": session.sessionID } : {}) }),
  }
})
