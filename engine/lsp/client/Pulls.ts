/** Errors that a server tells when it is asked. Some say only after their start that they want to be. */
import { type Diagnostic, diagnosticsIn } from "../Diagnostic.ts"
import { fileUri, getFilePath } from "./fileUri.ts"

export const DIAGNOSTICS_REQUEST_TIMEOUT_MS = 3000
const method = "textDocument/diagnostic"

type ByFile = ReadonlyMap<string, ReadonlyArray<Diagnostic>>

/** What one question has brought. */
interface Result {
  /** The answer was a report. */
  readonly handled: boolean
  /** It was about the file in question. */
  readonly matched: boolean
  readonly byFile: ByFile
}

export type Outcome = Omit<Result, "byFile">

interface Registration {
  readonly id: string
  readonly method: string
  readonly registerOptions?: { readonly identifier?: string; readonly workspaceDiagnostics?: boolean } | null
}

interface Report {
  readonly uri?: string
  readonly items?: ReadonlyArray<Diagnostic>
}

const nothing: Result = { handled: false, matched: false, byFile: new Map() }

const collect = (reports: ReadonlyArray<readonly [string | undefined, unknown]>): ByFile => {
  const byFile = new Map<string, ReadonlyArray<Diagnostic>>()
  for (const [path, items] of reports)
    if (path !== undefined && Array.isArray(items))
      byFile.set(path, [...(byFile.get(path) ?? []), ...diagnosticsIn(items)])
  return byFile
}

const readDocumentReport = (path: string, answer: object): Result => {
  const { items, relatedDocuments } = answer as Report & { relatedDocuments?: Readonly<Record<string, Report>> | null }
  const related = Object.entries(relatedDocuments ?? {}).map(
    ([uri, report]) => [getFilePath(uri), report?.items] as const,
  )
  const byFile = collect([[path, items], ...related])
  return { handled: byFile.size > 0, matched: byFile.has(path), byFile }
}

const readWorkspaceReport = (path: string, answer: object): Result => {
  const { items } = answer as { items?: ReadonlyArray<Report> | null }
  const byFile = collect((items ?? []).map((report) => [getFilePath(report.uri ?? ""), report.items] as const))
  return { handled: true, matched: byFile.has(path), byFile }
}

const merge = (path: string, results: ReadonlyArray<Result>): Result => {
  const handled = results.some((result) => result.handled)
  const matched = results.some((result) => result.matched)
  return { handled, matched, byFile: collect(results.flatMap(({ byFile }) => [...byFile])) }
}

/** Fails when the server takes too long. */
export type Ask = (method: string, params: object, timeout: number) => Promise<unknown>

export interface Options {
  readonly ask: Ask
  /** The server's first answer said that it can be asked. */
  readonly isStatic: boolean
  readonly store: (path: string, diagnostics: ReadonlyArray<Diagnostic>) => void
}

export class Pulls {
  readonly #registrations = new Map<string, Registration>()
  #change = Promise.withResolvers<void>()

  /** Resolves when the server wants to be asked in another way than now. */
  get nextChange(): Promise<void> {
    return this.#change.promise
  }

  register(registrations: ReadonlyArray<Registration> | null | undefined): void {
    const wanted = (registrations ?? []).filter((registration) => registration.method === method)
    for (const registration of wanted) this.#registrations.set(registration.id, registration)
    if (wanted.length > 0) this.#announce()
  }

  unregister(registrations: ReadonlyArray<Pick<Registration, "id" | "method">> | null | undefined): void {
    const unwanted = (registrations ?? []).filter((registration) => registration.method === method)
    for (const { id } of unwanted) this.#registrations.delete(id)
    if (unwanted.length > 0) this.#announce()
  }

  #announce(): void {
    const { resolve } = this.#change
    this.#change = Promise.withResolvers()
    resolve()
  }

  #registered(ofWorkspace: boolean): ReadonlyArray<Registration> {
    return [...this.#registrations.values()].filter(
      ({ registerOptions }) => (registerOptions?.workspaceDiagnostics === true) === ofWorkspace,
    )
  }

  /** What distinguishes the questions: nothing, and each identifier that the server has given. */
  #questions(ofWorkspace: boolean, isStatic: boolean): ReadonlyArray<{ readonly identifier?: string }> {
    const registered = this.#registered(ofWorkspace)
    if (registered.length === 0 && !isStatic) return []
    const identifiers = new Set(registered.flatMap(({ registerOptions }) => registerOptions?.identifier ?? []))
    return [{}, ...[...identifiers].map((identifier) => ({ identifier }))]
  }

  /** Asks for the file, and with `everywhere` for the whole project too. What comes late is stored all the same. */
  async request(path: string, everywhere: boolean, { ask, isStatic, store }: Options): Promise<Outcome> {
    const put = async (method: string, params: object, read: typeof readDocumentReport) => {
      const answer = await ask(method, params, DIAGNOSTICS_REQUEST_TIMEOUT_MS).catch(() => null)
      return answer === null || typeof answer !== "object" ? nothing : read(path, answer)
    }
    const textDocument = { uri: fileUri(path) }
    const ofWorkspace = everywhere ? this.#questions(true, false) : []
    const questions = [
      ...this.#questions(false, isStatic).map((named) => put(method, { ...named, textDocument }, readDocumentReport)),
      ...ofWorkspace.map((named) =>
        put("workspace/diagnostic", { ...named, previousResultIds: [] }, readWorkspaceReport),
      ),
    ]
    const results: Array<Result> = []
    const found = Promise.withResolvers<void>()
    const all = questions.map(async (question) => {
      const result = await question
      results.push(result)
      const { handled, byFile } = merge(path, results)
      if (handled) for (const [file, diagnostics] of byFile) store(file, diagnostics)
      if (!everywhere && result.byFile.get(path)?.length) found.resolve()
    })
    await Promise.race([Promise.all(all), found.promise])
    const { handled, matched } = merge(path, results)
    return { handled, matched }
  }
}
