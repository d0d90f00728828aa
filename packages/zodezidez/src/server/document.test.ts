import { expect, it } from "vitest"
import { normalizeComponentNames } from "./document/component-names.ts"
import { type JsonSchema, reference, referencesIn, resolve, stripOptionalNull } from "./document/json-schema.ts"
import { fixSelfReferencingComponents } from "./document/legacy.ts"
import { openapi } from "./document.ts"

const document: any = openapi()
const { paths, components } = document
const { schemas } = components
const operations = Object.entries<object>(paths).flatMap(([path, item]) =>
  Object.values(item).map((operation) => ({ path, ...operation })),
)
const [text, number, nothing] = [{ type: "string" }, { type: "number" }, { type: "null" }]

it("describes every operation, and every reference leads to a schema", () => {
  expect([operations.length, new Set(operations.map(({ operationId }) => operationId)).size]).toEqual([188, 188])
  expect(referencesIn(document).filter((found) => !resolve(schemas, found))).toEqual([])
  expect(Object.keys(schemas).filter((name) => schemas[name].$ref === reference(name).$ref)).toEqual([])
  expect(Object.keys(schemas).filter((name) => /_\d+$/.test(name))).toEqual([])
  expect(Object.keys(schemas)).toEqual(expect.arrayContaining(["CredentialValue", "EventInstallationUpdated"]))
})

it("gives the routes of the first generation their old form", () => {
  for (const { path, security, responses, requestBody } of operations) {
    if (path.startsWith("/api/")) continue
    expect([path, security, responses[401], requestBody?.required]).toEqual([path, undefined, undefined, undefined])
  }
  expect(paths["/api/session"].post).toMatchObject({ requestBody: { required: true }, responses: { 401: {} } })
  expect(paths["/tui/select-session"].post.responses).toMatchObject({
    400: { description: "Bad request", content: { "application/json": { schema: reference("BadRequestError") } } },
    404: { description: "Not found" },
  })
  expect(paths["/event"].get.responses[200].content).toEqual({ "text/event-stream": { schema: reference("Event") } })
  expect(paths["/find/file"].get.parameters).toContainEqual(
    expect.objectContaining({ name: "limit", schema: { type: "integer", minimum: 1, maximum: 200 } }),
  )
})

it.each(["/pty/{ptyID}/connect", "/api/pty/{ptyID}/connect"])("tells how to open the socket at %s", (path) => {
  const names = paths[path].get.parameters.map(({ name }: { name: string }) => name)
  expect(names).toEqual(expect.arrayContaining(["cursor", "ticket"]))
})

it("keeps null where it has a meaning", () => {
  const warp = resolve(
    schemas,
    paths["/experimental/workspace/warp"].post.requestBody.content["application/json"].schema,
  )
  const { info } = schemas.SyncEventSessionUpdated.properties.syncEvent.properties.data.properties
  const { title, share, time } = info.properties
  const kept = [warp?.properties?.id, schemas.Workspace.properties.branch, title, share.properties.url]
  for (const schema of [...kept, time.properties.created]) expect(schema.anyOf).toContainEqual(nothing)
  expect(schemas.Session.properties.title).toEqual(text)
})

it("takes a component that only refers to itself from a second document", () => {
  const components = { Tree: reference("Tree"), Lost: reference("Lost"), Leaf: reference("Tree") }
  const schemas = { Tree: { items: reference("Tree") }, Leaf: text }
  fixSelfReferencingComponents(components, () => ({ components: { schemas } }))
  expect(components).toEqual({ ...components, Tree: schemas.Tree, Leaf: reference("Tree") })
  fixSelfReferencingComponents({ Leaf: reference("Tree") }, () => expect.unreachable())
})

it.each<[JsonSchema, JsonSchema]>([
  [{ items: { anyOf: [text, nothing] }, prefixItems: [text] }, { items: text }],
  [{ oneOf: [{ anyOf: [text, number] }, nothing] }, { oneOf: [text, number] }],
  [{ anyOf: [{ type: "object" }, { type: "array" }] }, { type: "object", properties: {} }],
  [
    { ...number, allOf: [{ minimum: 1 }, { maximum: 2 }] },
    { ...number, minimum: 1, maximum: 2 },
  ],
])("simplifies %j", (schema, simple) => expect(stripOptionalNull(schema)).toEqual(simple))

it("merges components only when they say the same", () => {
  const named = { A: text, A_1: { ...text, description: "again" }, A_2: number, BC: text, "b.c": number, "d.e.1": text }
  const uses = ["A_1", "A_2", "b.c", "d.e.1"].map(reference)
  normalizeComponentNames(uses, named)
  expect(Object.keys(named)).toEqual(["A", "A_2", "BC", "b.c", "DE"])
  expect(uses).toEqual(["A", "A_2", "b.c", "DE"].map(reference))
})
