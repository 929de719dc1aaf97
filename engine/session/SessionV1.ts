/** Everything that a session consists of, under one name: `SessionV1.TextPart`, `SessionV1.Event.Created`. */
export { MessageID } from "../foundation/identifier/MessageID.ts"
export { PartID } from "../foundation/identifier/PartID.ts"
export {
  AbortedError,
  APIError,
  AuthError,
  ContentFilterError,
  ContextOverflowError,
  OutputLengthError,
  StructuredOutputError,
} from "../foundation/MessageError.ts"
export * from "./record/FilePart.ts"
export { Assistant, Message as Info, User, WithParts } from "./record/Message.ts"
export * from "./record/OutputFormat.ts"
export * from "./record/Part.ts"
export { SessionInfo } from "./record/SessionInfo.ts"
export * from "./record/ToolState.ts"
export * as Event from "./record/sessionEvents.ts"
