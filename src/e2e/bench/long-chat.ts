// Long chats for benches. One turn is really run; the others are copies of it in the agent server's database, since a
// thousand real turns would take minutes.
import { globSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import type { ChatScreen } from "../testing/chat.ts"
import type { SignedInApp } from "../testing/signed-in.ts"

/**
 * One scripted answer is sent through the real chat, and its rows in the database are then
 * multiplied with SQL. The waiting in `createLongChat` relies on the last line of this text, so
 * the two have to change together. Copying starts only after the answer and the chat's title are
 * shown, since the SQL finds the chat by that title.
 */
export const ANSWER = `Повтор **безопасен** только с тем же ключом, поэтому \`charge\` передаёт его в каждой попытке.

- Пауза растёт от 250 мс до 1 с.
- Ошибки клиента не повторяются.

\`\`\`ts
const policy = { attempts: 4, baseDelayMs: 250 }
return withRetry(() => gateway.send(order, key), policy)
\`\`\`

Тесты проходят.`

export async function createLongChat(it: SignedInApp, chat: ChatScreen, title: string, messages: number) {
  it.endpoint.reply([{ text: ANSWER }])
  await chat.send(title)
  await chat.answered("Тесты проходят.")
  await chat.log.locator("[data-chat-title]").getByText(title).waitFor()
  await chat.newChat()

  const [file = ""] = globSync("{*,.*}/**/zodezidez*.db", { cwd: it.app.home })
  // The agent server has the same file in use, so a locked database is waited for up to 10
  // seconds. `using` closes the connection when the function ends.
  using database = new DatabaseSync(join(it.app.home, file), { timeout: 10_000 })
  const session = "session_id = (SELECT id FROM session WHERE title = :title)"
  const copies = "WITH RECURSIVE copy(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM copy WHERE n < :copies)"
  // A turn is a question and an answer: 1,000 messages need 499 copies beside the real turn. The
  // count must be even and at least 4, as the recursion yields its first copy in any case.
  const values = { title, copies: messages / 2 - 1 }
  // Copy 3 is dated 180,000 ms before the original, so the real turn stays the newest.
  const earlier = "time_created - n * 60000"
  database
    .prepare(`${copies} INSERT INTO message (id, session_id, time_created, time_updated, data)
      SELECT id || n, session_id, ${earlier}, time_updated, json_set(data, '$.time.created', ${earlier})
      FROM message, copy WHERE ${session}`)
    .run(values)
  // Parts get the same suffix on `message_id` as the messages got on `id`, which ties each copied
  // part to its own copied message.
  database
    .prepare(`${copies} INSERT INTO part (id, message_id, session_id, time_created, time_updated, data)
      SELECT id || n, message_id || n, session_id, ${earlier}, time_updated, data FROM part, copy WHERE ${session}`)
    .run(values)
}
