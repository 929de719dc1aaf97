/** Reads one document of either generation. A key with a wrong value is left out and reported; the others count. */
import { Predicate, type Schema } from "effect"
import { InvalidError, JsonError } from "../ConfigErrorV1.ts"
import { normalizeLoadedConfig, readLayer } from "../ConfigLayer.ts"
import * as ConfigParse from "../ConfigParse.ts"
import type { Input } from "../ConfigVariable.ts"
import * as ConfigV1 from "../document/ConfigV1.ts"
import * as ConfigMigrateV1 from "./ConfigMigrateV1.ts"
import * as ConfigV2 from "./document/ConfigV2.ts"

export type Fault = InvalidError | JsonError

interface Read {
  readonly info: ConfigV2.Info
  readonly faults: ReadonlyArray<Fault>
}

type Written = Awaited<ReturnType<typeof readLayer>>

/** Whatever else goes wrong is no fault of the document. */
const requireFault = (error: unknown): Fault => {
  if (error instanceof InvalidError || error instanceof JsonError) return error
  throw error
}

/** Each key can be checked by itself, since any other may be left out. */
const check = <Info extends object>(
  schema: Schema.Codec<Info, any> & { readonly fields: object },
  { value, source, filled }: Written,
) => {
  const info: Partial<Info> = {}
  const faults: Array<Fault> = []
  for (const [key, member] of Object.entries(value as object)) {
    if (!Object.hasOwn(schema.fields, key)) continue
    try {
      Object.assign(info, ConfigParse.schema(schema, { [key]: member }, source, filled))
    } catch (error) {
      faults.push(requireFault(error))
    }
  }
  return { info: info as Info, faults }
}

const checkOlder = (written: Written): Read => {
  const older = check(ConfigV1.Info, { ...written, value: normalizeLoadedConfig(written.value) })
  const { info, faults } = check(ConfigV2.Info, { ...written, value: ConfigMigrateV1.migrate(older.info) })
  return { info, faults: [...older.faults, ...faults] }
}

export const readDocument = async (input: Input): Promise<Read> => {
  try {
    const written = await readLayer(input)
    if (ConfigMigrateV1.isV1(written.value)) return checkOlder(written)
    if (Predicate.isObject(written.value)) return check(ConfigV2.Info, written)
    throw new InvalidError({ path: written.source, message: "A configuration has to be an object" })
  } catch (error) {
    return { info: {}, faults: [requireFault(error)] }
  }
}
