import { join } from "node:path"

/** The application and the engine's tools open the same one. */
export const databasePath = (userData: string): string => join(userData, "database", "vantelo.db")
