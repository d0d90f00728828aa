import { expect, test } from "vitest"
import { addressLabel, typedAddressUrl } from "./address.ts"
import { browserPartition } from "./partition.ts"
import { stepZoom } from "./zoom.ts"

const search = (query: string) => `https://www.google.com/search?q=${query}`

test.each([
  ["  ", ""],
  ["localhost", "http://localhost/"],
  [" LOCALHOST:5173/a ", "http://localhost:5173/a"],
  ["[::1]:3000", "http://[::1]:3000/"],
  ["10.0.0.5:8080", "http://10.0.0.5:8080/"],
  ["192.168.1.10:81/x", "http://192.168.1.10:81/x"],
  ["172.31.0.1", "http://172.31.0.1/"],
  ["172.15.0.1", "https://172.15.0.1/"],
  ["10.0.0.5.example.com", "https://10.0.0.5.example.com/"],
  ["HTTP://Example.com", "http://example.com/"],
  ["FILE:///my site/a.html", "file:///my%20site/a.html"],
  ["file://no host/secret", ""],
  ["file: not found", search("file%3A%20not%20found")],
  ["javascript:alert(a.b)", search("javascript%3Aalert(a.b)")],
  ["vite 8.4 & я", search("vite%208.4%20%26%20%D1%8F")],
  ["svelte", search("svelte")],
])("typing %j opens %j", (typed, url) => expect(typedAddressUrl(typed)).toBe(url))

test("an address at rest is its host with the port", () => {
  expect(["http://user:key@localhost:81/a?b", "file:///a.html"].map(addressLabel)).toEqual([
    "localhost:81",
    "Локальный файл",
  ])
})

test.each([
  [0.3, -1, 0.25],
  [0.25, 1, 0.35],
  [2.95, 1, 3],
  [1.1, 1, 1.2],
] as const)("zoom %d, stepped by %d, is %d", (factor, direction, next) =>
  expect(stepZoom(factor, direction)).toBe(next),
)

test("a project has a partition of its own, however its path is spelled", async () => {
  const of = (directory: string) => browserPartition({ kind: "local", directory })
  expect(await of("C:\\Work\\App")).toBe(
    "persist:durev-odirazi-8a61221b607594a7fc48f007d1fe77dcb4f5cc215e2ca77f3b02709776ee7a31",
  )
  expect(await of("c:/work/other")).not.toBe(await of("c:/work/app"))
})
