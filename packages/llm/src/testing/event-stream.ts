// Writes frames in the AWS event-stream encoding, as Bedrock sends them.
import { codec } from "../protocols/bedrock-converse/event-stream.ts"

export const frame = (headers: Readonly<Record<string, string>>, payload?: object) =>
  Buffer.from(
    codec.encode({
      headers: Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, { type: "string", value }])),
      body: Buffer.from(payload ? JSON.stringify(payload) : ""),
    }),
  )

/** An event frame for each record, with the padding that the service adds. */
export const frames = (records: ReadonlyArray<object>) =>
  Buffer.concat(
    records
      .flatMap((record) => Object.entries(record))
      .map(([name, payload]) => frame({ ":message-type": "event", ":event-type": name }, { ...payload, p: "abc" })),
  )
