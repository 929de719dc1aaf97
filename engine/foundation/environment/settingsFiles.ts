import { join } from "node:path"

const names = ["config.json", "tessaret.json", "tessaret.jsonc"]

/** Where the user's own configuration may lie in its directory. What a later file says wins. */
export const settingsFiles = (directory: string): ReadonlyArray<string> => names.map((name) => join(directory, name))
