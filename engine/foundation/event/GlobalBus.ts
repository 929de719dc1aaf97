/** Tells the whole process what happened, whichever directory it happened in. Listeners run within `emit`. */
import { EventEmitter } from "node:events"
import * as Identifier from "../identifier/Identifier.ts"

export interface GlobalEvent {
  readonly directory?: string | undefined
  readonly project?: string | undefined
  readonly workspace?: string | undefined
  readonly payload: Payload
}

/** Gets an identifier on its way when it has none. */
export interface Payload {
  id?: string
  readonly type: string
  readonly properties?: unknown
  /** With the type "sync": a stored event on its way to another instance. */
  readonly syncEvent?: {
    readonly id: string
    readonly type: string
    readonly seq: number
    readonly aggregateID: string
    readonly data: unknown
  }
}

class GlobalBusEmitter extends EventEmitter<{ event: [GlobalEvent] }> {
  override emit(name: "event", event: GlobalEvent): boolean {
    event.payload.id ??= event.payload.syncEvent?.id ?? Identifier.ascending("event")
    return super.emit(name, event)
  }
}

export const GlobalBus = new GlobalBusEmitter()

GlobalBus.setMaxListeners(64)
