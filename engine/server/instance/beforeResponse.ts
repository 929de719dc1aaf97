import { Effect } from "effect"
import * as HttpEffect from "effect/http/HttpEffect"
import type * as InstanceStore from "../../project/InstanceStore.ts"

/** The directory is opened anew before the request's response leaves: whoever has that meets the new instance. */
export const markInstanceForReload = ({ reload }: InstanceStore.Interface, next: InstanceStore.LoadInput) =>
  HttpEffect.appendPreResponseHandler((_, response) => Effect.as(Effect.uninterruptible(reload(next)), response))
