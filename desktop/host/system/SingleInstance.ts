import { randomUUID } from "node:crypto"
import { once } from "node:events"
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { type AddressInfo, connect, createServer, type Socket } from "node:net"
import { join } from "node:path"
import { text } from "node:stream/consumers"
import { setTimeout as pause } from "node:timers/promises"
import { DatabaseSync } from "node:sqlite"

/** What a second instance leaves with the first. */
export interface Visit {
  readonly commandLine: readonly string[]
  readonly folder: string
}

interface Address {
  readonly port: number
  readonly secret: string
}

const patience = 20_000
const longestVisit = 2 ** 20

/** Whoever connects has this long to say what it wants, in milliseconds. */
const timeToSpeak = 5_000

/** SQLite's codes for a file that another process has locked, and for one that is damaged or no database. */
const busy = 5
const unreadable: readonly unknown[] = [11, 26]

/**
 * Lets one instance at a time run on a folder. The lock is that of a database file: it ends with the process, however
 * the process ends, on every system. Beside it lies where the instance can be reached.
 */
export class SingleInstance {
  readonly #lockFile: string
  readonly #addressFile: string
  readonly #visited: (visit: Visit) => void
  readonly #server = createServer({ allowHalfOpen: true })
  #lock: DatabaseSync | undefined

  constructor(folder: string, visited: (visit: Visit) => void) {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    this.#lockFile = join(folder, "instance.lock")
    this.#addressFile = join(folder, "instance.json")
    this.#visited = visited
  }

  /** Waits for an instance that is about to end: it holds the lock, but can't be reached any more. */
  claim(): boolean {
    for (const end = Date.now() + patience; Date.now() < end; sleep(20)) {
      this.#lock = lock(this.#lockFile)
      if (this.#lock) {
        this.#receiveVisits()
        return true
      }
      if (existsSync(this.#addressFile)) return false
    }
    return false
  }

  /** From here on a new start becomes an instance of its own, as soon as this process has ended. */
  leave(): void {
    if (!this.#lock) return
    rmSync(this.#addressFile, { force: true })
    this.#server.close()
  }

  /** For a successour that this process starts itself. */
  release(): void {
    this.leave()
    this.#lock?.close()
    this.#lock = undefined
  }

  /** Hands over to the instance that holds the lock. False if none took it. */
  async visit(visit: Visit): Promise<boolean> {
    for (const end = Date.now() + patience; Date.now() < end; await pause(50)) {
      // The address may be that of an instance that crashed, until the new one has written its own.
      if (await deliver(this.#addressFile, visit).catch(() => false)) return true
    }
    return false
  }

  #receiveVisits(): void {
    const secret = randomUUID()
    rmSync(this.#addressFile, { force: true })
    this.#server.on("connection", (socket) => {
      // Any program of the machine can connect; only one that may read the address file knows the secret.
      void readVisit(socket, secret).then(
        (visit) => {
          socket.end("welcome")
          this.#visited(visit)
        },
        () => socket.destroy(),
      )
    })
    this.#server.listen({ port: 0, host: "127.0.0.1" }, () => {
      const { port } = this.#server.address() as AddressInfo
      try {
        writeFileSync(this.#addressFile, JSON.stringify({ port, secret } satisfies Address), { mode: 0o600 })
      } catch (error) {
        // On a full disk the application still starts. Only what later instances would hand over is lost.
        console.error("Other instances can't reach this one:", error)
      }
    })
    this.#server.unref()
  }
}

const lock = (file: string): DatabaseSync | undefined => {
  const database = new DatabaseSync(file)
  try {
    // The journal stays in memory, because the disk may be full.
    database.exec("PRAGMA busy_timeout = 0; PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE")
    return database
  } catch (error) {
    database.close()
    const { errcode } = error as { readonly errcode?: number }
    if (errcode === busy) return undefined
    if (!unreadable.includes(errcode)) throw error
    // Nobody can hold a lock on such a file, and it keeps nothing.
    rmSync(file)
    return lock(file)
  }
}

/** The secret comes first: from those who don't know it, no more than that is kept. */
const readVisit = async (socket: Socket, secret: string): Promise<Visit> => {
  let received = ""
  const impatience = setTimeout(() => socket.destroy(), timeToSpeak)
  socket.on("error", () => {}).once("close", () => clearTimeout(impatience))
  socket.setEncoding("utf8").on("data", (chunk: string) => {
    received += chunk
    const isStranger = !received.startsWith(secret.slice(0, received.length))
    if (isStranger || received.length > longestVisit) socket.destroy(new Error("Not an instance of this application"))
  })
  // Not by iterating, which would close the socket before the answer.
  await once(socket, "end")
  if (!received.startsWith(secret)) throw new Error("Not an instance of this application")
  return JSON.parse(received.slice(secret.length)) as Visit
}

const deliver = async (addressFile: string, visit: Visit): Promise<boolean> => {
  const { port, secret } = JSON.parse(readFileSync(addressFile, "utf8")) as Address
  const socket = connect({ port, host: "127.0.0.1", allowHalfOpen: true })
  // An instance that hangs takes the call and never answers.
  socket.setTimeout(patience, () => socket.destroy(new Error("The running instance does not answer")))
  socket.end(secret + JSON.stringify(visit))
  return (await text(socket)) === "welcome"
}

const sleep = (milliseconds: number) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds)
