import { expect, it } from "vitest"
import { BUFFER_LIMIT, RecentOutput } from "./RecentOutput.ts"

it("the last 2 MiB are kept, whatever the pieces in which they came", () => {
  const output = new RecentOutput()
  let all = ""
  for (let number = 0; all.length < 1.6 * BUFFER_LIMIT; number++) {
    const piece = `${number} `.repeat(number % 7 === 0 ? 2000 : number % 3)
    output.append(piece)
    all += piece
  }
  expect([output.start, output.end]).toEqual([all.length - BUFFER_LIMIT, all.length])
  const positions = [0, output.start, output.start + 1, output.start + 70_000, output.end - 1, output.end, Infinity]
  for (const position of positions) {
    expect(output.since(position) === all.slice(Math.max(position, output.start)), `${position}`).toBe(true)
  }
})
