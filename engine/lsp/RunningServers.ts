/** The language servers that run for one directory. Each is started when a file needs it, once for each project. */
import { basename, extname } from "node:path"
import { containsPath } from "../foundation/instance/containsPath.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import { withTimeout } from "../foundation/withTimeout.ts"
import { create, type LSPClient, type Mode } from "./client/LSPClient.ts"
import type { FileChange } from "./followFiles.ts"
import type { Means } from "./Means.ts"
import { end } from "./server/launch.ts"
import type { LSPServerDefinition, LSPServerHandle } from "./server/LSPServer.ts"

/** One that ends so often is of no use. */
const mostEnds = 3

export interface Options {
  readonly instance: InstanceContext
  readonly servers: ReadonlyMap<string, LSPServerDefinition>
  readonly means: Means
  /** Another server is connected, or one has ended. */
  readonly onChange: () => void
  /** This one is left out from now on. */
  readonly onFailure: (serverID: string, error: unknown) => void
}

interface Place {
  readonly server: LSPServerDefinition
  readonly root: string
  readonly key: string
}

type Start = Promise<LSPClient | undefined>

export class RunningServers {
  readonly #options: Options
  readonly #clients = new Map<string, LSPClient>()
  readonly #starting = new Map<string, Start>()
  readonly #processes = new Set<LSPServerHandle["process"]>()
  readonly #broken = new Set<string>()
  readonly #ends = new Map<string, number>()
  /** Still being installed, or stuck. They are shown files all the same, and nobody waits for them. */
  readonly #late = new Set<string>()
  #isClosed = false

  constructor(options: Options) {
    this.#options = options
  }

  /** In the order in which they connected. */
  get clients(): ReadonlyArray<LSPClient> {
    return [...this.#clients.values()]
  }

  /** Whether a server may look at the file. Starts none. */
  async areThereFor(file: string): Promise<boolean> {
    return (await this.#placesOf(file)).length > 0
  }

  /** The answers of all servers of the file that have one in time. */
  async ask<A>(file: string, timeout: number, question: (client: LSPClient) => Promise<A>): Promise<ReadonlyArray<A>> {
    const answers = await this.#withEach(file, async (place) => {
      const client = await this.#inTime(place, this.#clientAt(place), timeout)
      return client ? [await withTimeout(question(client), timeout)] : []
    })
    return answers.flat()
  }

  /** Shows the file to all of its servers. With a mode, returns when they have looked at it, or after so long. */
  async show(file: string, timeout: number, mode?: Mode): Promise<void> {
    await this.#withEach(file, async (place) => {
      const after = Date.now()
      const shown = this.#clientAt(place).then(
        async (client) => client && { client, version: await client.notify.open(file) },
      )
      const found = await this.#inTime(place, shown, timeout)
      if (!found || !mode) return
      const { client, version } = found
      const remaining = after + timeout - Date.now()
      await withTimeout(client.waitForDiagnostics({ path: file, version, mode, after }), remaining)
    })
  }

  tellOf(changes: ReadonlyArray<FileChange>): void {
    for (const { notify } of this.clients) notify.changed(changes).catch(() => {})
  }

  /** All at once: installing and starting one server holds up no other. What goes wrong with one is its own affair. */
  async #withEach<A>(file: string, work: (place: Place) => Promise<A>): Promise<ReadonlyArray<A>> {
    if (this.#isClosed || !containsPath(file, this.#options.instance)) return []
    const results = await Promise.allSettled((await this.#placesOf(file)).map(work))
    return results.flatMap((result) => (result.status === "fulfilled" ? [result.value] : []))
  }

  /** Nothing when it takes too long, and from then on at once, until the server is with us again. */
  async #inTime<A>({ key }: Place, work: Promise<A>, timeout: number): Promise<A | undefined> {
    let isDone = false
    const done = work.finally(() => {
      isDone = true
      this.#late.delete(key)
    })
    done.catch(() => {})
    if (this.#late.has(key)) return undefined
    try {
      return await withTimeout(done, timeout)
    } catch {
      if (!isDone) this.#late.add(key)
      return undefined
    }
  }

  async #placesOf(file: string): Promise<ReadonlyArray<Place>> {
    const { instance, servers } = this.#options
    const kind = extname(file) || basename(file)
    const fitting = [...servers.values()].filter(
      ({ extensions }) => extensions.length === 0 || extensions.includes(kind),
    )
    const places = await Promise.all(
      fitting.map(async (server) => {
        const root = await server.root(file, instance).catch(() => undefined)
        const key = JSON.stringify([root, server.id])
        return root === undefined || this.#broken.has(key) ? [] : [{ server, root, key }]
      }),
    )
    return places.flat()
  }

  #clientAt(place: Place): Start {
    const { key } = place
    const running = this.#clients.get(key)
    if (running) return Promise.resolve(running)
    const start = this.#starting.get(key) ?? this.#start(place).finally(() => this.#starting.delete(key))
    this.#starting.set(key, start)
    return start
  }

  async #start({ server, root, key }: Place): Start {
    const client = await this.#connect(server, root).catch((error: unknown) => {
      if (!this.#isClosed) this.#options.onFailure(server.id, error)
      return undefined
    })
    if (this.#isClosed) return undefined
    if (!client) {
      this.#broken.add(key)
      return undefined
    }
    this.#clients.set(key, client)
    void client.ended.then(() => this.#remove(key))
    this.#options.onChange()
    return client
  }

  async #connect(server: LSPServerDefinition, root: string): Start {
    const { instance, means } = this.#options
    const handle = await server.spawn(root, instance, means)
    if (!handle) return undefined
    const { process } = handle
    this.#processes.add(process)
    const forget = () => void this.#processes.delete(process)
    process.exited.then(forget, forget)
    try {
      if (this.#isClosed) throw new Error("The directory was closed")
      return await create({ serverID: server.id, server: handle, root, directory: instance.directory })
    } catch (error) {
      await end(process)
      throw error
    }
  }

  /** The next file that needs it starts it anew. */
  #remove(key: string): void {
    this.#clients.delete(key)
    const ends = (this.#ends.get(key) ?? 0) + 1
    this.#ends.set(key, ends)
    if (ends >= mostEnds) this.#broken.add(key)
    if (!this.#isClosed) this.#options.onChange()
  }

  async close(): Promise<void> {
    this.#isClosed = true
    await Promise.all([...this.#processes].map(end))
  }
}
