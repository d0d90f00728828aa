// Gives a new repository a long history in one Git process.
import { execFileSync } from "node:child_process"

/** Each commit changes one file. The working tree is left as it is. */
export function addCommits(cwd: string, count: number, message = (index: number) => `commit ${index}`) {
  const branch = execFileSync("git", ["symbolic-ref", "HEAD"], { cwd, encoding: "utf8" }).trim()
  const data = (text: string) => `data ${Buffer.byteLength(text)}\n${text}\n`
  const commits = Array.from({ length: count }, (_, index) => {
    const head = `commit ${branch}\ncommitter Test <test@example.com> ${1_700_000_000 + index} +0000\n`
    return `${head}${data(message(index))}M 100644 inline file-${index % 1000}\n${data(`${index}\n`)}`
  })
  execFileSync("git", ["fast-import", "--quiet"], { cwd, input: commits.join("") })
}
