import { userInfo } from "node:os"

/** Throws when the system can't tell, as for a user id without an account. */
export const systemUsername = (): string => userInfo().username || "user"
