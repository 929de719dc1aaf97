import { Effect, Layer } from "effect"
import * as LSP from "../LSP.ts"

const nothing = () => Effect.succeed([])

/** Language servers that say only this. */
export const serversWith = (answers: Partial<LSP.Interface>) =>
  Layer.succeed(LSP.Service, {
    init: () => Effect.void,
    status: nothing,
    hasClients: () => Effect.succeed(true),
    touchFile: () => Effect.void,
    diagnostics: () => Effect.succeed({}),
    hover: nothing,
    definition: nothing,
    references: nothing,
    implementation: nothing,
    documentSymbol: nothing,
    workspaceSymbol: nothing,
    prepareCallHierarchy: nothing,
    incomingCalls: nothing,
    outgoingCalls: nothing,
    ...answers,
  })
