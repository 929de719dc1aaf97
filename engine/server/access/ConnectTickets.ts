/**
 * Tickets for WebSockets to terminals. A page can't send credentials with a WebSocket: it asks for a ticket with them, and
 * shows it in the address. Each opens one connection, to one terminal, within a minute.
 */
import { Context, Layer, Schema } from "effect"
import type { HttpServerRequest } from "effect/http/HttpServerRequest"
import { randomBytes } from "node:crypto"
import { isDeepStrictEqual } from "node:util"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import { NonNegativeInt } from "../../foundation/wholeNumbers.ts"
import { pathOf, searchParamsOf } from "../requestAddress.ts"

export const PTY_CONNECT_TICKET_QUERY = "ticket"

/** Pages of strangers can't send it: their browser would ask first. */
const PTY_CONNECT_TOKEN_HEADER = "x-tessaret-ticket"
const PTY_CONNECT_TOKEN_HEADER_VALUE = "1"

export const mayAsk = ({ headers }: Pick<HttpServerRequest, "headers">): boolean =>
  headers[PTY_CONNECT_TOKEN_HEADER] === PTY_CONNECT_TOKEN_HEADER_VALUE

const connectPath = /^(?:\/api)?\/pty\/[^/]+\/connect$/

/** The ticket that a request for a connection shows, if it shows one. */
export const ticketIn = (url: string): string | undefined =>
  (connectPath.test(pathOf(url)) && searchParamsOf(url).get(PTY_CONNECT_TICKET_QUERY)) || undefined

export const ConnectToken = Schema.Struct({
  ticket: Schema.String,
  /** In seconds. */
  expires_in: NonNegativeInt,
}).annotate({ identifier: "PtyConnectToken" })
export type ConnectToken = typeof ConnectToken.Type

/** What a ticket is good for. */
export interface Destination {
  readonly ptyID: string
  readonly directory: string | undefined
  readonly workspaceID: string | undefined
}

export interface Interface {
  readonly issue: (destination: Destination) => ConnectToken
  /** Whether it could still be used for something. */
  readonly isValid: (ticket: string) => boolean
  /** True once for each ticket, if it is for that destination. Shown anywhere else, it is lost. */
  readonly consume: (ticket: string, destination: Destination) => boolean
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/ConnectTickets") {}

const lifetime = 60

export const make = (): Interface => {
  const open = new Map<string, { readonly destination: Destination; readonly expiry: number }>()
  const find = (ticket: string) => {
    const found = open.get(ticket)
    return found && found.expiry > Date.now() ? found : undefined
  }
  return {
    issue: ({ ptyID, directory, workspaceID }) => {
      for (const ticket of open.keys()) if (!find(ticket)) open.delete(ticket)
      const ticket = randomBytes(32).toString("base64url")
      open.set(ticket, { destination: { ptyID, directory, workspaceID }, expiry: Date.now() + lifetime * 1000 })
      return { ticket, expires_in: lifetime }
    },
    isValid: (ticket) => find(ticket) !== undefined,
    consume: (ticket, { ptyID, directory, workspaceID }) => {
      const found = find(ticket)
      open.delete(ticket)
      return isDeepStrictEqual(found?.destination, { ptyID, directory, workspaceID })
    },
  }
}

export const layer = Layer.sync(Service, make)

export const node = makeGlobalNode({ service: Service, layer, deps: [] })
