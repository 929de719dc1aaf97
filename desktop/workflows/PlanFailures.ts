/** Why a plan can't be made or carried out, where its user can do something about it. */

/** The project or its plan has changed since the page read it. */
export class StaleRevision extends Error {
  override readonly name = "StaleRevision"
}

/** The deck, the plan or the result won't do as it is. */
export class PlanBlocked extends Error {
  override readonly name = "PlanBlocked"
}
