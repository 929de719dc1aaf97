/** Columns that several tables share. */
import { customType, integer, text } from "./drizzle.ts"
import { AbsolutePath, absolute, storagePath, toPlatform } from "./storedPath.ts"

const readAbsolute = (path: string) => AbsolutePath.make(toPlatform(absolute(path)))

/** One absolute path. */
export const absoluteColumn = customType<{ data: AbsolutePath; driverData: string }>({
  dataType: () => "text",
  toDriver: absolute,
  fromDriver: readAbsolute,
})

/** A directory, or the empty text. */
export const directoryColumn = customType<{ data: string; driverData: string }>({
  dataType: () => "text",
  toDriver: (directory) => directory && absolute(directory),
  fromDriver: (directory) => directory && toPlatform(absolute(directory)),
})

/** A path relative to some directory. */
export const pathColumn = customType<{ data: string; driverData: string }>({
  dataType: () => "text",
  toDriver: storagePath,
  fromDriver: storagePath,
})

/** A list of absolute paths. */
export const absoluteArrayColumn = customType<{ data: ReadonlyArray<AbsolutePath>; driverData: string }>({
  dataType: () => "text",
  toDriver: (paths) => JSON.stringify(paths.map(absolute)),
  fromDriver: (paths) => (JSON.parse(paths) as Array<string>).map(readAbsolute),
})

/** Any JSON value. Its shape belongs to the service that writes the table, which decodes what it reads. */
export const jsonColumn = () => text({ mode: "json" })

/** A JSON value that its row is of use without. One that is damaged counts as missing: it would hide all rows of a list. */
export const dispensableColumn = customType<{ data: unknown; driverData: string }>({
  dataType: () => "text",
  toDriver: (value) => JSON.stringify(value),
  fromDriver: (text) => {
    try {
      return JSON.parse(text)
    } catch {
      return null
    }
  },
})

/** Milliseconds since the Unix epoch; the moment of the insert unless the writer gives another. */
export const createdColumn = () =>
  integer()
    .notNull()
    .$defaultFn(() => Date.now())

/** When a row was created and last written. Every update moves the second, unless it sets it. */
export const Timestamps = {
  time_created: createdColumn(),
  time_updated: integer()
    .notNull()
    .$onUpdateFn(() => Date.now()),
}
