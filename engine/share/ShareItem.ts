/** What a share service is told of a session. A newer item takes the place of an older one that is of the same thing. */
import type { FileDiff } from "../git/FileDiff.ts"
import type { Model } from "../provider/ProviderV1.ts"
import type { Message } from "../session/record/Message.ts"
import type { Part } from "../session/record/Part.ts"
import type { SessionInfo } from "../session/record/SessionInfo.ts"

export type ShareItem =
  | { readonly type: "session"; readonly data: SessionInfo }
  | { readonly type: "message"; readonly data: Message }
  | { readonly type: "part"; readonly data: Part }
  | { readonly type: "session_diff"; readonly data: ReadonlyArray<FileDiff> }
  | { readonly type: "model"; readonly data: ReadonlyArray<Model> }

export const keyOf = (item: ShareItem): string => {
  if (item.type === "message") return `message/${item.data.id}`
  return item.type === "part" ? `part/${item.data.messageID}/${item.data.id}` : item.type
}
