// A program for a small disk: writes to a database while the disk is full, and again when it no longer is.
import { tmpdir } from "node:os"
import { join } from "node:path"
import { SqliteConnection } from "@zodezidez/sqlite-query/connection"
import { Exit } from "effect"
import { fillDisk } from "./small-disk.ts"

const connection = new SqliteConnection(join(tmpdir(), "a.db"))
connection.records("pragma journal_mode = wal")
connection.records("create table item (text text)")
const attempt = () =>
  Exit.match(connection.records("insert into item values (?)", ["x".repeat(100_000)]), {
    onSuccess: () => "",
    onFailure: (cause) => cause.reasons.map((reason) => ("error" in reason ? reason.error.message : "")).join(),
  })

const free = fillDisk()
const full = attempt()
free()
console.log(JSON.stringify([full, attempt()]))
