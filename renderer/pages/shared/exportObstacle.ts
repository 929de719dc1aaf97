const obstacles = ["DISK_FULL", "DESTINATION_BLOCKED"] as const

/** What kept a file from its place, if the user can do something about it. */
export const exportObstacle = (code: string | undefined): (typeof obstacles)[number] | undefined =>
  obstacles.find((known) => known === code)
