/** What keeps the agent from its work until its user does something about it, or waits for a while. */
export type WorkObstacle = (typeof workObstacles)[number]
export const workObstacles = [
  "DISK_FULL",
  "MODEL_REFUSED",
  "MODEL_LACKS_TOOLS",
  "MODEL_OUT_OF_CREDIT",
  "MODEL_RATE_LIMITED",
  "MODEL_NETWORK_ERROR",
] as const
