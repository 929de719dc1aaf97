/** A session in which everything happens that a session can show. The real engine plays it; only the model is scripted. */
import { execFileSync } from "node:child_process"
import { type Answer, call, reasoning, refuse, silence } from "../../testing/answers.ts"
import type { Conversation } from "../../testing/conversation.ts"
import { openServer } from "./openServer.ts"

/**
 * One of each kind of Markdown: a heading, inline code, a table, two code blocks and a picture. It
 * closes the first turn.
 */
const report = `# Done

\`read_file\` now lives in \`src/a.ts\`, see \`https://example.com/x\`.

| file | lines |
| --- | --- |
| a.ts | 3 |

\`\`\`ts
export const count = (list: string[]) => list.length
\`\`\`

\`\`\`bash
npm test
\`\`\`

![A picture from elsewhere](https://example.com/?secret=alpha)`

/**
 * Adds, moves, deletes and updates in one go. It needs "beta" in notes.md and "const a = 1" in
 * src/a.ts; the edit of the first turn changes only the line of `b`, so both are still there.
 */
const patch = `*** Begin Patch
*** Add File: added.md
+New
*** Update File: notes.md
*** Move to: docs/notes.md
@@
-beta
+gamma
*** Delete File: old.txt
*** Update File: src/a.ts
@@
-const a = 1
+const a = 10
*** End Patch`

/**
 * `answerQuestion` replies with the label "Blue", so that option has to stay.
 */
const question = {
  question: "Which colour?",
  header: "Colour",
  options: [
    { label: "Blue", description: "Like the sky" },
    { label: "Red", description: "Like a rose" },
  ],
}

const todos = [
  { content: "Read", status: "completed", priority: "high" },
  { content: "Write", status: "pending", priority: "low" },
]

/**
 * One entry for each step of a turn. A function can decide by the conversation, as "Try again"
 * does: it refuses while `attempt` is below 2 and answers after that.
 */
type Turn = ReadonlyArray<Answer | ((conversation: Conversation) => Answer)>

/** What the model answers to each request of the user, step by step. */
const turns: Readonly<Record<string, Turn>> = {
  "Change the file": [
    [
      reasoning("**Looking around**\n\nThe files come first."),
      "Let me look.",
      call("read", { filePath: "notes.md" }),
      call("glob", { pattern: "**/*.ts" }),
      call("grep", { pattern: "__init__", path: "src" }),
    ],
    [
      call("edit", { filePath: "src/a.ts", oldString: "const b = 2", newString: "const b = 3\nconst c = 4" }),
      call("write", { filePath: "src/new.ts", content: "export const x = 1\n" }),
      call("todowrite", { todos }),
    ],
    [call("bash", { command: "echo 'one\ntwo'", description: "Prints two lines" })],
    [call("task", { description: "Look for tests", prompt: "Explore", subagent_type: "explore" })],
    [call("question", { questions: [question] })],
    [call("read", { filePath: "missing.txt" }), call("bash", { command: "rm -rf src", description: "Deletes" })],
    report,
  ],
  Explore: ["There are no tests."],
  "Change several files": [call("apply_patch", { patchText: patch }), "All changed."],
  "Try again": [({ attempt }) => (attempt < 2 ? refuse(503, { headers: { "retry-after-ms": "200" } }) : "Here I am.")],
  "Take your time": [["I begin", silence()]],
}

/**
 * Keeps no count of its own: the step follows from the conversation that each request carries. For
 * "Change the file", no assistant message after the question gives step 0, the reasoning and the
 * searches; one such message gives step 1, the edits.
 */
const answerTo = (conversation: Conversation): Answer => {
  const { messages, prompt } = conversation
  // User messages without text don't begin a turn, so they are passed over.
  const asked = messages.findLastIndex(({ role, text }) => role === "user" && text !== "")
  const done = messages.slice(asked).filter(({ role }) => role === "assistant").length
  // An unknown prompt and a step past the end of its turn get the same closing words, so the loop
  // comes to an end.
  const answer = turns[prompt]?.[done] ?? "That is all."
  return typeof answer === "function" ? answer(conversation) : answer
}

/**
 * The scripted calls count on these contents: the edit looks for "const b = 2" and the search for
 * "__init__" below src. "missing.txt" must not be added, since reading it is meant to fail.
 */
const files = {
  "notes.md": "alpha\nbeta\n",
  "old.txt": "old\n",
  "src/a.ts": "const a = 1\nconst b = 2\nexport { a, b }\n",
  "src/__init__.py": "__init__ = 1\n",
}

/**
 * The rules allow the scripted `echo` and deny `rm -rf src`, so the session shows a refused
 * command as well. Both models lead to the same scripted one; the second is there for the turn
 * with the patch.
 */
const settings = (baseURL: string) => ({
  model: "acme/small",
  permission: { bash: { "*": "allow", "rm *": "deny" } },
  provider: {
    acme: {
      npm: "@ai-sdk/openai-compatible",
      options: { baseURL, apiKey: "key" },
      models: Object.fromEntries(
        ["small", "gpt-5"].map((id) => [id, { tool_call: true, limit: { context: 100_000, output: 8000 } }]),
      ),
    },
  },
})

type Client = Awaited<ReturnType<typeof openServer>>["clientIn"] extends (directory: string) => infer Made
  ? Made
  : never

/**
 * Looks every 50 milliseconds and sets no limit itself. Only undefined means "not yet"; an empty
 * text, 0 or false would count as found.
 */
const until = async <Found>(find: () => Promise<Found | undefined>): Promise<Found> => {
  for (;;) {
    const found = await find()
    if (found !== undefined) return found
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
}

const answerQuestion = async (client: Client) => {
  const { id } = await until(async () => (await client.question.list()).data?.[0])
  // One list of chosen labels for each question asked, here a single one.
  await client.question.reply({ requestID: id, answers: [["Blue"]] })
}

/** Words that are still being said come as events only. */
const stopOnceBegun = async (client: Client, sessionID: string, ask: () => Promise<unknown>) => {
  // Subscribed, and the first event awaited, before the question is asked; otherwise the first
  // words could go by unheard.
  const { stream } = await client.event.subscribe({}, { maxAttempts: 1 })
  await stream.next()
  const asked = ask()
  for await (const event of stream) if ((event as { type: string }).type === "message.part.delta") break
  await client.session.abort({ sessionID })
  await asked
}

/** An engine with an empty session, and what fills it. */
export const openLongSession = async (options: Parameters<typeof openServer>[1] = {}) => {
  const engine = await openServer(answerTo, options)
  const directory = engine.folder({ ...files, "tessaret.json": JSON.stringify(settings(engine.model.baseURL)) })
  // The name and address are given with each command, so a commit works on a machine where git
  // isn't set up.
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b", ...args], { cwd: directory })
  git("init", "--quiet")
  git("add", ".")
  // Gives the session's changes a commit to be compared with. The settings file is part of it and
  // so doesn't show up as a change.
  git("commit", "--quiet", "--message", "Begin")
  const client = engine.clientIn(directory)
  const { data } = await client.session.create({ title: "A long session" })
  const sessionID = data!.id
  const ask = async (text: string, modelID = "small") =>
    client.session.prompt({ sessionID, model: { providerID: "acme", modelID }, parts: [{ type: "text", text }] })

  return {
    engine,
    client,
    directory,
    sessionID,
    ask,
    play: async () => {
      // Both at once, because the prompt waits for the reply to its question. Awaiting it alone
      // would never end.
      await Promise.all([ask("Change the file"), answerQuestion(client)])
      // After the first turn, never beside it: both change src/a.ts, and they share one session.
      await ask("Change several files", "gpt-5")
      await ask("Try again")
      await stopOnceBegun(client, sessionID, () => ask("Take your time"))
      await client.session.summarize({ sessionID, providerID: "acme", modelID: "small" })
    },
    [Symbol.asyncDispose]: () => engine[Symbol.asyncDispose](),
  }
}
