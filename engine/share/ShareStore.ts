/** The shares that the database keeps, each with the secret that opens it. */
import { Effect } from "effect"
import type * as Database from "../foundation/database/Database.ts"
import { eq } from "../foundation/database/drizzle.ts"
import { SessionShareTable } from "../foundation/database/tables/session.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import { conceal } from "../foundation/log/secrets.ts"
import type { ShareSchema } from "./ShareService.ts"

const { session_id, id, url, secret } = SessionShareTable

const shareOf = ({ id, url, secret }: ShareSchema): ShareSchema => ({ id, url, secret })

export const make = ({ db }: Database.Interface) => {
  const rows = (sessionID?: SessionID) =>
    db
      .select({ session_id, id, url, secret })
      .from(SessionShareTable)
      .where(sessionID && eq(session_id, sessionID))
      .pipe(
        Effect.orDie,
        Effect.tap((found) => Effect.sync(() => found.forEach((share) => conceal(share.secret)))),
      )
  return {
    /** Which database it is. Engines of several builds can share their other files. */
    file: db.get<{ readonly file: string }>("SELECT file FROM pragma_database_list WHERE name = 'main'").pipe(
      Effect.map((main) => main?.file ?? ""),
      Effect.orDie,
    ),
    all: Effect.map(rows(), (found) => new Map(found.map((row) => [SessionID.make(row.session_id), shareOf(row)]))),
    get: (sessionID: SessionID) => Effect.map(rows(sessionID), ([found]) => found && shareOf(found)),
    set: (sessionID: SessionID, share: ShareSchema) =>
      db
        .insert(SessionShareTable)
        .values({ session_id: sessionID, ...share })
        .onConflictDoUpdate({ target: session_id, set: share })
        .pipe(Effect.orDie),
    delete: (sessionID: SessionID) => Effect.orDie(db.delete(SessionShareTable).where(eq(session_id, sessionID))),
  }
}

export type ShareStore = ReturnType<typeof make>
